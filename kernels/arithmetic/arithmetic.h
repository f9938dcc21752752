// Arithmetic functions: what each code means, and the kernels that compute a run of elements.
//
//   const arithmetic_kernel* add = get_binary_arithmetic_kernel(VELTDataTypeFloat16, VELTArithmeticAdd);
//   const void* inputs[] = {a, b};
//   add->run[0](out, inputs, n);      // out[i] = a[i] + b[i]
//   add->run[2](out, inputs, n);      // out[i] = a[i] + b[0]
//
// Kernels check nothing, keep no state and may run on many threads at once. An output is either exactly one of
// the inputs or apart from them all; n = 0 touches nothing; no alignment is needed, and none changes a result.
// Where a function tells single elements apart, a run of one element may differ from a longer run in the last
// bits and in special values: so the lengths of runs belong to the result.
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
  uint8_t inputs;
  bool transcendental;             // costly per element: work is cut into smaller pieces
  bool has_gradient = false;
  bool output_serves = false;      // the gradient can read the forward output instead of the input
  std::array<uint8_t, 3> reads{};  // the forward inputs that each input's gradient reads: bit j for input j
};

inline constexpr arithmetic_function arithmetic_functions[] = {
    {VELTArithmeticAdd, "add", 2, false, true},
    {VELTArithmeticSub, "sub", 2, false, true},
    {VELTArithmeticMul, "mul", 2, false, true, false, {2, 1}},
    {VELTArithmeticDiv, "div", 2, false, true, false, {2, 3}},
    {VELTArithmeticSqrt, "sqrt", 1, false, true, true, {1}},
    {VELTArithmeticRsqrt, "rsqrt", 1, false, true, true, {1}},
    {VELTArithmeticCeil, "ceil", 1, false, true},
    {VELTArithmeticFloor, "floor", 1, false, true},
    {VELTArithmeticRound, "round", 1, false, true},
    {VELTArithmeticSin, "sin", 1, true, true, false, {1}},
    {VELTArithmeticCos, "cos", 1, true, true, false, {1}},
    {VELTArithmeticTan, "tan", 1, true, true, false, {1}},
    {VELTArithmeticAsin, "asin", 1, true, true, false, {1}},
    {VELTArithmeticAcos, "acos", 1, true, true, false, {1}},
    {VELTArithmeticAtan, "atan", 1, true, true, false, {1}},
    {VELTArithmeticSinh, "sinh", 1, true, true, false, {1}},
    {VELTArithmeticCosh, "cosh", 1, true, true, false, {1}},
    {VELTArithmeticTanh, "tanh", 1, true, true, true, {1}},
    {VELTArithmeticAsinh, "asinh", 1, true, true, false, {1}},
    {VELTArithmeticAcosh, "acosh", 1, true, true, false, {1}},
    {VELTArithmeticAtanh, "atanh", 1, true, true, false, {1}},
    {VELTArithmeticPow, "pow", 2, true, true, false, {3, 3}},
    {VELTArithmeticExp, "exp", 1, true, true, true, {1}},
    {VELTArithmeticExp2, "exp2", 1, true, true, true, {1}},
    {VELTArithmeticLog, "log", 1, true, true, false, {1}},
    {VELTArithmeticLog2, "log2", 1, true, true, false, {1}},
    {VELTArithmeticMulNoNaN, "mul_no_nan", 2, false, true, false, {2, 1}},
    {VELTArithmeticDivNoNaN, "div_no_nan", 2, false, true, false, {2, 3}},
    {VELTArithmeticMultiplyAdd, "unknown", 3, false, true, false, {2, 1, 0}},
    {VELTArithmeticMin, "min", 2, false, true, false, {3, 3}},
    {VELTArithmeticMax, "max", 2, false, true, false, {3, 3}},
    {VELTArithmeticSelect, "select", 3, false, true, false, {0, 1, 1}},
    {VELTArithmeticAbs, "abs", 1, false, true, false, {1}},
    {VELTArithmeticSign, "sign", 1, false, true},
    {VELTArithmeticNegate, "negate", 1, false, true},
    {VELTArithmeticRecip, "recip", 1, false, true, true, {1}},
    {VELTArithmeticSquare, "square", 1, false, true, false, {1}},
    {VELTArithmeticFloorDiv, "floor_div", 2, false},
    {VELTArithmeticTruncDiv, "trunc_div", 2, false},
    {VELTArithmeticTruncRemainder, "trunc_remainder", 2, false},
    {VELTArithmeticErf, "erf", 1, false, true, false, {1}},
    {VELTArithmeticInverseWithEps, "inverse_with_eps", 1, false},
    {VELTArithmeticRsqrtWithEps, "rsqrt_with_eps", 1, false},
    {VELTArithmeticLogWithEps, "log_with_eps", 1, true},
    {VELTArithmeticClip, "clip", 1, false},
    {VELTArithmeticThreshold, "threshold", 1, false},
};

