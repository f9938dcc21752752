// Tables of the activation kernels, one for each instruction set.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/activation/activation.h"

#include <array>

namespace velt {

enum activation_type : size_t { activation_fp32, activation_fp16, activation_bf16, activation_type_count };

// Whether a function is computed element by element, without other operands.
constexpr bool is_elementwise(VELTActivationFunction code) { return is_layer_activation(code) && !is_softmax(code); }

// Is called after each switch over the functions. The call is only reached if the switch lacks a function, and is a
// compile error then.
[[gnu::error("an activation function is missing in this switch")]] void unhandled_activation_function();

// Returns an array of make_kernel(code) for all functions. Each code is passed as a std::integral_constant.
template <class Kernel, class F>
consteval std::array<Kernel, activation_function_count> make_function_table(F make_kernel) {
  return [=]<int... code>(std::integer_sequence<int, code...>) {
    return std::array{make_kernel(std::integral_constant<int, code>())...};
  }(std::make_integer_sequence<int, activation_function_count>());
}

// Indexed by function; null if the function isn't elementwise.
using activation_kernel = void (*)(void* out, const void* in, size_t n, float bias, float alpha, float beta);
using activation_kernels = std::array<activation_kernel, activation_function_count>;

struct softmax_kernels {
  // Return false if the sum of the exponentials is 0.
  bool (*rows[activation_type_count])(softmax_kind, void* out, const void* in, size_t rows, size_t row_length,
                                      size_t row_stride);
  void (*columns[activation_type_count])(softmax_kind, void* out, const void* in, size_t axis_size, size_t columns,
                                         size_t out_stride, size_t in_stride, const softmax_batch& batch);
  // Like `rows`, but with a separate softmax of each row.
  bool (*each_row[activation_type_count])(softmax_kind, strided_rows<void> out, strided_rows<const void> in,
                                          size_t rows, size_t row_length);
};

// Gradients are computed in fp32, in chunks of this size. Operands are converted to fp32 first, and results are
// rounded.
inline constexpr size_t gradient_chunk_size = 512;
struct activation_gradient_kernels {
  // Computes the gradient g of the input from the forward input x or output y, and the gradient d of the output. `zero`
  // is the result where the derivative is 0: +0, or -0 if results are added to others, because adding -0 changes no
  // bit.
  using gradient = void (*)(float* g, const float* x, const float* y, const float* d, size_t n, float alpha, float beta,
                            float zero);
  std::array<gradient, activation_function_count> from_input, from_output;
  gradient silu_from_both;

  void (*convert_to_fp32[activation_type_count])(float* out, const void* in, size_t n);
  void (*store[activation_type_count])(void* out, const float* g, size_t n, bool accumulate);

  float (*alpha_gradient)(const float* x, const float* d, size_t n);            // sum of d * min(x, 0)
  // For leaky ReLU with up to gradient_chunk_size elements, and a slope for every `elements_per_slope` of them. Adds
  // the gradients of the slopes to `slope_deltas`. Either `slope_deltas` or g may be null.
  void (*leaky_relu_with_slopes)(float* g, const float* x, const float* d, size_t n, size_t elements_per_slope,
                                 const float* slopes, double* slope_deltas);
  // For softmax and log-softmax of vectors with n fp32 elements, which is also the size of `scratch`. Return false if
  // the exponentials of a vector add up to 0.
  bool (*softmax[2])(const activation_backward_operands& first, const softmax_backward_rows& rows, size_t n,
                     float* scratch);
};

VELT_BUILDS(activation_kernels, activation_tables, [activation_type_count]);
VELT_BUILDS(softmax_kernels, softmax_table);
VELT_BUILDS(activation_gradient_kernels, activation_gradient_table);

}  // namespace velt
