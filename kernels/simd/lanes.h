// Vectors of eight floats, called `lanes`: two SSE registers, or one AVX register. Kernels are written once, with
// `lanes`, and are compiled for each instruction set. All builds return the same bits, because every operation in this
// file has the same rounding in all builds. Everything is in `namespace velt::VELT_ISA` (sse, avx or avx512), so that
// the builds can be linked together.
#pragma once

#include "kernels/simd/intrinsics.h"

#include <cstddef>
#include <cstdint>

#ifndef VELT_ISA
#error "kernels are compiled with -DVELT_ISA=sse, avx or avx512"
#endif

namespace velt::VELT_ISA {

#ifdef __AVX__

struct lanes {
  __m256 v;
  lanes() = default;
  lanes(__m256 x) : v(x) {}
  lanes(float x) : v(_mm256_set1_ps(x)) {}
  static lanes load(const float* p) { return _mm256_loadu_ps(p); }
  void store(float* p) const { _mm256_storeu_ps(p, v); }
};

inline lanes operator+(lanes a, lanes b) { return _mm256_add_ps(a.v, b.v); }
inline lanes operator-(lanes a, lanes b) { return _mm256_sub_ps(a.v, b.v); }
inline lanes operator*(lanes a, lanes b) { return _mm256_mul_ps(a.v, b.v); }
inline lanes operator/(lanes a, lanes b) { return _mm256_div_ps(a.v, b.v); }
inline lanes operator&(lanes a, lanes b) { return _mm256_and_ps(a.v, b.v); }
inline lanes operator|(lanes a, lanes b) { return _mm256_or_ps(a.v, b.v); }
inline lanes operator^(lanes a, lanes b) { return _mm256_xor_ps(a.v, b.v); }
inline lanes and_not(lanes mask, lanes a) { return _mm256_andnot_ps(mask.v, a.v); }
// `min` returns a < b ? a : b, and `max` returns a > b ? a : b. So the result is b if a or b is NaN.
inline lanes min(lanes a, lanes b) { return _mm256_min_ps(a.v, b.v); }
inline lanes max(lanes a, lanes b) { return _mm256_max_ps(a.v, b.v); }
inline lanes sqrt(lanes a) { return _mm256_sqrt_ps(a.v); }
inline lanes floor(lanes a) { return _mm256_floor_ps(a.v); }
inline lanes ceil(lanes a) { return _mm256_ceil_ps(a.v); }
inline lanes round_to_nearest(lanes a) { return _mm256_round_ps(a.v, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC); }
inline lanes truncate(lanes a) { return _mm256_round_ps(a.v, _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC); }
inline lanes operator<(lanes a, lanes b) { return _mm256_cmp_ps(a.v, b.v, _CMP_LT_OS); }
inline lanes operator<=(lanes a, lanes b) { return _mm256_cmp_ps(a.v, b.v, _CMP_LE_OS); }
inline lanes operator>(lanes a, lanes b) { return _mm256_cmp_ps(b.v, a.v, _CMP_LT_OS); }
inline lanes operator>=(lanes a, lanes b) { return _mm256_cmp_ps(b.v, a.v, _CMP_LE_OS); }
inline lanes operator==(lanes a, lanes b) { return _mm256_cmp_ps(a.v, b.v, _CMP_EQ_OQ); }
inline lanes operator!=(lanes a, lanes b) { return _mm256_cmp_ps(a.v, b.v, _CMP_NEQ_UQ); }
inline lanes is_nan(lanes a) { return _mm256_cmp_ps(a.v, a.v, _CMP_UNORD_Q); }
inline int mask_bits(lanes a) { return _mm256_movemask_ps(a.v); }

#else

struct lanes {
  __m128 lo, hi;
  lanes() = default;
  lanes(__m128 l, __m128 h) : lo(l), hi(h) {}
  lanes(float x) : lo(_mm_set1_ps(x)), hi(lo) {}
  static lanes load(const float* p) { return {_mm_loadu_ps(p), _mm_loadu_ps(p + 4)}; }
  void store(float* p) const { _mm_storeu_ps(p, lo); _mm_storeu_ps(p + 4, hi); }
};

inline lanes operator+(lanes a, lanes b) { return {_mm_add_ps(a.lo, b.lo), _mm_add_ps(a.hi, b.hi)}; }
inline lanes operator-(lanes a, lanes b) { return {_mm_sub_ps(a.lo, b.lo), _mm_sub_ps(a.hi, b.hi)}; }
inline lanes operator*(lanes a, lanes b) { return {_mm_mul_ps(a.lo, b.lo), _mm_mul_ps(a.hi, b.hi)}; }
inline lanes operator/(lanes a, lanes b) { return {_mm_div_ps(a.lo, b.lo), _mm_div_ps(a.hi, b.hi)}; }
inline lanes operator&(lanes a, lanes b) { return {_mm_and_ps(a.lo, b.lo), _mm_and_ps(a.hi, b.hi)}; }
inline lanes operator|(lanes a, lanes b) { return {_mm_or_ps(a.lo, b.lo), _mm_or_ps(a.hi, b.hi)}; }
inline lanes operator^(lanes a, lanes b) { return {_mm_xor_ps(a.lo, b.lo), _mm_xor_ps(a.hi, b.hi)}; }
inline lanes and_not(lanes m, lanes a) { return {_mm_andnot_ps(m.lo, a.lo), _mm_andnot_ps(m.hi, a.hi)}; }
// `min` returns a < b ? a : b, and `max` returns a > b ? a : b. So the result is b if a or b is NaN.
inline lanes min(lanes a, lanes b) { return {_mm_min_ps(a.lo, b.lo), _mm_min_ps(a.hi, b.hi)}; }
inline lanes max(lanes a, lanes b) { return {_mm_max_ps(a.lo, b.lo), _mm_max_ps(a.hi, b.hi)}; }
inline lanes sqrt(lanes a) { return {_mm_sqrt_ps(a.lo), _mm_sqrt_ps(a.hi)}; }
inline lanes floor(lanes a) { return {_mm_floor_ps(a.lo), _mm_floor_ps(a.hi)}; }
inline lanes ceil(lanes a) { return {_mm_ceil_ps(a.lo), _mm_ceil_ps(a.hi)}; }
inline lanes round_to_nearest(lanes a) {
  constexpr int mode = _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC;
  return {_mm_round_ps(a.lo, mode), _mm_round_ps(a.hi, mode)};
}
inline lanes truncate(lanes a) {
  constexpr int mode = _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC;
  return {_mm_round_ps(a.lo, mode), _mm_round_ps(a.hi, mode)};
}
inline lanes operator<(lanes a, lanes b) { return {_mm_cmplt_ps(a.lo, b.lo), _mm_cmplt_ps(a.hi, b.hi)}; }
inline lanes operator<=(lanes a, lanes b) { return {_mm_cmple_ps(a.lo, b.lo), _mm_cmple_ps(a.hi, b.hi)}; }
inline lanes operator>(lanes a, lanes b) { return b < a; }
inline lanes operator>=(lanes a, lanes b) { return b <= a; }
inline lanes operator==(lanes a, lanes b) { return {_mm_cmpeq_ps(a.lo, b.lo), _mm_cmpeq_ps(a.hi, b.hi)}; }
inline lanes operator!=(lanes a, lanes b) { return {_mm_cmpneq_ps(a.lo, b.lo), _mm_cmpneq_ps(a.hi, b.hi)}; }
inline lanes is_nan(lanes a) { return {_mm_cmpunord_ps(a.lo, a.lo), _mm_cmpunord_ps(a.hi, a.hi)}; }
inline int mask_bits(lanes a) { return _mm_movemask_ps(a.lo) | _mm_movemask_ps(a.hi) << 4; }

#endif

inline lanes operator-(lanes a) { return a ^ lanes(-0.0f); }

// Returns mask ? a : b for each lane. The bits of a mask lane must be all 1 or all 0. Doesn't use blend instructions,
// since GCC splits them into scalar instructions when it compiles for AVX without AVX2.
inline lanes select(lanes mask, lanes a, lanes b) { return (mask & a) | and_not(mask, b); }

// Eight 32-bit integers.
#ifdef __AVX2__

struct int_lanes {
  __m256i v;
  int_lanes() = default;
  int_lanes(__m256i x) : v(x) {}
  int_lanes(__m128i l, __m128i h) : v(_mm256_inserti128_si256(_mm256_castsi128_si256(l), h, 1)) {}
  int_lanes(int32_t x) : v(_mm256_set1_epi32(x)) {}
  static int_lanes load(const int32_t* p) { return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p)); }
  void store(int32_t* p) const { _mm256_storeu_si256(reinterpret_cast<__m256i*>(p), v); }
  __m128i lower() const { return _mm256_castsi256_si128(v); }
  __m128i upper() const { return _mm256_extracti128_si256(v, 1); }
  __m256i full_register() const { return v; }
};

