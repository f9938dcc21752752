// Kernels that compare elements, and logical functions of booleans.
#include "kernels/arithmetic/forward.h"

namespace velt::VELT_ISA {
namespace {

// As in IEEE 754, NaN isn't equal to anything, and -0 equals +0.
struct equal_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTComparisonEqual;
  // The result is a lane mask, not a number; `boolean_output` turns it into bytes. `apply` is a
  // template because it gets fp32 vectors for floating-point elements, also two blocks at a time,
  // and integer vectors for int32.
  template <class V> static V apply(V a, V b) { return a == b; }
};
struct less_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTComparisonLess;
  template <class V> static V apply(V a, V b) { return a < b; }
};
struct less_equal_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTComparisonLessEqual;
  template <class V> static V apply(V a, V b) { return a <= b; }
};
struct greater_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTComparisonGreater;
  template <class V> static V apply(V a, V b) { return a > b; }
};
// Can't be replaced by the negation of `less_op`: in IEEE 754, both comparisons are false if an
// operand is NaN.
struct greater_equal_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTComparisonGreaterEqual;
  template <class V> static V apply(V a, V b) { return a >= b; }
};
struct not_equal_op : few_steps, run_loop {
  static constexpr uint32_t code = VELTComparisonNotEqual;
  template <class V> static V apply(V a, V b) { return a != b; }
};

struct boolean_output : bool_mask {
#ifdef __AVX512F__
  static void store_pair(boolean* out, lane_pair mask) {
    // Takes the highest bit of each of the 16 lanes, which is enough because a comparison sets
    // either all bits of a lane or none.
    const __mmask16 is_true = _mm512_movepi32_mask(_mm512_castps_si512(mask.v));
    // Writes exactly 16 bytes, 1 where the bit is set and 0 elsewhere. `out` needs no alignment.
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_maskz_set1_epi8(is_true, 1));
  }
#endif
};
// `binary_table` doesn't fit here, because it uses E for the output, too. As output and input
// types differ, these kernels get no `scatter_update`.
template <class E, class... Ops> struct comparison_table {
  static constexpr function_entry<arithmetic_kernel> entries[] = {
      {Ops::code, forward_kernel<boolean_output, Ops, E, E>::kernel}...};
};
template <class E>
using comparisons = comparison_table<E, equal_op, less_op, less_equal_op, greater_op, greater_equal_op, not_equal_op>;

// Functions of booleans, computed on bytes in plain loops that the compiler vectorizes.
template <uint32_t function> struct boolean_function {
  // `logical_not` has no second input, so it also gets the first one as b.
  static constexpr size_t b_index = function == VELTComparisonLogicalNot ? 0 : 1;

  // `function` is a template argument, so the switch is decided at compile time and the loops
  // contain a single case. The results are 0 or 1.
  static uint8_t apply(uint8_t a, uint8_t b) {
    switch (function) {
      // Compares the bytes themselves, unlike the logical functions, which only distinguish zero
      // from nonzero: for 2 and 1, this returns 0, but the logical and returns 1.
      case VELTComparisonEqual: return a == b;
      case VELTComparisonNotEqual: return a != b;
      // Each operand is tested before they are combined, as 2 & 1 would be 0. `&` instead of `&&`
      // avoids a branch.
      case VELTComparisonLogicalAnd: return (a != 0) & (b != 0);
      case VELTComparisonLogicalOr: return (a | b) != 0;
      case VELTComparisonLogicalNot: return a == 0;
      case VELTComparisonLogicalNand: return (a == 0) | (b == 0);
      case VELTComparisonLogicalNor: return (a | b) == 0;
      // Exclusive or, the only function in `boolean_functions` without a case of its own.
      default: return (a != 0) != (b != 0);
    }
  }

  template <unsigned broadcast_mask> static void compute_elements(void* out, const void* const* in, size_t n) {
    constexpr bool is_a_broadcast = (broadcast_mask & 1) != 0, is_b_broadcast = (broadcast_mask & 2) != 0;
    // Must come before the first elements are read below, which an empty array doesn't have.
    if (n == 0) return;
    uint8_t* const results = static_cast<uint8_t*>(out);
    const uint8_t* const a = static_cast<const uint8_t*>(in[0]);
    const uint8_t* const b = static_cast<const uint8_t*>(in[b_index]);
    // Copies, so that a broadcast input keeps its value even if the output overwrites it.
    const uint8_t first_a = *a, first_b = *b;
#pragma GCC ivdep
    for (size_t i = 0; i < n; ++i) results[i] = apply(is_a_broadcast ? first_a : a[i], is_b_broadcast ? first_b : b[i]);
  }
  static void compute_strided(void* out, const void* const* in, size_t n, const ptrdiff_t* stride) {
    uint8_t* const results = static_cast<uint8_t*>(out);
    const uint8_t* const a = static_cast<const uint8_t*>(in[0]);
    const uint8_t* const b = static_cast<const uint8_t*>(in[b_index]);
    // `stride` begins with the output, so input j has stride[j + 1]. For `logical_not`, both are
    // stride[1], and stride[2] isn't read.
    const ptrdiff_t a_stride = stride[1], b_stride = stride[1 + b_index];
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i)
      results[i * stride[0]] = apply(a[i * a_stride], b[i * b_stride]);
  }
  // The position in the first list is the `broadcast_mask`: bit 0 stands for a, bit 1 for b.
  static constexpr function_entry<arithmetic_kernel> entry = {
      function,
      {{compute_elements<0>, compute_elements<1>, compute_elements<2>, compute_elements<3>}, compute_strided}};
};
constexpr function_entry<arithmetic_kernel> boolean_functions[] = {
    boolean_function<VELTComparisonEqual>::entry, boolean_function<VELTComparisonNotEqual>::entry,
    boolean_function<VELTComparisonLogicalAnd>::entry, boolean_function<VELTComparisonLogicalOr>::entry,
    boolean_function<VELTComparisonLogicalNot>::entry, boolean_function<VELTComparisonLogicalNand>::entry,
    boolean_function<VELTComparisonLogicalNor>::entry, boolean_function<VELTComparisonLogicalXor>::entry};

}  // namespace

constinit const arithmetic_kernels comparison_kernels = {comparisons<f32>::entries, comparisons<f16>::entries,
                                                         comparisons<b16>::entries, comparisons<i32>::entries,
                                                         boolean_functions};

}  // namespace velt::VELT_ISA
