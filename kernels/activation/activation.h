// Activation functions: their properties, kernels that add a bias first, softmax, and gradients.
//
// All functions run on the calling thread, and several threads may call them at the same time. The output may be the
// input itself, but must not overlap it otherwise. Elements are fp32, fp16 or bf16; calls with other types write
// nothing. 16-bit elements are computed in fp32, and results are rounded once unless a comment says otherwise.
#pragma once

#include <velt/functions.h>
#include <velt/types.h>

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

namespace velt {

// --- The functions ---------------------------------------------------------------------------------

struct activation_function {
  VELTActivationFunction code;
  std::string_view graph_name{};       // name in models: of an activation of `lstm`, and of the operator if there is
                                       // one; empty if graphs have no elementwise activation with the function
  uint8_t parameter_count = 0;         // 1 if a model sets only alpha, 2 if also beta
  bool is_cheap = false;               // has no exponentials or similar functions; loops are split into fewer chunks
                                       // for threads
  bool gradient_needs_input = false;   // whether the gradient can't be computed from the forward output alone
};

// All activation functions. The index is `code`.
inline constexpr activation_function activation_functions[] = {
    {.code = VELTActivationFunctionIdentity, .is_cheap = true},
    {.code = VELTActivationFunctionReLU, .graph_name = "relu", .is_cheap = true},
    {.code = VELTActivationFunctionLeakyReLU, .graph_name = "leaky_relu", .parameter_count = 1, .is_cheap = true},
    {.code = VELTActivationFunctionSigmoid, .graph_name = "sigmoid"},
    {.code = VELTActivationFunctionTanh, .graph_name = "tanh"},
    {.code = VELTActivationFunctionScaledTanh, .graph_name = "scaled_tanh", .parameter_count = 2},
    {.code = VELTActivationFunctionAbs, .is_cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionLinear, .is_cheap = true},
    {.code = VELTActivationFunctionClamp, .is_cheap = true},
    {.code = VELTActivationFunctionIntegerLinearSaturate, .is_cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionIntegerLinearSaturatePerChannel, .is_cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionSoftmax},
    {.code = VELTActivationFunctionGELUApproxTanh, .graph_name = "gelu_approx_tanh", .gradient_needs_input = true},
    {.code = VELTActivationFunctionGumbel, .gradient_needs_input = true},
    {.code = VELTActivationFunctionGumbelMax, .gradient_needs_input = true},
    {.code = VELTActivationFunctionSigmoidHard, .graph_name = "sigmoid_hard", .parameter_count = 2, .is_cheap = true},
    {.code = VELTActivationFunctionSoftplus, .graph_name = "softplus"},
    {.code = VELTActivationFunctionSoftsign, .graph_name = "softsign", .is_cheap = true},
    {.code = VELTActivationFunctionELU, .graph_name = "elu", .parameter_count = 1},
    {.code = VELTActivationFunctionClampedReLU, .graph_name = "clamped_relu", .parameter_count = 2, .is_cheap = true},
    {.code = VELTActivationFunctionLinearWithBias,
     .graph_name = "linear_activation", .parameter_count = 2, .is_cheap = true},
    {.code = VELTActivationFunctionLogSoftmax},
    {.code = VELTActivationFunctionLogSigmoid},
    {.code = VELTActivationFunctionSELU},
    {.code = VELTActivationFunctionCELU},
    {.code = VELTActivationFunctionHardShrink, .is_cheap = true},
    {.code = VELTActivationFunctionSoftShrink, .is_cheap = true},
    {.code = VELTActivationFunctionTanhShrink, .gradient_needs_input = true},
    {.code = VELTActivationFunctionThresholdedReLU,
     .graph_name = "thresholded_relu", .parameter_count = 1, .is_cheap = true},
    {.code = VELTActivationFunctionPReLUPerChannel, .is_cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionHardSwish,
     .graph_name = "hard_swish", .is_cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionSiLU, .graph_name = "silu", .gradient_needs_input = true},
    {.code = VELTActivationFunctionReLU6, .graph_name = "relu6", .is_cheap = true},
    {.code = VELTActivationFunctionErf, .graph_name = "erf", .gradient_needs_input = true},
    {.code = VELTActivationFunctionGELU, .graph_name = "gelu", .gradient_needs_input = true},
    {.code = VELTActivationFunctionGELUApproxSigmoid,
     .graph_name = "gelu_approx_sigmoid", .gradient_needs_input = true},
};
inline constexpr size_t activation_function_count = std::size(activation_functions);
static_assert([] {
  for (size_t i = 0; i < activation_function_count; ++i)
    if (activation_functions[i].code != static_cast<VELTActivationFunction>(i)) return false;
  return true;
}());

// Returns the properties of an activation function, or null if the code is unknown.
constexpr const activation_function* find_activation_function(VELTActivationFunction code) {
  const auto i = static_cast<size_t>(code);
  return i < activation_function_count ? &activation_functions[i] : nullptr;
}

// Whether graphs have elementwise activations with the function. Softmax and PReLU are separate operations there.
constexpr bool is_graph_activation(VELTActivationFunction code) {
  const activation_function* function = find_activation_function(code);
  return function && !function->graph_name.empty();
}

// Whether the function is a softmax, which depends on all elements of a vector. Other functions are elementwise.
constexpr bool is_softmax(VELTActivationFunction code) {
  return code == VELTActivationFunctionSoftmax || code == VELTActivationFunctionLogSoftmax;
}

// Whether layers, such as convolutions, can apply the function to their results.
constexpr bool is_layer_activation(VELTActivationFunction code) {
  switch (code) {
    case VELTActivationFunctionIntegerLinearSaturate:
    case VELTActivationFunctionIntegerLinearSaturatePerChannel:
    case VELTActivationFunctionGumbel:
    case VELTActivationFunctionGumbelMax:
    case VELTActivationFunctionPReLUPerChannel: return false;
    default: return static_cast<size_t>(code) < activation_function_count;
  }
}

// Whether the gradient depends on the forward input, so that the forward output alone isn't enough. `needs_alpha_delta`
// tells whether the gradient of alpha is computed, too.
constexpr bool activation_backward_needs_input(const VELTActivation& activation, bool needs_alpha_delta) {
  const activation_function* function = find_activation_function(activation.function);
  if (!function || function->gradient_needs_input) return true;
  switch (activation.function) {
    case VELTActivationFunctionLeakyReLU:
    case VELTActivationFunctionClampedReLU: return activation.alpha < 0 || needs_alpha_delta;
    case VELTActivationFunctionELU: return activation.alpha < 0;  // with a negative alpha, negative inputs have
                                                                  // positive outputs, too
    case VELTActivationFunctionThresholdedReLU: return activation.beta > activation.alpha;
    default: return false;
  }
}

// --- Forward ---------------------------------------------------------------------------------------

// Stores out[i] = f(in[i] + bias) for i < count, where f is the activation function.
// - Softmax and log-softmax are computed over all `count` elements, and ignore the bias.
// - The identity with a bias of 0 writes nothing, so callers must copy the elements if `out` isn't `in`.
// - The integer functions log an error and write nothing. Gumbel, Gumbel-max, PReLU per channel and unknown functions
//   write nothing, without an error.
// - If `out` or `in` is null, nothing is written. Softmax and log-softmax don't support null.
void apply_bias_and_activation(VELTDataType, void* out, const void* in, const VELTActivation&, size_t count,
                               float bias);
// These overloads work in place. The second one is for fp32 values.
inline void apply_bias_and_activation(VELTDataType type, void* data, const VELTActivation& activation, size_t count,
                                      float bias = 0) {
  apply_bias_and_activation(type, data, data, activation, count, bias);
}
inline void apply_bias_and_activation(float* values, const VELTActivation& activation, size_t count, float bias = 0) {
  apply_bias_and_activation(VELTDataTypeFloat32, values, values, activation, count, bias);
}

// Applies the bias and the activation function in place to rows with a stride of `row_stride` elements. Softmax and
// log-softmax are computed over the elements of all rows together.
void apply_activation_to_rows(VELTDataType, void* data, const VELTActivation&, size_t row_length, size_t row_count,
                              size_t row_stride, float bias);

enum class softmax_kind : uint8_t { softmax, log_softmax };

// Computes a single softmax over the elements of all rows together. The input and the output have the same
// `row_stride`.
// - If the sum of the exponentials is 0, logs an error and leaves the exponentials in `out`, or the differences from
//   the maximum for log-softmax. This happens if there are no elements, or if all elements are -infinity.
// - If an element is NaN or +infinity, all results are NaN.
// - For 16-bit types, exponentials are rounded, and results are rounded again.
void softmax_across_rows(VELTDataType, softmax_kind, void* out, const void* in, size_t rows, size_t row_length,
                         size_t row_stride);

// Rows of strided elements: element i of row r is data[r * row_stride + i * stride].
template <class T> struct strided_rows {
  T* data;
  size_t row_stride, stride = 1;
};
// Computes a separate softmax for each row. The result of a row is that of `softmax_across_rows` for this row alone.
// Rows with more than `max_strided_row_length` elements must have a `stride` of 1 or a `row_stride` of 1. If `out` and
// `in` are the same array, their strides must be equal.
constexpr size_t max_strided_row_length = 32;
void softmax_each_row(VELTDataType, softmax_kind, strided_rows<void> out, strided_rows<const void> in,
                      size_t rows, size_t row_length);

// Computes a separate softmax for each of `columns` adjacent columns. Element i of column c is at i * axis_stride + c.
// - For 16-bit types, the differences from the maximum, the exponentials, the reciprocals of their sums (or the
//   logarithms of the sums) and the results are rounded.
// - If a column contains NaN or +infinity, or only -infinity, its results are NaN.
// - `batch` describes several groups of such columns, with strides in elements.
struct softmax_batch {
  size_t count = 1;
  ptrdiff_t out_stride = 0, in_stride = 0;
};
void softmax_columns(VELTDataType, softmax_kind, void* out, const void* in, size_t axis_size, size_t columns,
                     size_t out_axis_stride, size_t in_axis_stride, const softmax_batch& batch = {});

// --- Gradients -------------------------------------------------------------------------------------

struct activation_backward_operands {
  VELTDataType data_type = VELTDataTypeFloat32;      // type of in, out and out_delta
  const void* in = nullptr;                          // forward input; may be null if activation_backward_needs_input
                                                     // returns false
  const void* out = nullptr;                         // forward output; may be null if `in` isn't null
  const void* out_delta = nullptr;
  VELTDataType in_delta_type = VELTDataTypeFloat32;
  void* in_delta = nullptr;                          // may alias any operand above if the types are equal
  bool accumulates_in_delta = false;                 // whether to add to in_delta instead of overwriting it
  double* alpha_delta = nullptr;                     // leaky ReLU: the gradient of alpha is added to this value;
                                                     // in_delta may be null then
  const float* slopes = nullptr;                     // leaky ReLU: null, or a slope for each group of elements
  size_t elements_per_slope = 1;                     // number of adjacent elements that share a slope and its
                                                     // alpha_delta; at most 512
};

// Computes the gradient of the input of an activation function, for a vector of `count` elements. Softmax and
// log-softmax are computed over the whole vector. Logs an error and writes nothing if the function has no gradient.
void apply_activation_backward(const VELTActivation&, const activation_backward_operands&, size_t count);

// Number of vectors for `softmax_rows_backward`, and their strides in fp32 elements. `x_or_y_stride` is the stride of
// the forward input or output.
struct softmax_backward_rows {
  size_t count = 1;
  ptrdiff_t x_or_y_stride = 0, out_delta_stride = 0, in_delta_stride = 0;
};
void softmax_rows_backward(softmax_kind, const activation_backward_operands& first_row_operands,
                           const softmax_backward_rows& rows, size_t row_length);

}  // namespace velt