inline int_lanes operator+(int_lanes a, int_lanes b) { return _mm256_add_epi32(a.v, b.v); }
inline int_lanes operator-(int_lanes a, int_lanes b) { return _mm256_sub_epi32(a.v, b.v); }
inline int_lanes operator*(int_lanes a, int_lanes b) { return _mm256_mullo_epi32(a.v, b.v); }
inline int_lanes min(int_lanes a, int_lanes b) { return _mm256_min_epi32(a.v, b.v); }
inline int_lanes max(int_lanes a, int_lanes b) { return _mm256_max_epi32(a.v, b.v); }
inline int_lanes operator&(int_lanes a, int_lanes b) { return _mm256_and_si256(a.v, b.v); }
inline int_lanes operator|(int_lanes a, int_lanes b) { return _mm256_or_si256(a.v, b.v); }
inline int_lanes operator^(int_lanes a, int_lanes b) { return _mm256_xor_si256(a.v, b.v); }
inline int_lanes and_not(int_lanes m, int_lanes a) { return _mm256_andnot_si256(m.v, a.v); }
inline int_lanes operator<<(int_lanes a, int n) { return _mm256_slli_epi32(a.v, n); }
inline int_lanes shift_right_logical(int_lanes a, int n) { return _mm256_srli_epi32(a.v, n); }
inline int_lanes shift_right(int_lanes a, int n) { return _mm256_srai_epi32(a.v, n); }
inline int_lanes operator==(int_lanes a, int_lanes b) { return _mm256_cmpeq_epi32(a.v, b.v); }
inline int_lanes operator>(int_lanes a, int_lanes b) { return _mm256_cmpgt_epi32(a.v, b.v); }

