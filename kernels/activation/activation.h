// Activation functions: what each code means, their kernels with a bias added first, softmax, and gradients.
//
// Everything here runs on the calling thread, keeps no state and may run on many threads at once. An output is
// either exactly the input or apart from it. fp16 and bf16 elements are widened, computed in fp32 and rounded once
// unless stated otherwise. Types are fp32, fp16 and bf16; calls with any other write nothing.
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
  std::string_view graph_name{};       // of the operation in graphs; empty: they have none
  uint8_t parameters = 0;              // of alpha and beta, those that a model gives
  bool cheap = false;                  // no transcendental work: cut into few pieces for threads
  bool gradient_needs_input = false;   // the forward output is not enough; see activation_backward_needs_input
};

// The place of a row is its code.
inline constexpr activation_function activation_functions[] = {
    {.code = VELTActivationFunctionIdentity, .cheap = true},
    {.code = VELTActivationFunctionReLU, .graph_name = "relu", .cheap = true},
    {.code = VELTActivationFunctionLeakyReLU, .graph_name = "leaky_relu", .parameters = 1, .cheap = true},
    {.code = VELTActivationFunctionSigmoid, .graph_name = "sigmoid"},
    {.code = VELTActivationFunctionTanh, .graph_name = "tanh"},
    {.code = VELTActivationFunctionScaledTanh, .graph_name = "scaled_tanh", .parameters = 2},
    {.code = VELTActivationFunctionAbs, .cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionLinear, .cheap = true},
    {.code = VELTActivationFunctionClamp, .cheap = true},
    {.code = VELTActivationFunctionIntegerLinearSaturate, .cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionIntegerLinearSaturatePerChannel, .cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionSoftmax},
    {.code = VELTActivationFunctionGELUApproxTanh, .graph_name = "gelu_approx_tanh", .gradient_needs_input = true},
    {.code = VELTActivationFunctionGumbel, .gradient_needs_input = true},
    {.code = VELTActivationFunctionGumbelMax, .gradient_needs_input = true},
    {.code = VELTActivationFunctionSigmoidHard, .graph_name = "sigmoid_hard", .parameters = 2, .cheap = true},
    {.code = VELTActivationFunctionSoftplus, .graph_name = "softplus"},
    {.code = VELTActivationFunctionSoftsign, .graph_name = "softsign", .cheap = true},
    {.code = VELTActivationFunctionELU, .graph_name = "elu", .parameters = 1},
    {.code = VELTActivationFunctionClampedReLU, .graph_name = "clamped_relu", .parameters = 2, .cheap = true},
    {.code = VELTActivationFunctionLinearWithBias, .graph_name = "linear_activation", .parameters = 2, .cheap = true},
    {.code = VELTActivationFunctionLogSoftmax},
    {.code = VELTActivationFunctionLogSigmoid},
    {.code = VELTActivationFunctionSELU},
    {.code = VELTActivationFunctionCELU},
    {.code = VELTActivationFunctionHardShrink, .cheap = true},
    {.code = VELTActivationFunctionSoftShrink, .cheap = true},
    {.code = VELTActivationFunctionTanhShrink, .gradient_needs_input = true},
    {.code = VELTActivationFunctionThresholdedReLU, .graph_name = "thresholded_relu", .parameters = 1, .cheap = true},
    {.code = VELTActivationFunctionPReLUPerChannel, .cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionHardSwish, .graph_name = "hard_swish", .cheap = true, .gradient_needs_input = true},
    {.code = VELTActivationFunctionSiLU, .graph_name = "silu", .gradient_needs_input = true},
    {.code = VELTActivationFunctionReLU6, .graph_name = "relu6", .cheap = true},
    {.code = VELTActivationFunctionErf, .graph_name = "erf", .gradient_needs_input = true},
    {.code = VELTActivationFunctionGELU, .graph_name = "gelu", .gradient_needs_input = true},
    {.code = VELTActivationFunctionGELUApproxSigmoid, .graph_name = "gelu_approx_sigmoid", .gradient_needs_input = true},
};
inline constexpr size_t activation_function_count = std::size(activation_functions);
static_assert([] {
  for (size_t i = 0; i < activation_function_count; ++i)
    if (activation_functions[i].code != static_cast<VELTActivationFunction>(i)) return false;
  return true;
}());

// Null for a code that names no function.
constexpr const activation_function* find_activation_function(VELTActivationFunction code) {
  const auto i = static_cast<size_t>(code);
  return i < activation_function_count ? &activation_functions[i] : nullptr;
}

// Whether an operation of a graph may apply the function.
constexpr bool is_graph_activation(VELTActivationFunction code) {
  const activation_function* row = find_activation_function(code);
  return row && !row->graph_name.empty();
}

