// Vectors of eight doubles, for the few functions that need double precision.
#pragma once

#include "kernels/simd/lanes.h"

namespace velt::VELT_ISA {

#ifdef __AVX512F__

// With AVX-512, one register holds all eight lanes. The three variants of this type offer the same
// functions, so code written against them compiles for each instruction set. There is no separate
// mask type: a comparison returns a `double_lanes` whose lanes have all bits set or all bits
// clear.
struct double_lanes {
  __m512d v;
  // Leaves the lanes uninitialized.
  double_lanes() = default;
  // Implicit, so that the functions below can return the result of an intrinsic directly. The next
  // constructor lets a plain double serve as an operand, as in `x * 2.0`.
  double_lanes(__m512d x) : v(x) {}
  double_lanes(double x) : v(_mm512_set1_pd(x)) {}
  // Reads 64 bytes, which need no alignment.
  static double_lanes load(const double* p) { return _mm512_loadu_pd(p); }
};
inline void store(double* out, double_lanes x) { _mm512_storeu_pd(out, x.v); }

inline double_lanes operator+(double_lanes a, double_lanes b) { return _mm512_add_pd(a.v, b.v); }
inline double_lanes operator-(double_lanes a, double_lanes b) { return _mm512_sub_pd(a.v, b.v); }
inline double_lanes operator*(double_lanes a, double_lanes b) { return _mm512_mul_pd(a.v, b.v); }
inline double_lanes operator/(double_lanes a, double_lanes b) { return _mm512_div_pd(a.v, b.v); }
inline double_lanes operator&(double_lanes a, double_lanes b) { return _mm512_and_pd(a.v, b.v); }
inline double_lanes operator|(double_lanes a, double_lanes b) { return _mm512_or_pd(a.v, b.v); }
// Keeps the bits of a where those of m are 0, so the mask comes first. For example, and_not(-0.0,
// x) clears the sign bits and returns the magnitude of x.
inline double_lanes and_not(double_lanes m, double_lanes a) { return _mm512_andnot_pd(m.v, a.v); }
// The order of operands matters for NaN: if either is NaN, the result is b. So min(NaN, 1) is 1,
// but min(1, NaN) is NaN. The same holds for `max`.
inline double_lanes min(double_lanes a, double_lanes b) { return _mm512_min_pd(a.v, b.v); }
inline double_lanes max(double_lanes a, double_lanes b) { return _mm512_max_pd(a.v, b.v); }
inline double_lanes sqrt(double_lanes a) { return _mm512_sqrt_pd(a.v); }
// AVX-512 compares into a mask register with one bit per lane. Expanding each bit to 64 bits gives
// the form that `&` and `select` expect. a >= b is computed as b <= a, and is false if either is
// NaN.
inline double_lanes operator>=(double_lanes a, double_lanes b) {
  return _mm512_castsi512_pd(_mm512_movm_epi64(_mm512_cmp_pd_mask(b.v, a.v, _CMP_LE_OS)));
}
// Rounds toward negative infinity, so -1.5 becomes -2. The result stays a double, so values
// outside the range of int32 work, too.
inline double_lanes floor(double_lanes a) {
  return _mm512_roundscale_pd(a.v, _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC);
}

// Exact, like the conversion from integers below, since a double can represent every float and
// every 32-bit integer.
inline double_lanes to_double(lanes a) { return _mm512_cvtps_pd(a.v); }
inline double_lanes to_double(int_lanes a) { return _mm512_cvtepi32_pd(a.v); }
// Rounds to the nearest float in the default rounding mode. Values too large for a float, such as
// 1e300, become infinity.
inline lanes to_lanes(double_lanes a) { return _mm512_cvtpd_ps(a.v); }
// Truncates toward zero. NaN and values out of range become the most negative integer.
inline int_lanes truncate_to_int(double_lanes a) { return _mm512_cvttpd_epi32(a.v); }

// `lower_bits` returns the lower 32 bits of each lane. `from_upper_bits` returns doubles with the given upper 32 bits,
// whose lower bits are 0.
inline int_lanes lower_bits(double_lanes a) { return _mm512_cvtepi64_epi32(_mm512_castpd_si512(a.v)); }
// Extends each integer to 64 bits and shifts it into the upper half, where a double has its sign,
// exponent and highest mantissa bits. For example, 0x3ff00000 becomes 1.0.
inline double_lanes from_upper_bits(int_lanes a) {
  return _mm512_castsi512_pd(_mm512_slli_epi64(_mm512_cvtepu32_epi64(a.v), 32));
}

#elif defined(__AVX__)

// With AVX, `lo` holds lanes 0 to 3 and `hi` lanes 4 to 7.
struct double_lanes {
  __m256d lo, hi;
  double_lanes() = default;
  double_lanes(__m256d l, __m256d h) : lo(l), hi(h) {}
  // `hi` copies `lo`, which relies on `lo` being declared first, because members are initialized
  // in the order of their declaration.
  double_lanes(double x) : lo(_mm256_set1_pd(x)), hi(lo) {}
  static double_lanes load(const double* p) { return {_mm256_loadu_pd(p), _mm256_loadu_pd(p + 4)}; }
};
inline void store(double* out, double_lanes x) { _mm256_storeu_pd(out, x.lo); _mm256_storeu_pd(out + 4, x.hi); }

inline double_lanes operator+(double_lanes a, double_lanes b) {
  return {_mm256_add_pd(a.lo, b.lo), _mm256_add_pd(a.hi, b.hi)};
}
inline double_lanes operator-(double_lanes a, double_lanes b) {
  return {_mm256_sub_pd(a.lo, b.lo), _mm256_sub_pd(a.hi, b.hi)};
}
inline double_lanes operator*(double_lanes a, double_lanes b) {
  return {_mm256_mul_pd(a.lo, b.lo), _mm256_mul_pd(a.hi, b.hi)};
}
inline double_lanes operator/(double_lanes a, double_lanes b) {
  return {_mm256_div_pd(a.lo, b.lo), _mm256_div_pd(a.hi, b.hi)};
}
inline double_lanes operator&(double_lanes a, double_lanes b) {
  return {_mm256_and_pd(a.lo, b.lo), _mm256_and_pd(a.hi, b.hi)};
}
inline double_lanes operator|(double_lanes a, double_lanes b) {
  return {_mm256_or_pd(a.lo, b.lo), _mm256_or_pd(a.hi, b.hi)};
}
inline double_lanes and_not(double_lanes m, double_lanes a) {
  return {_mm256_andnot_pd(m.lo, a.lo), _mm256_andnot_pd(m.hi, a.hi)};
}
inline double_lanes min(double_lanes a, double_lanes b) {
  return {_mm256_min_pd(a.lo, b.lo), _mm256_min_pd(a.hi, b.hi)};
}
inline double_lanes max(double_lanes a, double_lanes b) {
  return {_mm256_max_pd(a.lo, b.lo), _mm256_max_pd(a.hi, b.hi)};
}
inline double_lanes sqrt(double_lanes a) { return {_mm256_sqrt_pd(a.lo), _mm256_sqrt_pd(a.hi)}; }
// The comparison already returns masks as wide as the lanes, so no expansion is needed.
inline double_lanes operator>=(double_lanes a, double_lanes b) {
  return {_mm256_cmp_pd(b.lo, a.lo, _CMP_LE_OS), _mm256_cmp_pd(b.hi, a.hi, _CMP_LE_OS)};
}
inline double_lanes floor(double_lanes a) { return {_mm256_floor_pd(a.lo), _mm256_floor_pd(a.hi)}; }

// The conversion takes four floats from a 128-bit register, so each half of a is converted on its
// own.
inline double_lanes to_double(lanes a) {
  return {_mm256_cvtps_pd(_mm256_castps256_ps128(a.v)), _mm256_cvtps_pd(_mm256_extractf128_ps(a.v, 1))};
}
inline double_lanes to_double(int_lanes a) { return {_mm256_cvtepi32_pd(a.lower()), _mm256_cvtepi32_pd(a.upper())}; }
inline lanes to_lanes(double_lanes a) {
  // The cast leaves the upper half undefined until the insertion fills it.
  return _mm256_insertf128_ps(_mm256_castps128_ps256(_mm256_cvtpd_ps(a.lo)), _mm256_cvtpd_ps(a.hi), 1);
}
// Truncates toward zero. NaN and values out of range become the most negative integer.
inline int_lanes truncate_to_int(double_lanes a) { return {_mm256_cvttpd_epi32(a.lo), _mm256_cvttpd_epi32(a.hi)}; }

// `lower_bits` returns the lower 32 bits of each lane. `from_upper_bits` returns doubles with the given upper 32 bits,
// whose lower bits are 0.
inline int_lanes lower_bits(double_lanes a) {
  const auto lower_words = [](__m256d v) {
    const __m256 words = _mm256_castpd_ps(v);
    // 0x88 selects words 0 and 2 of both operands. With the words numbered 0 to 7, the result is
    // words 0, 2, 4 and 6, the lower halves of the four doubles in order. A shuffle only moves
    // bits, so it is fine that they aren't floats.
    return _mm_castps_si128(_mm_shuffle_ps(_mm256_castps256_ps128(words), _mm256_extractf128_ps(words, 1), 0x88));
  };
  return {lower_words(a.lo), lower_words(a.hi)};
}
inline double_lanes from_upper_bits(int_lanes a) {
  const auto to_upper_words = [](__m128i v) {
    const __m128i zero = _mm_setzero_si128();
    // Interleaving with zero as the first operand puts each integer above a zero word: 0, v0, 0,
    // v1, and then 0, v2, 0, v3.
    return _mm256_castsi256_pd(_mm256_insertf128_si256(_mm256_castsi128_si256(_mm_unpacklo_epi32(zero, v)),
                                                       _mm_unpackhi_epi32(zero, v), 1));
  };
  return {to_upper_words(a.lower()), to_upper_words(a.upper())};
}

#else

// With SSE, v[i] holds lanes 2i and 2i + 1.
struct double_lanes {
  __m128d v[4];
  double_lanes() = default;
  double_lanes(__m128d a, __m128d b, __m128d c, __m128d d) : v{a, b, c, d} {}
  double_lanes(double x) : double_lanes(_mm_set1_pd(x), _mm_set1_pd(x), _mm_set1_pd(x), _mm_set1_pd(x)) {}
  static double_lanes load(const double* p) {
    return {_mm_loadu_pd(p), _mm_loadu_pd(p + 2), _mm_loadu_pd(p + 4), _mm_loadu_pd(p + 6)};
  }
};
inline void store(double* out, double_lanes x) {
  for (int i = 0; i < 4; ++i) _mm_storeu_pd(out + 2 * i, x.v[i]);
}

// Applies f to each of the four registers. f gets two lanes at once, and must treat them
// independently.
template <class F>
inline double_lanes map_pairs(double_lanes a, F f) {
  return {f(a.v[0]), f(a.v[1]), f(a.v[2]), f(a.v[3])};
}
// Passes the register of a first, which matters for functions that aren't symmetric, such as
// `and_not`, `min` and subtraction.
template <class F> inline double_lanes map_pairs(double_lanes a, double_lanes b, F f) {
  return {f(a.v[0], b.v[0]), f(a.v[1], b.v[1]), f(a.v[2], b.v[2]), f(a.v[3], b.v[3])};
}

inline double_lanes operator+(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_add_pd(x, y); });
}
inline double_lanes operator-(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_sub_pd(x, y); });
}
inline double_lanes operator*(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_mul_pd(x, y); });
}
inline double_lanes operator/(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_div_pd(x, y); });
}
inline double_lanes operator&(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_and_pd(x, y); });
}
inline double_lanes operator|(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_or_pd(x, y); });
}
inline double_lanes and_not(double_lanes m, double_lanes a) {
  return map_pairs(m, a, [](__m128d x, __m128d y) { return _mm_andnot_pd(x, y); });
}
inline double_lanes min(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_min_pd(x, y); });
}
inline double_lanes max(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_max_pd(x, y); });
}
inline double_lanes sqrt(double_lanes a) { return map_pairs(a, [](__m128d x) { return _mm_sqrt_pd(x); }); }
inline double_lanes operator>=(double_lanes a, double_lanes b) {
  return map_pairs(a, b, [](__m128d x, __m128d y) { return _mm_cmpge_pd(x, y); });
}
inline double_lanes floor(double_lanes a) { return map_pairs(a, [](__m128d x) { return _mm_floor_pd(x); }); }

