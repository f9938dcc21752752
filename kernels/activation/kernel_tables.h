// Declares the tables of activation kernels.
#pragma once

#include "foundation/kernel_builds.h"
#include "kernels/activation/activation.h"

#include <array>

namespace velt {

enum activation_type : size_t { activation_fp32, activation_fp16, activation_bf16, activation_type_count };

// Constants of the activation functions, for their values and their gradients.
inline constexpr float selu_scale = 1.05070102f;
inline constexpr float selu_alpha = 1.67326319f;
inline constexpr float gelu_sigmoid_scale = 1.702f;        // GELU is approximated by x * sigmoid(1.702 * x)
inline constexpr float sqrt_half = 0.70710677f;

// Whether result i depends only on element i and on scalar parameters.
constexpr bool is_elementwise(VELTActivationFunction code) { return is_layer_activation(code) && !is_softmax(code); }

// Called at the end of each switch over the activation functions. If the switch lacks a function, the call can be
// reached, which is a compile error.
[[gnu::error("an activation function is missing in this switch")]] void unhandled_activation_function();

// Returns an array with make_kernel(code) for each activation function. `code` is passed as a std::integral_constant.
template <class Kernel, class F>
consteval std::array<Kernel, activation_function_count> make_function_table(F make_kernel) {
  return [=]<int... code>(std::integer_sequence<int, code...>) {
    return std::array{make_kernel(std::integral_constant<int, code>())...};
  }(std::make_integer_sequence<int, activation_function_count>());
}

// Kernels by activation function. Functions that aren't elementwise have null.
using activation_kernel = void (*)(void* out, const void* in, size_t n, float bias, float alpha, float beta);
using activation_kernels = std::array<activation_kernel, activation_function_count>;

struct softmax_kernels {
  // Computes one softmax over all rows together. Returns false if the sum of the exponentials is 0.
  bool (*across_rows[activation_type_count])(softmax_kind, void* out, const void* in, size_t rows, size_t row_length,
                                             size_t row_stride);
  void (*columns[activation_type_count])(softmax_kind, void* out, const void* in, size_t axis_size, size_t columns,
                                         size_t out_stride, size_t in_stride, const softmax_batch& batch);
  // Computes a separate softmax for each row. Returns false if the sum of the exponentials of a row is 0.
  bool (*each_row[activation_type_count])(softmax_kind, strided_rows<void> out, strided_rows<const void> in,
                                          size_t rows, size_t row_length);
};

// Maximum number of elements in a chunk. Gradient kernels compute in fp32, so other types are converted chunk by chunk.
inline constexpr size_t gradient_chunk_size = 512;
struct activation_gradient_kernels {
  // Computes the gradient dx of the input from the forward input x or output y, and the gradient dy of the output.
  // `signed_zero` is the result where the derivative is 0. Callers pass -0 if they add dx to an older gradient, because
  // adding -0 leaves every value unchanged, and otherwise +0.
  using elementwise_gradient = void (*)(float* dx, const float* x, const float* y, const float* dy, size_t n,
                                        float alpha, float beta, float signed_zero);
  std::array<elementwise_gradient, activation_function_count> from_input, from_output;
  elementwise_gradient silu_gradient_with_output;

  void (*convert_to_fp32[activation_type_count])(float* out, const void* in, size_t n);
  void (*store_gradients[activation_type_count])(void* out, const float* dx, size_t n, bool accumulate);

  float (*sum_alpha_gradient)(const float* x, const float* dy, size_t n);       // returns the sum of dy * min(x, 0)
  // Computes the gradients of a leaky ReLU with a slope for every `elements_per_slope` elements, and n up to
  // `gradient_chunk_size`. Adds the gradients of the slopes to `slope_deltas`. Either `slope_deltas` or dx may be null.
  void (*leaky_relu_gradient_with_slopes)(float* dx, const float* x, const float* dy, size_t n,
                                          size_t elements_per_slope, const float* slopes, double* slope_deltas);
  // Compute the gradients of softmax and log-softmax for vectors of n fp32 elements. `scratch` has n elements, too.
  // Return false if the exponentials of a vector add up to 0.
  bool (*softmax_gradients[2])(const activation_backward_operands& first_row_operands,
                               const softmax_backward_rows& rows, size_t n, float* scratch);
};

VELT_BUILDS(activation_kernels, activation_tables, [activation_type_count]);
VELT_BUILDS(softmax_kernels, softmax_table);
VELT_BUILDS(activation_gradient_kernels, activation_gradient_table);

}  // namespace velt
