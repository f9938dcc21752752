// Comparisons of numbers, and the logic of booleans.
#include "kernels/arithmetic/forward.h"

namespace velt::VELT_ISA {
namespace {

// As the processor compares: a NaN is unequal to everything, zeros are equal.
struct equal_op : few_steps {
  static constexpr uint32_t code = VELTComparisonEqual;
  template <class V> static V each(V a, V b) { return a == b; }
};
struct less_op : few_steps {
  static constexpr uint32_t code = VELTComparisonLess;
  template <class V> static V each(V a, V b) { return a < b; }
};
struct less_equal_op : few_steps {
  static constexpr uint32_t code = VELTComparisonLessEqual;
  template <class V> static V each(V a, V b) { return a <= b; }
};
struct greater_op : few_steps {
  static constexpr uint32_t code = VELTComparisonGreater;
  template <class V> static V each(V a, V b) { return a > b; }
};
struct greater_equal_op : few_steps {
  static constexpr uint32_t code = VELTComparisonGreaterEqual;
  template <class V> static V each(V a, V b) { return a >= b; }
};
struct not_equal_op : few_steps {
  static constexpr uint32_t code = VELTComparisonNotEqual;
  template <class V> static V each(V a, V b) { return a != b; }
};

struct answers : truth {
#ifdef __AVX512F__
  static void store_pair(boolean* p, lane_pair mask) {
    const __mmask16 set = _mm512_movepi32_mask(_mm512_castps_si512(mask.v));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), _mm_maskz_set1_epi8(set, 1));
  }
#endif
};
template <class E, class... Ops> struct comparison_rows {
  static constexpr function_row<arithmetic_kernel> rows[] = {{Ops::code, forward<answers, Ops, E, E>::kernel}...};
};
template <class E>
using comparisons = comparison_rows<E, equal_op, less_op, less_equal_op, greater_op, greater_equal_op, not_equal_op>;

// Booleans are compared as bytes: plain loops, from which the compiler makes 16 at a time.
template <uint32_t function> struct logic {
  static constexpr bool reads_second = function != VELTComparisonLogicalNot;

  static uint8_t of(uint8_t a, uint8_t b) {
    switch (function) {
      case VELTComparisonEqual: return a == b;
      case VELTComparisonNotEqual: return a != b;
      case VELTComparisonLogicalAnd: return (a != 0) & (b != 0);
      case VELTComparisonLogicalOr: return (a | b) != 0;
      case VELTComparisonLogicalNot: return a == 0;
      case VELTComparisonLogicalNand: return (a == 0) | (b == 0);
      case VELTComparisonLogicalNor: return (a | b) == 0;
      default: return (a != 0) != (b != 0);
    }
  }

  template <unsigned still> static void run(void* out, const void* const* in, size_t n) {
    uint8_t* to = static_cast<uint8_t*>(out);
    const uint8_t *a = static_cast<const uint8_t*>(in[0]), *b = static_cast<const uint8_t*>(in[reads_second]);
    if (n == 0) return;
    const uint8_t first_a = *a, first_b = *b;
#pragma GCC ivdep
    for (size_t i = 0; i < n; ++i) to[i] = of(still & 1 ? first_a : a[i], still & 2 ? first_b : b[i]);
  }
  static void singles(void* out, const void* const* in, size_t n, const ptrdiff_t* stride) {
    uint8_t* to = static_cast<uint8_t*>(out);
    const uint8_t *a = static_cast<const uint8_t*>(in[0]), *b = static_cast<const uint8_t*>(in[reads_second]);
    const ptrdiff_t second = stride[reads_second + 1];
    for (ptrdiff_t i = 0; i < static_cast<ptrdiff_t>(n); ++i) to[i * stride[0]] = of(a[i * stride[1]], b[i * second]);
  }
  static constexpr function_row<arithmetic_kernel> row = {function, {{run<0>, run<1>, run<2>, run<3>}, singles}};
};
constexpr function_row<arithmetic_kernel> logic_rows[] = {
    logic<VELTComparisonEqual>::row, logic<VELTComparisonNotEqual>::row, logic<VELTComparisonLogicalAnd>::row,
    logic<VELTComparisonLogicalOr>::row, logic<VELTComparisonLogicalNot>::row, logic<VELTComparisonLogicalNand>::row,
    logic<VELTComparisonLogicalNor>::row, logic<VELTComparisonLogicalXor>::row};

}  // namespace

constinit const arithmetic_kernels comparison_kernels = {comparisons<f32>::rows, comparisons<f16>::rows,
                                                         comparisons<b16>::rows, comparisons<i32>::rows, logic_rows};

}  // namespace velt::VELT_ISA