// Functions of a whole set of elements; all others are computed element by element.
constexpr bool is_softmax(VELTActivationFunction code) {
  return code == VELTActivationFunctionSoftmax || code == VELTActivationFunctionLogSoftmax;
}

// Whether a layer may apply the function to its results.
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

// Whether a gradient cannot be computed from the forward output alone. `slope_gradient`: the gradient of alpha is
// wanted too.
constexpr bool activation_backward_needs_input(const VELTActivation& activation, bool slope_gradient) {
  const activation_function* function = find_activation_function(activation.function);
  if (!function || function->gradient_needs_input) return true;
  switch (activation.function) {
    case VELTActivationFunctionLeakyReLU:
    case VELTActivationFunctionClampedReLU: return activation.alpha < 0 || slope_gradient;
    case VELTActivationFunctionELU: return activation.alpha < 0;  // both its branches reach positive outputs
    case VELTActivationFunctionThresholdedReLU: return activation.beta > activation.alpha;
    default: return false;
  }
}

// --- Forward ---------------------------------------------------------------------------------------

// out[i] = f(in[i] + bias) for i < count.
//   Softmax and log-softmax treat the vector as one set and ignore the bias.
//   The identity with a bias of 0 does nothing at all: callers that need a copy make it.
//   The integer functions send a message and write nothing; codes 13, 14, 29 and unknown ones write nothing.
//   Null vectors are left alone, whatever the count.
void apply_bias_and_activation(VELTDataType, void* out, const void* in, const VELTActivation&, size_t count,
                               float bias);

// The same in place on rows whose starts are `row_stride` elements apart. Softmax and log-softmax treat all rows
// as one set.
void apply_activation_to_rows(VELTDataType, void* data, const VELTActivation&, size_t row_length, size_t row_count,
                              size_t row_stride, float bias);

enum class softmax_kind : uint8_t { softmax, log_softmax };

// One softmax over all elements of all rows; the same stride on both sides. When nothing can be normalised (no
// elements, or all of them -infinity) a message is sent and the exponentials stay. A NaN or +infinity makes every
// result a NaN. 16-bit types round the exponential and the result.
void softmax_rows(VELTDataType, softmax_kind, void* out, const void* in, size_t rows, size_t row_length,
                  size_t row_stride);

// The elements of many rows: element a of row r stands at r * row_stride + a * stride.
template <class T> struct softmax_rows_at {
  T* data;
  size_t row_stride, stride = 1;
};
// A softmax of its own over each row, with the same results. Rows of more than `longest_short_row` elements have to lie
// side by side, with a `row_stride` of 1, or their elements do; and in place they lie the same on both sides.
constexpr size_t longest_short_row = 32;
void softmax_each_row(VELTDataType, softmax_kind, softmax_rows_at<void> out, softmax_rows_at<const void> in,
                      size_t rows, size_t row_length);

// `columns` neighbouring sets at once: element a of set i stands at a * axis_stride + i. 16-bit types round the
// distance from the maximum, the exponential, the divisor (or its logarithm) and the result. A set that holds a
// NaN or +infinity, or nothing but -infinity, becomes NaN. There may be several lines of such neighbours.
struct softmax_lines {
  size_t count = 1;
  ptrdiff_t out_stride = 0, in_stride = 0;
};
void softmax_columns(VELTDataType, softmax_kind, void* out, const void* in, size_t axis_size, size_t columns,
                     size_t out_axis_stride, size_t in_axis_stride, const softmax_lines& lines = {});

// --- Gradients -------------------------------------------------------------------------------------

struct activation_backward_operands {
  VELTDataType data_type = VELTDataTypeFloat32;      // of in, out and out_delta
  const void* in = nullptr;                          // forward input or output: at least the one that is needed,
  const void* out = nullptr;                         // see activation_backward_needs_input
  const void* out_delta = nullptr;
  VELTDataType in_delta_type = VELTDataTypeFloat32;
  void* in_delta = nullptr;                          // may be any of the above when the types are equal
  bool accumulate = false;                           // add to in_delta instead of replacing it
  double* alpha_delta = nullptr;                     // leaky ReLU: the gradient of its slope is added here; then
                                                     // in_delta may be null
  const float* slopes = nullptr;                     // leaky ReLU: null, or a slope for every `slope_run` elements,
  size_t slope_run = 1;                              // at most 512, each with an alpha_delta of its own
};

// The gradient of one vector; softmax and log-softmax take it as one set. Functions that have no gradient send a
// message and write nothing.
void apply_activation_backward(const VELTActivation&, const activation_backward_operands&, size_t count);

// Softmaxes of several vectors of floats: how many elements each lies behind the one before.
struct softmax_backward_rows {
  size_t count = 1;
  ptrdiff_t forward = 0, out_delta = 0, in_delta = 0;
};
void softmax_rows_backward(softmax_kind, const activation_backward_operands& first, const softmax_backward_rows& rows,
                           size_t row_length);

}  // namespace velt