// Null for a code that names no function.
constexpr const arithmetic_function* find_arithmetic_function(VELTArithmeticFunctionCode code) {
  for (const arithmetic_function& row : arithmetic_functions)
    if (row.code == code) return &row;
  return nullptr;
}

constexpr const char* arithmetic_function_name(VELTArithmeticFunctionCode code) {
  const arithmetic_function* row = find_arithmetic_function(code);
  return row ? row->name : "unknown";
}

// 1, 2 or 3; 0 for a code that names no function.
constexpr size_t arithmetic_function_input_count(VELTArithmeticFunctionCode code) {
  const arithmetic_function* row = find_arithmetic_function(code);
  return row ? row->inputs : 0;
}

constexpr bool is_transcendental_arithmetic_function(VELTArithmeticFunctionCode code) {
  const arithmetic_function* row = find_arithmetic_function(code);
  return row && row->transcendental;
}

// --- Forward ---------------------------------------------------------------------------------------

struct arithmetic_kernel {
  // out[i] = f(in[0][i], in[1][i], ...) for i < n. Bit j of the index says that input j is a single element,
  // which serves every i. If all are, the function is computed once.
  void (*run[8])(void* out, const void* const* in, size_t n);

  // n runs of one element. Strides count elements, the output's first, and may be 0 for inputs.
  void (*singles)(void* out, const void* const* in, size_t n, const ptrdiff_t* stride);

  // x[places[i]] = f(x[places[i]], in[i * step]) for i < n: runs of one element, in order, since several may name one
  // place. Only functions of two inputs that have the output's type can do it; else null.
  void (*combine)(void* x, const ptrdiff_t* places, const void* in, ptrdiff_t step, size_t n) = nullptr;
};

// Selectors answer null when the type has no kernel for the code; that of binary functions and that of comparisons
// also send a message. All serve fp32, fp16, bf16 and int32.
const arithmetic_kernel* get_unary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);
const arithmetic_kernel* get_binary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// Multiply-add for the floating types. Select for every type of 8, 16 or 32 bits: input 0 is the condition, one
// byte per element, any nonzero byte being true; the chosen element is copied bit for bit.
const arithmetic_kernel* get_ternary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// The functions with constants, codes 10000 to 10004. Only input 0 is a run; the constants follow as inputs of
// one element each, in the element type: epsilon; or lower and upper bound; or threshold. Use run[0].
const arithmetic_kernel* get_constant_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// A constant of a record as one element of fp32, fp16, bf16 (to nearest) or int32 (toward zero; out of range and
// NaN give the most negative value).
struct element_constant { alignas(4) unsigned char bytes[4]; };
element_constant to_element(VELTDataType, float);

// fp32 and fp16 in any mix: the sum is formed in fp32 and rounded once.
const arithmetic_kernel* get_mixed_add_kernel(VELTDataType out, VELTDataType a, VELTDataType b);

// Comparisons write booleans, 1 for true. fp32, fp16, bf16 and int32 have the operators up to not_equal;
// booleans have equal, not_equal and the logical ones. `logical_not` does not read input 1.
const arithmetic_kernel* get_comparison_kernel(VELTDataType, VELTComparisonOperator);
bool can_compare(VELTDataType, VELTComparisonOperator);                  // without a message

// --- Gradients -------------------------------------------------------------------------------------

enum class gradient_mode : uint8_t {
  store,        // replace what is there
  add,          // add to what is there
  add_to_zero   // as `add` to a buffer that was just cleared, without the pass that clears it
};

// The gradient of one input during a run.
struct gradient {
  void* data = nullptr;                       // null: not wanted
  gradient_mode mode = gradient_mode::store;
  bool single = false;                        // the input is one element: its gradient is the sum over the run
  bool wide = false;                          // the data are fp32 whatever the element type, nothing is rounded:
                                              // for sums over many runs, to be rounded once at the end
};

// Two gradients may share a buffer, and then both add: the first may be `add_to_zero`, the second must be `add`.

struct arithmetic_backward_kernel {
  // delta: the output's gradient. in: the forward inputs, or for unary functions the one forward operand that
  // the kernel reads; a null one reads as zeros. A gradient may be the delta's own buffer (mode `store`) when
  // it does not read its own input. Unary kernels ignore `single`.
  void (*run)(const gradient* gradients, const void* const* in, const void* delta, size_t n);

  // n runs of one element, in order, so that gradients may stand still too. Strides count elements: those of
  // the gradients, then of `in`, then of the delta.
  void (*singles)(const gradient* gradients, const void* const* in, const void* delta, size_t n,
                  const ptrdiff_t* stride);
};

// For fp32, fp16 and bf16. `from_output`: the operand is the forward output, where the function allows it
// (see `output_serves`); else it is the input.
const arithmetic_backward_kernel* get_unary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode,
                                                                       bool from_output);
const arithmetic_backward_kernel* get_binary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode);
const arithmetic_backward_kernel* get_ternary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode);

}  // namespace velt