inline double_lanes to_double(lanes a) {
  // The conversion reads only the lower two floats of a register, so _mm_movehl_ps first moves the
  // upper two down.
  return {_mm_cvtps_pd(a.lo), _mm_cvtps_pd(_mm_movehl_ps(a.lo, a.lo)), _mm_cvtps_pd(a.hi),
          _mm_cvtps_pd(_mm_movehl_ps(a.hi, a.hi))};
}
inline double_lanes to_double(int_lanes a) {
  // As for floats, only the lower two integers are converted, and the unpacking moves the upper
  // two down.
  return {_mm_cvtepi32_pd(a.lower()), _mm_cvtepi32_pd(_mm_unpackhi_epi64(a.lower(), a.lower())),
          _mm_cvtepi32_pd(a.upper()), _mm_cvtepi32_pd(_mm_unpackhi_epi64(a.upper(), a.upper()))};
}
inline lanes to_lanes(double_lanes a) {
  // Each conversion leaves two floats in the lower half of its register, and _mm_movelh_ps joins
  // two such halves.
  return {_mm_movelh_ps(_mm_cvtpd_ps(a.v[0]), _mm_cvtpd_ps(a.v[1])),
          _mm_movelh_ps(_mm_cvtpd_ps(a.v[2]), _mm_cvtpd_ps(a.v[3]))};
}
// Truncates toward zero. NaN and values out of range become the most negative integer.
inline int_lanes truncate_to_int(double_lanes a) {
  // Each conversion returns two integers in the lower 64 bits, which are joined in pairs to keep
  // the order of the lanes.
  return {_mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[0]), _mm_cvttpd_epi32(a.v[1])),
          _mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[2]), _mm_cvttpd_epi32(a.v[3]))};
}

