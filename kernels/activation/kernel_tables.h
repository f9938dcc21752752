// The activation kernels of every build.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/activation/activation.h"

#include <array>

namespace velt {

enum activation_type : size_t { activation_fp32, activation_fp16, activation_bf16, activation_types };

// Whether a function takes elements one by one, and no other operand.
constexpr bool is_elementwise(VELTActivationFunction code) { return is_layer_activation(code) && !is_softmax(code); }

// Stands behind each switch over the functions, where only one that the switch misses gets: that doesn't compile.
[[gnu::error("an activation function is missing in this switch")]] void miss_activation_function();

// kernel(code) of all codes, which are constants.
template <class Kernel, class F> consteval std::array<Kernel, activation_function_count> by_code(F kernel) {
  return [=]<int... code>(std::integer_sequence<int, code...>) {
    return std::array{kernel(std::integral_constant<int, code>())...};
  }(std::make_integer_sequence<int, activation_function_count>());
}

// By code; null where a code is no elementwise function.
using activation_kernel = void (*)(void* out, const void* in, size_t n, float bias, float alpha, float beta);
using activation_kernels = std::array<activation_kernel, activation_function_count>;

struct softmax_kernels {
  // False when the sum of the exponentials is 0.
  bool (*rows[activation_types])(softmax_kind, void* out, const void* in, size_t rows, size_t length, size_t stride);
  void (*columns[activation_types])(softmax_kind, void* out, const void* in, size_t axis_size, size_t columns,
                                    size_t out_stride, size_t in_stride, const softmax_lines& lines);
  // As `rows`, but each row has a softmax of its own.
  bool (*each_row[activation_types])(softmax_kind, softmax_rows_at<void> out, softmax_rows_at<const void> in,
                                     size_t rows, size_t length);
};

// Gradients are formed in fp32, a piece at a time: the drivers widen what they read and round what they write.
inline constexpr size_t gradient_piece = 512;
struct activation_gradients {
  // g[i] from the forward input x or output y, and the output's gradient d. `none` is what stands where the function
  // has no slope: +0, or -0 in sums, which it leaves alone to the last bit.
  using gradient = void (*)(float* g, const float* x, const float* y, const float* d, size_t n, float alpha, float beta,
                            float none);
  std::array<gradient, activation_function_count> from_input, from_output;
  gradient silu_from_both;

  void (*widen[activation_types])(float* out, const void* in, size_t n);
  void (*write[activation_types])(void* out, const float* g, size_t n, bool accumulate);

  float (*slope_sum)(const float* x, const float* d, size_t n);                 // of d * min(x, 0)
  // Leaky ReLU over a piece at most, with a slope for every `length` elements. Their gradients are added to `deltas`;
  // this or g may be null.
  void (*with_slopes)(float* g, const float* x, const float* d, size_t n, size_t length, const float* slopes,
                      double* deltas);
  // Of vectors of n floats, as many as `scratch` has: softmax and log-softmax. False when one's exponentials vanish.
  bool (*softmax[2])(const activation_backward_operands& first, const softmax_backward_rows& rows, size_t n,
                     float* scratch);
};

VELT_BUILDS(activation_kernels, activations, [activation_types]);
VELT_BUILDS(softmax_kernels, softmaxes);
VELT_BUILDS(activation_gradients, activation_gradients_of);

}  // namespace velt
