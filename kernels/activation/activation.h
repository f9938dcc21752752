// Activation functions: their properties, kernels that add a bias first, softmax, and gradients.
//
// All functions run on the calling thread, and several threads may call them at the same time. The output may be the
// input itself, but must not overlap it otherwise. Elements are fp32, fp16 or bf16; calls with other types write
// nothing. 16-bit elements are computed in fp32, and rounded once unless stated otherwise.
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
  std::string_view graph_name{};       // of the operator in graphs; empty if graphs don't have the function
  uint8_t parameters = 0;              // how many of alpha and beta a model sets
  bool cheap = false;                  // no exponentials or similar functions: split into few chunks for threads
  bool gradient_needs_input = false;   // the forward output isn't enough; see activation_backward_needs_input
};

// Indexed by `code`.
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

// Returns null for an unknown code.
constexpr const activation_function* find_activation_function(VELTActivationFunction code) {
  const auto i = static_cast<size_t>(code);
  return i < activation_function_count ? &activation_functions[i] : nullptr;
}

// Whether graphs have an operation for the function.
constexpr bool is_graph_activation(VELTActivationFunction code) {
  const activation_function* function = find_activation_function(code);
  return function && !function->graph_name.empty();
}

// Softmax functions combine all elements of a set. All other functions are computed element by element.
constexpr bool is_softmax(VELTActivationFunction code) {
  return code == VELTActivationFunctionSoftmax || code == VELTActivationFunctionLogSoftmax;
}

// Whether layers can apply the function to their results.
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

// Whether the gradient depends on the forward input, rather than on the forward output alone. `needs_alpha_delta`: the
// gradient of alpha is computed, too.
constexpr bool activation_backward_needs_input(const VELTActivation& activation, bool needs_alpha_delta) {
  const activation_function* function = find_activation_function(activation.function);
  if (!function || function->gradient_needs_input) return true;
  switch (activation.function) {
    case VELTActivationFunctionLeakyReLU:
    case VELTActivationFunctionClampedReLU: return activation.alpha < 0 || needs_alpha_delta;
    case VELTActivationFunctionELU: return activation.alpha < 0;  // then negative inputs have positive outputs, too
    case VELTActivationFunctionThresholdedReLU: return activation.beta > activation.alpha;
    default: return false;
  }
}

// --- Forward ---------------------------------------------------------------------------------------

// Stores out[i] = f(in[i] + bias) for i < count.
// - Softmax and log-softmax treat the vector as one set, and ignore the bias.
// - The identity with a bias of 0 writes nothing, so callers must copy the elements if `out` isn't `in`.
// - The integer functions log an error and write nothing. Gumbel, Gumbel-max, PReLU per channel and unknown functions
//   write nothing, without an error.
// - If `out` or `in` is null, nothing is written.
void apply_bias_and_activation(VELTDataType, void* out, const void* in, const VELTActivation&, size_t count,
                               float bias);

// Does the same in place for rows with a stride of `row_stride` elements. Softmax and log-softmax treat all rows as one
// set.
void apply_activation_to_rows(VELTDataType, void* data, const VELTActivation&, size_t row_length, size_t row_count,
                              size_t row_stride, float bias);

enum class softmax_kind : uint8_t { softmax, log_softmax };

// Computes a single softmax over all elements of all rows. Input and output have the same stride. If the sum of the
// exponentials is 0, because there are no elements or all of them are -infinity, logs an error and leaves the
// exponentials in `out`. If an element is NaN or +infinity, all results are NaN. For 16-bit types, exponentials are
// rounded, and results are rounded again.
void softmax_all_rows(VELTDataType, softmax_kind, void* out, const void* in, size_t rows, size_t row_length,
                      size_t row_stride);

// Rows in which element a of row r is at r * row_stride + a * stride.
template <class T> struct strided_rows {
  T* data;
  size_t row_stride, stride = 1;
};
// Computes a separate softmax of each row, with the same results as `softmax_all_rows` for a single row. If rows have
// more than `max_strided_row_length` elements, either these must be contiguous, or the rows adjacent (a `row_stride` of
// 1). In place, both sides must have the same strides.
constexpr size_t max_strided_row_length = 32;
void softmax_each_row(VELTDataType, softmax_kind, strided_rows<void> out, strided_rows<const void> in,
                      size_t rows, size_t row_length);

// Computes a separate softmax of each of `columns` adjacent columns: element a of column i is at a * axis_stride + i.
// For 16-bit types, the differences from the maximum, the exponentials, the divisors (or their logarithms) and the
// results are rounded. If a column has a NaN or +infinity, or only -infinity, its results are NaN. `batch` describes
// several groups of such columns.
struct softmax_batch {
  size_t count = 1;
  ptrdiff_t out_stride = 0, in_stride = 0;
};
void softmax_columns(VELTDataType, softmax_kind, void* out, const void* in, size_t axis_size, size_t columns,
                     size_t out_axis_stride, size_t in_axis_stride, const softmax_batch& batch = {});

// --- Gradients -------------------------------------------------------------------------------------

struct activation_backward_operands {
  VELTDataType data_type = VELTDataTypeFloat32;      // of in, out and out_delta
  const void* in = nullptr;                          // forward input or output: at least the one that
  const void* out = nullptr;                         // activation_backward_needs_input asks for
  const void* out_delta = nullptr;
  VELTDataType in_delta_type = VELTDataTypeFloat32;
  void* in_delta = nullptr;                          // may alias any of the above if the types are equal
  bool accumulate = false;                           // adds to in_delta instead of overwriting it
  double* alpha_delta = nullptr;                     // leaky ReLU: the gradient of alpha is added to this value, and
                                                     // in_delta may be null
  const float* slopes = nullptr;                     // leaky ReLU: null, or one slope for each group of
  size_t elements_per_slope = 1;                     // adjacent elements (at most 512), with its own alpha_delta
};

// Computes the gradient of one vector, which softmax and log-softmax treat as one set. Logs an error and writes nothing
// if the function has no gradient.
void apply_activation_backward(const VELTActivation&, const activation_backward_operands&, size_t count);

// The number of softmaxes, and the strides between their vectors, in fp32 elements.
struct softmax_backward_rows {
  size_t count = 1;
  ptrdiff_t forward = 0, out_delta = 0, in_delta = 0;
};
void softmax_rows_backward(softmax_kind, const activation_backward_operands& first, const softmax_backward_rows& rows,
                           size_t row_length);

}  // namespace velt
