// Arithmetic functions: their properties, and kernels that compute a run, which is a range of contiguous elements.
//
//   const arithmetic_kernel* add = get_binary_arithmetic_kernel(VELTDataTypeFloat16, VELTArithmeticAdd);
//   const void* inputs[] = {a, b};
//   add->compute_elements[0](out, inputs, n);      // out[i] = a[i] + b[i]
//   add->compute_elements[2](out, inputs, n);      // out[i] = a[i] + b[0]
//
// Kernels don't check their arguments, and several threads may call them at the same time. The output may be one of the
// inputs, but must not overlap them otherwise. If n is 0, no memory is accessed. Operands need no alignment, and
// results don't depend on it.
//
// Some functions use different algorithms for runs of one element and for longer runs. The last bits of results and the
// results for special values can differ between the two, so results depend on how elements are split into runs.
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
  // Whether computing an element takes long, so that loops are split into smaller chunks for threads.
  bool is_transcendental = false;
  bool has_gradient = true;
  // Whether the gradient can be computed from the forward output instead of the input.
  bool gradient_can_use_output = false;
  // For the gradient of each input: a bit mask of the forward inputs that the gradient depends on. Callers may omit the
  // other forward inputs, so backward kernels must not depend on them.
  std::array<uint8_t, 3> gradient_inputs{};
};

inline constexpr arithmetic_function arithmetic_functions[] = {
    {.code = VELTArithmeticAdd, .name = "add", .input_count = 2},
    {.code = VELTArithmeticSub, .name = "sub", .input_count = 2},
    {.code = VELTArithmeticMul, .name = "mul", .input_count = 2, .gradient_inputs = {2, 1}},
    {.code = VELTArithmeticDiv, .name = "div", .input_count = 2, .gradient_inputs = {2, 3}},
    {.code = VELTArithmeticSqrt, .name = "sqrt", .gradient_can_use_output = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticRsqrt, .name = "rsqrt", .gradient_can_use_output = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticCeil, .name = "ceil"},
    {.code = VELTArithmeticFloor, .name = "floor"},
    {.code = VELTArithmeticRound, .name = "round"},
    {.code = VELTArithmeticSin, .name = "sin", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticCos, .name = "cos", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticTan, .name = "tan", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticAsin, .name = "asin", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticAcos, .name = "acos", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticAtan, .name = "atan", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticSinh, .name = "sinh", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticCosh, .name = "cosh", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticTanh,
     .name = "tanh", .is_transcendental = true, .gradient_can_use_output = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticAsinh, .name = "asinh", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticAcosh, .name = "acosh", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticAtanh, .name = "atanh", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticPow, .name = "pow", .input_count = 2, .is_transcendental = true, .gradient_inputs = {3, 3}},
    {.code = VELTArithmeticExp,
     .name = "exp", .is_transcendental = true, .gradient_can_use_output = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticExp2,
     .name = "exp2", .is_transcendental = true, .gradient_can_use_output = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticLog, .name = "log", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticLog2, .name = "log2", .is_transcendental = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticMulNoNaN, .name = "mul_no_nan", .input_count = 2, .gradient_inputs = {2, 1}},
    {.code = VELTArithmeticDivNoNaN, .name = "div_no_nan", .input_count = 2, .gradient_inputs = {2, 3}},
    {.code = VELTArithmeticMultiplyAdd, .name = "unknown", .input_count = 3, .gradient_inputs = {2, 1, 0}},
    {.code = VELTArithmeticMin, .name = "min", .input_count = 2, .gradient_inputs = {3, 3}},
    {.code = VELTArithmeticMax, .name = "max", .input_count = 2, .gradient_inputs = {3, 3}},
    {.code = VELTArithmeticSelect, .name = "select", .input_count = 3, .gradient_inputs = {0, 1, 1}},
    {.code = VELTArithmeticAbs, .name = "abs", .gradient_inputs = {1}},
    {.code = VELTArithmeticSign, .name = "sign"},
    {.code = VELTArithmeticNegate, .name = "negate"},
    {.code = VELTArithmeticRecip, .name = "recip", .gradient_can_use_output = true, .gradient_inputs = {1}},
    {.code = VELTArithmeticSquare, .name = "square", .gradient_inputs = {1}},
    {.code = VELTArithmeticFloorDiv, .name = "floor_div", .input_count = 2, .has_gradient = false},
    {.code = VELTArithmeticTruncDiv, .name = "trunc_div", .input_count = 2, .has_gradient = false},
    {.code = VELTArithmeticTruncRemainder, .name = "trunc_remainder", .input_count = 2, .has_gradient = false},
    {.code = VELTArithmeticErf, .name = "erf", .gradient_inputs = {1}},
    {.code = VELTArithmeticInverseWithEps, .name = "inverse_with_eps", .has_gradient = false},
    {.code = VELTArithmeticRsqrtWithEps, .name = "rsqrt_with_eps", .has_gradient = false},
    {.code = VELTArithmeticLogWithEps, .name = "log_with_eps", .is_transcendental = true, .has_gradient = false},
    {.code = VELTArithmeticClip, .name = "clip", .has_gradient = false},
    {.code = VELTArithmeticThreshold, .name = "threshold", .has_gradient = false},
};

