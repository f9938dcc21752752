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
  uint8_t inputs = 1;
  bool transcendental = false;     // costly per element: work is cut into smaller pieces
  bool has_gradient = true;
  bool output_serves = false;      // the gradient can read the forward output instead of the input
  std::array<uint8_t, 3> reads{};  // the forward inputs that each input's gradient reads: bit j for input j
};

inline constexpr arithmetic_function arithmetic_functions[] = {
    {.code = VELTArithmeticAdd, .name = "add", .inputs = 2},
    {.code = VELTArithmeticSub, .name = "sub", .inputs = 2},
    {.code = VELTArithmeticMul, .name = "mul", .inputs = 2, .reads = {2, 1}},
    {.code = VELTArithmeticDiv, .name = "div", .inputs = 2, .reads = {2, 3}},
    {.code = VELTArithmeticSqrt, .name = "sqrt", .output_serves = true, .reads = {1}},
    {.code = VELTArithmeticRsqrt, .name = "rsqrt", .output_serves = true, .reads = {1}},
    {.code = VELTArithmeticCeil, .name = "ceil"},
    {.code = VELTArithmeticFloor, .name = "floor"},
    {.code = VELTArithmeticRound, .name = "round"},
    {.code = VELTArithmeticSin, .name = "sin", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticCos, .name = "cos", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticTan, .name = "tan", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAsin, .name = "asin", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAcos, .name = "acos", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAtan, .name = "atan", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticSinh, .name = "sinh", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticCosh, .name = "cosh", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticTanh, .name = "tanh", .transcendental = true, .output_serves = true, .reads = {1}},
    {.code = VELTArithmeticAsinh, .name = "asinh", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAcosh, .name = "acosh", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticAtanh, .name = "atanh", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticPow, .name = "pow", .inputs = 2, .transcendental = true, .reads = {3, 3}},
    {.code = VELTArithmeticExp, .name = "exp", .transcendental = true, .output_serves = true, .reads = {1}},
    {.code = VELTArithmeticExp2, .name = "exp2", .transcendental = true, .output_serves = true, .reads = {1}},
    {.code = VELTArithmeticLog, .name = "log", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticLog2, .name = "log2", .transcendental = true, .reads = {1}},
    {.code = VELTArithmeticMulNoNaN, .name = "mul_no_nan", .inputs = 2, .reads = {2, 1}},
    {.code = VELTArithmeticDivNoNaN, .name = "div_no_nan", .inputs = 2, .reads = {2, 3}},
    {.code = VELTArithmeticMultiplyAdd, .name = "unknown", .inputs = 3, .reads = {2, 1, 0}},
    {.code = VELTArithmeticMin, .name = "min", .inputs = 2, .reads = {3, 3}},
    {.code = VELTArithmeticMax, .name = "max", .inputs = 2, .reads = {3, 3}},
    {.code = VELTArithmeticSelect, .name = "select", .inputs = 3, .reads = {0, 1, 1}},
    {.code = VELTArithmeticAbs, .name = "abs", .reads = {1}},
    {.code = VELTArithmeticSign, .name = "sign"},
    {.code = VELTArithmeticNegate, .name = "negate"},
    {.code = VELTArithmeticRecip, .name = "recip", .output_serves = true, .reads = {1}},
    {.code = VELTArithmeticSquare, .name = "square", .reads = {1}},
    {.code = VELTArithmeticFloorDiv, .name = "floor_div", .inputs = 2, .has_gradient = false},
    {.code = VELTArithmeticTruncDiv, .name = "trunc_div", .inputs = 2, .has_gradient = false},
    {.code = VELTArithmeticTruncRemainder, .name = "trunc_remainder", .inputs = 2, .has_gradient = false},
    {.code = VELTArithmeticErf, .name = "erf", .reads = {1}},
    {.code = VELTArithmeticInverseWithEps, .name = "inverse_with_eps", .has_gradient = false},
    {.code = VELTArithmeticRsqrtWithEps, .name = "rsqrt_with_eps", .has_gradient = false},
    {.code = VELTArithmeticLogWithEps, .name = "log_with_eps", .transcendental = true, .has_gradient = false},
    {.code = VELTArithmeticClip, .name = "clip", .has_gradient = false},
    {.code = VELTArithmeticThreshold, .name = "threshold", .has_gradient = false},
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