#else

// Eight 32-bit integers in two SSE registers, because AVX without AVX2 has no integer arithmetic for 256-bit registers.
struct int_lanes {
  __m128i lo, hi;
  int_lanes() = default;
  int_lanes(__m128i l, __m128i h) : lo(l), hi(h) {}
  int_lanes(int32_t x) : lo(_mm_set1_epi32(x)), hi(lo) {}
  static int_lanes load(const int32_t* p) {
    return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(p)),
            _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 4))};
  }
  void store(int32_t* p) const {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p), lo);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(p + 4), hi);
  }
  __m128i lower() const { return lo; }
  __m128i upper() const { return hi; }
#ifdef __AVX__
  int_lanes(__m256i x) : lo(_mm256_castsi256_si128(x)), hi(_mm256_extractf128_si256(x, 1)) {}
  __m256i full_register() const { return _mm256_insertf128_si256(_mm256_castsi128_si256(lo), hi, 1); }
#endif
};

inline int_lanes operator+(int_lanes a, int_lanes b) { return {_mm_add_epi32(a.lo, b.lo), _mm_add_epi32(a.hi, b.hi)}; }
inline int_lanes operator-(int_lanes a, int_lanes b) { return {_mm_sub_epi32(a.lo, b.lo), _mm_sub_epi32(a.hi, b.hi)}; }
inline int_lanes operator*(int_lanes a, int_lanes b) {
  return {_mm_mullo_epi32(a.lo, b.lo), _mm_mullo_epi32(a.hi, b.hi)};
}
inline int_lanes min(int_lanes a, int_lanes b) { return {_mm_min_epi32(a.lo, b.lo), _mm_min_epi32(a.hi, b.hi)}; }
inline int_lanes max(int_lanes a, int_lanes b) { return {_mm_max_epi32(a.lo, b.lo), _mm_max_epi32(a.hi, b.hi)}; }
inline int_lanes operator&(int_lanes a, int_lanes b) { return {_mm_and_si128(a.lo, b.lo), _mm_and_si128(a.hi, b.hi)}; }
inline int_lanes operator|(int_lanes a, int_lanes b) { return {_mm_or_si128(a.lo, b.lo), _mm_or_si128(a.hi, b.hi)}; }
inline int_lanes operator^(int_lanes a, int_lanes b) { return {_mm_xor_si128(a.lo, b.lo), _mm_xor_si128(a.hi, b.hi)}; }
inline int_lanes and_not(int_lanes m, int_lanes a) {
  return {_mm_andnot_si128(m.lo, a.lo), _mm_andnot_si128(m.hi, a.hi)};
}
inline int_lanes operator<<(int_lanes a, int n) { return {_mm_slli_epi32(a.lo, n), _mm_slli_epi32(a.hi, n)}; }
inline int_lanes shift_right_logical(int_lanes a, int n) { return {_mm_srli_epi32(a.lo, n), _mm_srli_epi32(a.hi, n)}; }
inline int_lanes shift_right(int_lanes a, int n) { return {_mm_srai_epi32(a.lo, n), _mm_srai_epi32(a.hi, n)}; }
inline int_lanes operator==(int_lanes a, int_lanes b) {
  return {_mm_cmpeq_epi32(a.lo, b.lo), _mm_cmpeq_epi32(a.hi, b.hi)};
}
inline int_lanes operator>(int_lanes a, int_lanes b) {
  return {_mm_cmpgt_epi32(a.lo, b.lo), _mm_cmpgt_epi32(a.hi, b.hi)};
}
#endif