// `lower_bits` returns the lower 32 bits of each lane. `from_upper_bits` returns doubles with the given upper 32 bits,
// whose lower bits are 0.
inline int_lanes lower_bits(double_lanes a) {
  const auto lower_words = [](__m128d x, __m128d y) {
    // Takes words 0 and 2 of x, then those of y: the lower halves of four doubles.
    return _mm_castps_si128(_mm_shuffle_ps(_mm_castpd_ps(x), _mm_castpd_ps(y), 0x88));
  };
  return {lower_words(a.v[0], a.v[1]), lower_words(a.v[2], a.v[3])};
}
inline double_lanes from_upper_bits(int_lanes a) {
  const __m128i zero = _mm_setzero_si128();
  // The zeros become the lower word of each double, and the integers the upper word.
  return {_mm_castsi128_pd(_mm_unpacklo_epi32(zero, a.lower())), _mm_castsi128_pd(_mm_unpackhi_epi32(zero, a.lower())),
          _mm_castsi128_pd(_mm_unpacklo_epi32(zero, a.upper())), _mm_castsi128_pd(_mm_unpackhi_epi32(zero, a.upper()))};
}

#endif

// Returns a where the mask is set and b elsewhere, for all three variants. It works bit by bit, so
// each mask lane must be all ones or all zeros, or bits of a and b would mix. Both operands are
// computed in full beforehand. Where a comparison met NaN, its mask is 0, so b is chosen.
inline double_lanes select(double_lanes mask, double_lanes a, double_lanes b) { return (mask & a) | and_not(mask, b); }

}  // namespace velt::VELT_ISA
