// Arithmetic functions: their properties, and the kernels that compute runs of elements.
//
//   const arithmetic_kernel* add = get_binary_arithmetic_kernel(VELTDataTypeFloat16, VELTArithmeticAdd);
//   const void* inputs[] = {a, b};
//   add->run[0](out, inputs, n);      // out[i] = a[i] + b[i]
//   add->run[2](out, inputs, n);      // out[i] = a[i] + b[0]
//
// Kernels check nothing, and several threads may call them at the same time. An output may be one of the inputs, but
// must not overlap them otherwise. Nothing is accessed if n is 0. Operands need no alignment, and results don't depend
// on it.
//
// Some functions compute a run of one element in another way than a longer run. The last bits of results and special
// values can differ then, so results depend on how elements are split into runs.
#pragma once

#include <velt/functions.h>
#include <velt/types.h>

#include <array>
#include <cstddef>
#include <cstdint>

namespace velt {

// --- The functions ---------------------------------------------------------------------------------

struct arithmetic_function {
  VELTArithmeticFunctionCode code;
  const char* name;
  uint8_t input_count = 1;
  bool is_transcendental = false;  // takes long for each element, so the work is split into smaller chunks
  bool has_gradient = true;
  bool can_use_output = false;     // the gradient can be computed from the forward output instead of the input
  std::array<uint8_t, 3> reads{};  // which forward inputs the gradient of each input depends on: bit j for input j
};

inline constexpr arithmetic_function arithmetic_functions[] = {
    {.code = VELTArithmeticAdd, .name = "add", .input_count = 2},
    {.code = VELTArithmeticSub, .name = "sub", .input_count = 2},
    {.code = VELTArithmeticMul, .name = "mul", .input_count = 2, .reads = {2, 1}},
    {.code = VELTArithmeticDiv, .name = "div", .input_count = 2, .reads = {2, 3}},
    {.code = VELTArithmeticSqrt, .name = "sqrt", .can_use_output = true, .reads = {1}},
    {.code = VELTArithmeticRsqrt, .name = "rsqrt", .can_use_output = true, .reads = {1}},
    {.code = VELTArithmeticCeil, .name = "ceil"},
    {.code = VELTArithmeticFloor, .name = "floor"},
    {.code = VELTArithmeticRound, .name = "round"},
    {.code = VELTArithmeticSin, .name = "sin", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticCos, .name = "cos", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticTan, .name = "tan", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAsin, .name = "asin", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAcos, .name = "acos", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAtan, .name = "atan", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticSinh, .name = "sinh", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticCosh, .name = "cosh", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticTanh, .name = "tanh", .is_transcendental = true, .can_use_output = true, .reads = {1}},
    {.code = VELTArithmeticAsinh, .name = "asinh", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAcosh, .name = "acosh", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAtanh, .name = "atanh", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticPow, .name = "pow", .input_count = 2, .is_transcendental = true, .reads = {3, 3}},
    {.code = VELTArithmeticExp, .name = "exp", .is_transcendental = true, .can_use_output = true, .reads = {1}},
    {.code = VELTArithmeticExp2, .name = "exp2", .is_transcendental = true, .can_use_output = true, .reads = {1}},
    {.code = VELTArithmeticLog, .name = "log", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticLog2, .name = "log2", .is_transcendental = true, .reads = {1}},
    {.code = VELTArithmeticMulNoNaN, .name = "mul_no_nan", .input_count = 2, .reads = {2, 1}},
    {.code = VELTArithmeticDivNoNaN, .name = "div_no_nan", .input_count = 2, .reads = {2, 3}},
    {.code = VELTArithmeticMultiplyAdd, .name = "unknown", .input_count = 3, .reads = {2, 1, 0}},
    {.code = VELTArithmeticMin, .name = "min", .input_count = 2, .reads = {3, 3}},
    {.code = VELTArithmeticMax, .name = "max", .input_count = 2, .reads = {3, 3}},
    {.code = VELTArithmeticSelect, .name = "select", .input_count = 3, .reads = {0, 1, 1}},
    {.code = VELTArithmeticAbs, .name = "abs", .reads = {1}},
    {.code = VELTArithmeticSign, .name = "sign"},
    {.code = VELTArithmeticNegate, .name = "negate"},
    {.code = VELTArithmeticRecip, .name = "recip", .can_use_output = true, .reads = {1}},
    {.code = VELTArithmeticSquare, .name = "square", .reads = {1}},
    {.code = VELTArithmeticFloorDiv, .name = "floor_div", .input_count = 2, .has_gradient = false},
    {.code = VELTArithmeticTruncDiv, .name = "trunc_div", .input_count = 2, .has_gradient = false},
    {.code = VELTArithmeticTruncRemainder, .name = "trunc_remainder", .input_count = 2, .has_gradient = false},
    {.code = VELTArithmeticErf, .name = "erf", .reads = {1}},
    {.code = VELTArithmeticInverseWithEps, .name = "inverse_with_eps", .has_gradient = false},
    {.code = VELTArithmeticRsqrtWithEps, .name = "rsqrt_with_eps", .has_gradient = false},
    {.code = VELTArithmeticLogWithEps, .name = "log_with_eps", .is_transcendental = true, .has_gradient = false},
    {.code = VELTArithmeticClip, .name = "clip", .has_gradient = false},
    {.code = VELTArithmeticThreshold, .name = "threshold", .has_gradient = false},
};

// Returns null for an unknown code.
constexpr const arithmetic_function* find_arithmetic_function(VELTArithmeticFunctionCode code) {
  for (const arithmetic_function& entry : arithmetic_functions)
    if (entry.code == code) return &entry;
  return nullptr;
}

constexpr const char* arithmetic_function_name(VELTArithmeticFunctionCode code) {
  const arithmetic_function* entry = find_arithmetic_function(code);
  return entry ? entry->name : "unknown";
}

// Returns 1, 2 or 3, or 0 for an unknown code.
constexpr size_t arithmetic_function_input_count(VELTArithmeticFunctionCode code) {
  const arithmetic_function* entry = find_arithmetic_function(code);
  return entry ? entry->input_count : 0;
}

constexpr bool is_transcendental_arithmetic_function(VELTArithmeticFunctionCode code) {
  const arithmetic_function* entry = find_arithmetic_function(code);
  return entry && entry->is_transcendental;
}

// --- Forward ---------------------------------------------------------------------------------------

struct arithmetic_kernel {
  // Store out[i] = f(in[0][i], in[1][i], ...) for i < n. Bit j of the index is set if input j is a single element,
  // which is broadcast. If all inputs are, the function is computed once.
  void (*run[8])(void* out, const void* const* in, size_t n);