inline int_lanes operator~(int_lanes a) { return a ^ int_lanes(-1); }
inline int_lanes operator!=(int_lanes a, int_lanes b) { return ~(a == b); }
inline int_lanes operator<(int_lanes a, int_lanes b) { return b > a; }
inline int_lanes operator<=(int_lanes a, int_lanes b) { return ~(a > b); }
inline int_lanes operator>=(int_lanes a, int_lanes b) { return ~(b > a); }
inline int_lanes select(int_lanes mask, int_lanes a, int_lanes b) { return (mask & a) | and_not(mask, b); }

// Eight 64-bit integers. SSE has hardly any arithmetic for them, so they can only be extended, truncated and compared
// with 0.
struct long_lanes {
  __m128i v[4];
  static long_lanes load(const void* p) {
    const __m128i* const q = static_cast<const __m128i*>(p);
    return {{_mm_loadu_si128(q), _mm_loadu_si128(q + 1), _mm_loadu_si128(q + 2), _mm_loadu_si128(q + 3)}};
  }
  void store(void* p) const {
    for (int i = 0; i < 4; ++i) _mm_storeu_si128(static_cast<__m128i*>(p) + i, v[i]);
  }
};

inline int_lanes lower_32_bits(const long_lanes& a) {
  const auto combine_lower_words = [](__m128i x, __m128i y) {
    return _mm_castps_si128(_mm_shuffle_ps(_mm_castsi128_ps(x), _mm_castsi128_ps(y), _MM_SHUFFLE(2, 0, 2, 0)));
  };
  return {combine_lower_words(a.v[0], a.v[1]), combine_lower_words(a.v[2], a.v[3])};
}
inline long_lanes zero_extend(int_lanes a) {
  return {{_mm_cvtepu32_epi64(a.lower()), _mm_cvtepu32_epi64(_mm_srli_si128(a.lower(), 8)),
           _mm_cvtepu32_epi64(a.upper()), _mm_cvtepu32_epi64(_mm_srli_si128(a.upper(), 8))}};
}
inline long_lanes sign_extend(int_lanes a) {
  return {{_mm_cvtepi32_epi64(a.lower()), _mm_cvtepi32_epi64(_mm_srli_si128(a.lower(), 8)),
           _mm_cvtepi32_epi64(a.upper()), _mm_cvtepi32_epi64(_mm_srli_si128(a.upper(), 8))}};
}
// Returns a mask with 32-bit lanes, which is set where a is 0.
inline int_lanes is_zero(const long_lanes& a) {
  long_lanes mask;
  for (int i = 0; i < 4; ++i) mask.v[i] = _mm_cmpeq_epi64(a.v[i], _mm_setzero_si128());
  return lower_32_bits(mask);
}

