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

namespace velt {

// --- The functions ---------------------------------------------------------------------------------

struct activation_function {
  VELTActivationFunction code;
  const char* name;            // of the graph's function
  uint8_t parameters;          // of alpha and beta, those that a graph compares and prints
  bool cheap;                  // no transcendental work: cut into few pieces for threads
  bool gradient_needs_input;   // the forward output is not enough; see activation_backward_needs_input
};

inline constexpr activation_function activation_functions[] = {
    {0, "undefined", 0, true, false},
    {1, "relu", 0, true, false},
    {2, "leaky_relu", 1, true, false},
    {3, "sigmoid", 0, false, false},
    {4, "tanh", 0, false, false},
    {5, "scaled_tanh", 2, false, false},
    {6, "undefined", 0, true, true},
    {7, "undefined", 0, true, false},
    {8, "undefined", 0, true, false},
    {9, "undefined", 0, true, true},
    {10, "undefined", 0, true, true},
    {11, "undefined", 0, false, false},
    {12, "gelu_approx_tanh", 0, false, true},
    {13, "undefined", 0, false, true},
    {14, "undefined", 0, false, true},
    {15, "sigmoid_hard", 2, true, false},
    {16, "softplus", 0, false, false},
    {17, "softsign", 0, true, false},
    {18, "elu", 1, false, false},
    {19, "clamped_relu", 2, true, false},
    {20, "linear_activation", 2, true, false},
    {21, "undefined", 0, false, false},
    {22, "undefined", 0, false, false},
    {23, "undefined", 0, false, false},
    {24, "undefined", 0, false, false},
    {25, "undefined", 0, true, false},
    {26, "undefined", 0, true, false},
    {27, "undefined", 0, false, true},
    {28, "thresholded_relu", 1, true, false},
    {29, "undefined", 0, true, true},
    {30, "hard_swish", 0, true, true},
    {31, "silu", 0, false, true},
    {32, "relu6", 0, true, false},
    {33, "erf", 0, false, true},
    {34, "gelu", 0, false, true},
    {35, "gelu_approx_sigmoid", 0, false, true},
};

inline constexpr int activation_function_count = std::size(activation_functions);

// Null for a code that names no function.
constexpr const activation_function* find_activation_function(VELTActivationFunction code) {
  return code >= 0 && code < activation_function_count ? &activation_functions[code] : nullptr;
}

// Functions of a whole set of elements; all others are computed element by element.
constexpr bool is_softmax(VELTActivationFunction code) {
  return code == VELTActivationFunctionSoftmax || code == VELTActivationFunctionLogSoftmax;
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

// `columns` neighbouring sets at once: element a of set i stands at a * axis_stride + i. 16-bit types round the
// distance from the maximum, the exponential, the divisor (or its logarithm) and the result. A set that holds a
// NaN or +infinity, or nothing but -infinity, becomes NaN.
void softmax_columns(VELTDataType, softmax_kind, void* out, const void* in, size_t axis_size, size_t columns,
                     size_t out_axis_stride, size_t in_axis_stride);

// --- Gradients -------------------------------------------------------------------------------------

struct activation_backward_operands {
  VELTDataType data_type = VELTDataTypeFloat32;      // of in, out and out_delta
  const void* in = nullptr;                          // forward input or output: at least the one that is needed,
  const void* out = nullptr;                         // see activation_backward_needs_input
  const void* out_delta = nullptr;
  VELTDataType in_delta_type = VELTDataTypeFloat32;
  void* in_delta = nullptr;                          // may be any of the above when the types are equal
  bool accumulate = false;                           // add to in_delta instead of replacing it
  float* alpha_delta = nullptr;                      // leaky ReLU: the gradient of its slope is added here; then
};                                                   // in_delta may be null

// The gradient of one vector; softmax and log-softmax take it as one set. Functions that have no gradient send a
// message and write nothing.
void apply_activation_backward(const VELTActivation&, const activation_backward_operands&, size_t count);

}  // namespace velt