// Returns the properties of an arithmetic function, or null if the code is unknown.
constexpr const arithmetic_function* find_arithmetic_function(VELTArithmeticFunctionCode code) {
  for (const arithmetic_function& entry : arithmetic_functions)
    if (entry.code == code) return &entry;
  return nullptr;
}

constexpr const char* arithmetic_function_name(VELTArithmeticFunctionCode code) {
  const arithmetic_function* entry = find_arithmetic_function(code);
  return entry ? entry->name : "unknown";
}

// Returns the number of inputs of a function (1 to 3), or 0 if the code is unknown.
constexpr size_t arithmetic_function_input_count(VELTArithmeticFunctionCode code) {
  const arithmetic_function* entry = find_arithmetic_function(code);
  return entry ? entry->input_count : 0;
}

constexpr bool is_transcendental_arithmetic_function(VELTArithmeticFunctionCode code) {
  const arithmetic_function* entry = find_arithmetic_function(code);
  return entry && entry->is_transcendental;
}

// Whether a function is an addition, subtraction, multiplication or division. Their results don't depend on how
// elements are split into runs.
constexpr bool is_basic_arithmetic_function(VELTArithmeticFunctionCode code) { return code <= VELTArithmeticDiv; }

// --- Forward ---------------------------------------------------------------------------------------

struct arithmetic_kernel {
  // Stores out[i] = f(in[0][i], in[1][i], ...) for i < n. The index of the array is a bit mask: bit j is set if input j
  // is a single element, which is broadcast. If all inputs are broadcast, the function is computed only once.
  void (*compute_elements[8])(void* out, const void* const* in, size_t n);

  // Computes the function for n strided elements. Each result is the same as that of a run of one element. `stride` has
  // the stride of the output and then those of the inputs, in elements. Inputs may have stride 0.
  void (*compute_strided)(void* out, const void* const* in, size_t n, const ptrdiff_t* stride);

  // Computes x[indices[i]] = f(x[indices[i]], in[i * in_stride]) for i < n. Each element is computed like a run of one
  // element, and in order, since an index can occur several times. Null unless the function has two inputs of the type
  // of the output.
  void (*scatter_update)(void* x, const ptrdiff_t* indices, const void* in, ptrdiff_t in_stride, size_t n) = nullptr;

  // Computes `run_count` runs of n elements, with the same results as a call of `compute_elements` for each run. The
  // index of the array is the same. `run_stride` has the distance between the beginnings of successive runs, in
  // elements: that of the output and then those of the inputs. n must be at least `min_looped_run_length`. Only cheap
  // functions with two inputs have these loops, and only if an input isn't broadcast. The other pointers are null.
  static constexpr size_t min_looped_run_length = 8;
  void (*compute_runs[8])(void* out, const void* const* in, size_t n, size_t run_count,
                          const ptrdiff_t* run_stride) = {};
};