  // Computes n elements, each as a run of its own. Strides are in elements, with that of the output first. Those of
  // inputs may be 0.
  void (*strided_elements)(void* out, const void* const* in, size_t n, const ptrdiff_t* stride);

  // Computes x[indices[i]] = f(x[indices[i]], in[i * in_stride]) for i < n, each as a run of one element, and in order,
  // since an index can occur several times. Null unless the function has two inputs with the type of the output.
  void (*scatter_update)(void* x, const ptrdiff_t* indices, const void* in, ptrdiff_t in_stride, size_t n) = nullptr;
};

// These functions return null if there is no kernel for the type and the code. Those for binary functions and
// comparisons also log an error. All of them support fp32, fp16, bf16 and int32.
const arithmetic_kernel* get_unary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);
const arithmetic_kernel* get_binary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// Multiply-add for floating-point types, and select for all types with 8, 16 or 32 bits. Input 0 of select is the
// condition, with one byte for each element, where any value except 0 is true. Elements are copied bit for bit.
const arithmetic_kernel* get_ternary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// Functions with constants, from VELTArithmeticInverseWithEps to VELTArithmeticThreshold. Only input 0 is a run. The
// constants follow as inputs with one element of its type: epsilon, or the lower and the upper bound, or the threshold.
// Use run[0].
const arithmetic_kernel* get_constant_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// Converts a constant to an element of fp32, fp16, bf16 (rounded to nearest) or int32 (truncated toward zero; values
// out of range and NaN become the minimum).
struct element_constant { alignas(4) unsigned char bytes[4]; };
element_constant convert_constant(VELTDataType, float);

// Types are fp32 or fp16, in any combination. The sum is computed in fp32, and rounded once.
const arithmetic_kernel* get_mixed_add_kernel(VELTDataType out, VELTDataType a, VELTDataType b);

// Comparisons store booleans, 1 for true. For fp32, fp16, bf16 and int32, there are the operators up to not_equal; for
// booleans, equal, not_equal and the logical operators. `logical_not` doesn't read input 1.
const arithmetic_kernel* get_comparison_kernel(VELTDataType, VELTComparisonOperator);
bool has_comparison(VELTDataType, VELTComparisonOperator);               // doesn't log an error

// --- Gradients -------------------------------------------------------------------------------------

enum class gradient_mode : uint8_t {
  store,        // overwrites the old gradient
  add,          // adds to the old gradient
  add_to_zero   // like `add`, for a buffer that counts as zeros, whatever it contains
};

// The gradient of one input for a run.
struct gradient {
  void* data = nullptr;                       // null: isn't computed
  gradient_mode mode = gradient_mode::store;
  bool is_single_element = false;             // the input is broadcast, so its gradient is the sum over the run
  bool is_fp32 = false;                       // `data` is fp32 for all element types, and nothing is rounded: for sums
                                              // over several runs that are rounded at the end
};

// Two gradients may share a buffer, to which both are added: the first mode may be `add_to_zero`, and the second must
// be `add`.

struct arithmetic_backward_kernel {
  // `delta` is the gradient of the output. `in` are the forward inputs, or the forward operand that a unary kernel
  // reads; a null input counts as zeros. A gradient with mode `store` may overwrite `delta`, unless it depends on its
  // own input. Unary kernels ignore `is_single_element`.
  void (*run)(const gradient* gradients, const void* const* in, const void* delta, size_t n);

  // Computes n elements in order, each as a run of its own, so that gradients may have stride 0, too. Strides are in
  // elements: first those of the gradients, then those of `in`, then that of the delta.
  void (*strided_elements)(const gradient* gradients, const void* const* in, const void* delta, size_t n,
                           const ptrdiff_t* stride);
};

// Support fp32, fp16 and bf16. `from_output`: if the function allows it (see `can_use_output`), the operand of the
// kernel is the forward output instead of the input.
const arithmetic_backward_kernel* get_unary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode,
                                                                       bool from_output);
const arithmetic_backward_kernel* get_binary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode);
const arithmetic_backward_kernel* get_ternary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode);

}  // namespace velt