#ifdef __AVX__
// Returns table[i & 7] in each lane, for integers i from 0 to 11.
inline lanes lookup(const float (&table)[8], lanes i) {
  // Both halves of a register look up the same four entries. The instruction ignores all but two bits of an index.
  const __m256i index = _mm256_cvttps_epi32(i.v);
  const __m256 lower_entries = _mm256_broadcast_ps(reinterpret_cast<const __m128*>(table));
  const __m256 upper_entries = _mm256_broadcast_ps(reinterpret_cast<const __m128*>(table + 4));
  const lanes from_lower = _mm256_permutevar_ps(lower_entries, index);
  const lanes from_upper = _mm256_permutevar_ps(upper_entries, index);
  return select((i >= lanes(4.0f)) & (i < lanes(8.0f)), from_upper, from_lower);
}
// `float_with_bits` truncates x to an integer, and returns the float that has this integer as its bits.
// `bits_as_integer_value` is the inverse function. The two allow arithmetic on exponents without integer registers.
inline lanes float_with_bits(lanes a) { return _mm256_castsi256_ps(_mm256_cvttps_epi32(a.v)); }
inline lanes bits_as_integer_value(lanes a) { return _mm256_cvtepi32_ps(_mm256_castps_si256(a.v)); }
inline int_lanes bits_of(lanes a) { return _mm256_castps_si256(a.v); }
inline lanes from_bits(int_lanes a) { return _mm256_castsi256_ps(a.full_register()); }
inline lanes to_lanes(int_lanes a) { return _mm256_cvtepi32_ps(a.full_register()); }
// Convert to integers. `truncate_to_int` rounds toward zero, and `round_to_int` to nearest even. NaN and values out of
// range become the most negative integer.
inline int_lanes truncate_to_int(lanes a) { return _mm256_cvttps_epi32(a.v); }
inline int_lanes round_to_int(lanes a) { return _mm256_cvtps_epi32(a.v); }
#else
// Returns entries[i & 3] in each lane.
inline __m128 look_up_four(__m128 entries, __m128 i) {
  // Shuffles bytes, because SSE can't shuffle floats by variable indices. Entry k has the bytes from 4 * k on.
  const __m128i index = _mm_and_si128(_mm_cvttps_epi32(i), _mm_set1_epi32(3));
  const __m128i first_bytes = _mm_mullo_epi32(index, _mm_set1_epi32(0x04040404));
  const __m128i bytes = _mm_add_epi32(first_bytes, _mm_set1_epi32(0x03020100));
  return _mm_castsi128_ps(_mm_shuffle_epi8(_mm_castps_si128(entries), bytes));
}
// Returns table[i & 7] in each lane, for integers i from 0 to 11.
inline lanes lookup(const float (&table)[8], lanes i) {
  const __m128 lower_entries = _mm_loadu_ps(table);
  const __m128 upper_entries = _mm_loadu_ps(table + 4);
  const lanes from_lower{look_up_four(lower_entries, i.lo), look_up_four(lower_entries, i.hi)};
  const lanes from_upper{look_up_four(upper_entries, i.lo), look_up_four(upper_entries, i.hi)};
  return select((i >= lanes(4.0f)) & (i < lanes(8.0f)), from_upper, from_lower);
}
// `float_with_bits` truncates x to an integer, and returns the float that has this integer as its bits.
// `bits_as_integer_value` is the inverse function. The two allow arithmetic on exponents without integer registers.
inline lanes float_with_bits(lanes a) {
  return {_mm_castsi128_ps(_mm_cvttps_epi32(a.lo)), _mm_castsi128_ps(_mm_cvttps_epi32(a.hi))};
}
inline lanes bits_as_integer_value(lanes a) {
  return {_mm_cvtepi32_ps(_mm_castps_si128(a.lo)), _mm_cvtepi32_ps(_mm_castps_si128(a.hi))};
}
inline int_lanes bits_of(lanes a) { return {_mm_castps_si128(a.lo), _mm_castps_si128(a.hi)}; }
inline lanes from_bits(int_lanes a) { return {_mm_castsi128_ps(a.lo), _mm_castsi128_ps(a.hi)}; }
inline lanes to_lanes(int_lanes a) { return {_mm_cvtepi32_ps(a.lo), _mm_cvtepi32_ps(a.hi)}; }
// Convert to integers. `truncate_to_int` rounds toward zero, and `round_to_int` to nearest even. NaN and values out of
// range become the most negative integer.
inline int_lanes truncate_to_int(lanes a) { return {_mm_cvttps_epi32(a.lo), _mm_cvttps_epi32(a.hi)}; }
inline int_lanes round_to_int(lanes a) { return {_mm_cvtps_epi32(a.lo), _mm_cvtps_epi32(a.hi)}; }
#endif

}  // namespace velt::VELT_ISA