// The following functions return the kernel that computes a function for elements of one type (fp32, fp16, bf16 or
// int32), or null if there is none. In the latter case, `get_binary_arithmetic_kernel` and `get_comparison_kernel` also
// log an error.
const arithmetic_kernel* get_unary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);
const arithmetic_kernel* get_binary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// Returns the kernel of a multiply-add for floating-point types, or of `select` for all types with 8, 16 or 32 bits.
// Input 0 of `select` is the condition: a byte for each element, where any value except 0 is true. `select` copies the
// bits of elements unchanged.
const arithmetic_kernel* get_ternary_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// Returns the kernel of a function with constants: VELTArithmeticInverseWithEps up to VELTArithmeticThreshold. Input 0
// is the run. The other inputs are single elements of the same type: epsilon, the lower and the upper bound, or the
// threshold. Call compute_elements[0].
const arithmetic_kernel* get_constant_arithmetic_kernel(VELTDataType, VELTArithmeticFunctionCode);

// Converts a constant to an element of fp32, fp16, bf16 or int32. For fp16 and bf16, the constant is rounded to
// nearest. For int32, it is truncated toward zero, and NaN and values out of range become the minimum.
struct element_constant { alignas(4) unsigned char bytes[4]; };
element_constant convert_constant(VELTDataType, float);

// Returns the kernel that adds fp32 and fp16 elements in any combination. The sum is computed in fp32, and rounded
// once.
const arithmetic_kernel* get_mixed_add_kernel(VELTDataType out, VELTDataType a, VELTDataType b);

// Returns the kernel of a comparison or a logical function. Results are booleans. fp32, fp16, bf16 and int32 support
// VELTComparisonEqual to VELTComparisonNotEqual. Booleans support `equal`, `not_equal` and the logical functions, of
// which `logical_not` doesn't read input 1.
const arithmetic_kernel* get_comparison_kernel(VELTDataType, VELTComparisonOperator);
bool has_comparison(VELTDataType, VELTComparisonOperator);  // like get_comparison_kernel, but logs no error

// --- Gradients -------------------------------------------------------------------------------------

enum class gradient_mode : uint8_t {
  store,        // overwrites the old gradient
  add,          // adds to the old gradient
  add_to_zero   // stores 0 + the gradient, rounded as in mode `add`; the old content of the buffer is ignored
};

// Where and how to write the gradient of one input.
struct gradient {
  void* data = nullptr;                       // null: the gradient isn't computed
  gradient_mode mode = gradient_mode::store;
  // Whether the input is a single, broadcast element, so that its gradient is the sum over the run.
  bool is_single_element = false;
  // Whether `data` is fp32, whatever the element type is, and gradients aren't rounded: the caller sums over several
  // runs, and rounds the total.
  bool is_fp32 = false;
};

// Kernels that compute the gradients of all inputs. Two gradients may share a buffer, which then gets their sum: the
// mode of the second gradient must be `add`, that of the first one can be `add_to_zero`.

struct arithmetic_backward_kernel {
  // Computes the gradients of a run. `delta` is the gradient of the output. `in` has the forward inputs, or the single
  // forward operand that a unary kernel reads; null means zeros. A gradient with mode `store` may overwrite `delta`,
  // unless it depends on its own input. Unary kernels ignore `is_single_element`.
  void (*compute_gradients)(const gradient* gradients, const void* const* in, const void* delta, size_t n);

  // Computes the gradients of n strided elements, one after another, so gradients may have stride 0. Each gradient is
  // the same as that of a run of one element. `stride` has the strides of the gradients, then those of `in`, and then
  // that of `delta`, in elements.
  void (*compute_strided_gradients)(const gradient* gradients, const void* const* in, const void* delta, size_t n,
                                    const ptrdiff_t* stride);
};

// The following functions return the kernel that computes the gradients of a function for fp32, fp16 or bf16, or null
// if there is none. If `prefers_forward_output` is true and the function allows it (see `gradient_can_use_output`), the
// kernel reads the forward output instead of the input.
const arithmetic_backward_kernel* get_unary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode,
                                                                       bool prefers_forward_output);
const arithmetic_backward_kernel* get_binary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode);
const arithmetic_backward_kernel* get_ternary_arithmetic_backward_kernel(VELTDataType, VELTArithmeticFunctionCode);

}  // namespace velt
