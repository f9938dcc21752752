// The eight lanes in double precision, for the few functions that need it.
#pragma once

#include "kernels/simd/lanes.h"

#include <functional>

namespace velt::VELT_ISA {

// One register; the compiler has arithmetic for those of any size. What it lacks follows for each.
#ifdef __AVX512F__
using doubles = __m512d;
inline doubles all_doubles(double x) { return _mm512_set1_pd(x); }
inline doubles load_doubles(const double* p) { return _mm512_loadu_pd(p); }
inline void store(double* to, doubles x) { _mm512_storeu_pd(to, x); }
inline doubles sqrt(doubles a) { return _mm512_sqrt_pd(a); }
inline doubles floor(doubles a) { return _mm512_roundscale_pd(a, _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC); }
#elif defined(__AVX__)
using doubles = __m256d;
inline doubles all_doubles(double x) { return _mm256_set1_pd(x); }
inline doubles load_doubles(const double* p) { return _mm256_loadu_pd(p); }
inline void store(double* to, doubles x) { _mm256_storeu_pd(to, x); }
inline doubles sqrt(doubles a) { return _mm256_sqrt_pd(a); }
inline doubles floor(doubles a) { return _mm256_floor_pd(a); }
#else
using doubles = __m128d;
inline doubles all_doubles(double x) { return _mm_set1_pd(x); }
inline doubles load_doubles(const double* p) { return _mm_loadu_pd(p); }
inline void store(double* to, doubles x) { _mm_storeu_pd(to, x); }
inline doubles sqrt(doubles a) { return _mm_sqrt_pd(a); }
inline doubles floor(doubles a) { return _mm_floor_pd(a); }
#endif

struct double_lanes {
  static constexpr size_t in_register = sizeof(doubles) / sizeof(double), registers = 8 / in_register;
  doubles v[registers];
  double_lanes() = default;
  template <class... Part> requires((sizeof(Part) + ...) == sizeof(v)) double_lanes(Part... x) : v{x...} {}
  double_lanes(double x) {
    for (doubles& part : v) part = all_doubles(x);
  }
  static double_lanes load(const double* p) {
    double_lanes x;
    for (size_t i = 0; i < registers; ++i) x.v[i] = load_doubles(p + i * in_register);
    return x;
  }
};
inline void store(double* to, double_lanes x) {
  for (size_t i = 0; i < x.registers; ++i) store(to + i * x.in_register, x.v[i]);
}

// f of each register.
template <class F, class... Lanes> double_lanes by_registers(F f, const Lanes&... x) {
  double_lanes result;
  for (size_t i = 0; i < double_lanes::registers; ++i) result.v[i] = f(x.v[i]...);
  return result;
}
// The same for a function of bits.
template <class F> double_lanes by_bits(F f, double_lanes a, double_lanes b) {
  using words = long long __attribute__((vector_size(sizeof(doubles))));
  return by_registers([=](doubles x, doubles y) { return doubles(f(words(x), words(y))); }, a, b);
}

inline double_lanes operator+(double_lanes a, double_lanes b) { return by_registers(std::plus<>(), a, b); }
inline double_lanes operator-(double_lanes a, double_lanes b) { return by_registers(std::minus<>(), a, b); }
inline double_lanes operator*(double_lanes a, double_lanes b) { return by_registers(std::multiplies<>(), a, b); }
inline double_lanes operator/(double_lanes a, double_lanes b) { return by_registers(std::divides<>(), a, b); }
inline double_lanes operator&(double_lanes a, double_lanes b) { return by_bits(std::bit_and<>(), a, b); }
inline double_lanes operator|(double_lanes a, double_lanes b) { return by_bits(std::bit_or<>(), a, b); }
inline double_lanes and_not(double_lanes mask, double_lanes a) {
  return by_bits([](auto x, auto y) { return ~x & y; }, mask, a);
}
inline double_lanes select(double_lanes mask, double_lanes a, double_lanes b) { return (mask & a) | and_not(mask, b); }
inline double_lanes operator>=(double_lanes a, double_lanes b) {
  return by_registers([](doubles x, doubles y) { return doubles(x >= y); }, a, b);
}
// With a NaN in either place the answer is b, as for `lanes`.
inline double_lanes min(double_lanes a, double_lanes b) {
  return by_registers([](doubles x, doubles y) { return x < y ? x : y; }, a, b);
}
inline double_lanes max(double_lanes a, double_lanes b) {
  return by_registers([](doubles x, doubles y) { return x > y ? x : y; }, a, b);
}
inline double_lanes sqrt(double_lanes a) { return by_registers([](doubles x) { return sqrt(x); }, a); }
inline double_lanes floor(double_lanes a) { return by_registers([](doubles x) { return floor(x); }, a); }

// Conversions. To integers: toward zero; out of range and NaN give the most negative one. `lower_bits` are 32 of each
// lane, and `from_upper_bits` makes numbers whose upper 32 bits are given.
#ifdef __AVX512F__

inline double_lanes to_double(lanes a) { return _mm512_cvtps_pd(a.v); }
inline double_lanes to_double(int_lanes a) { return _mm512_cvtepi32_pd(a.v); }
inline lanes to_lanes(double_lanes a) { return _mm512_cvtpd_ps(a.v[0]); }
inline int_lanes truncate_to_int(double_lanes a) { return _mm512_cvttpd_epi32(a.v[0]); }
inline int_lanes lower_bits(double_lanes a) { return _mm512_cvtepi64_epi32(_mm512_castpd_si512(a.v[0])); }
inline double_lanes from_upper_bits(int_lanes a) {
  return _mm512_castsi512_pd(_mm512_slli_epi64(_mm512_cvtepu32_epi64(a.v), 32));
}

#elif defined(__AVX__)

inline double_lanes to_double(lanes a) {
  return {_mm256_cvtps_pd(_mm256_castps256_ps128(a.v)), _mm256_cvtps_pd(_mm256_extractf128_ps(a.v, 1))};
}
inline double_lanes to_double(int_lanes a) { return {_mm256_cvtepi32_pd(a.lower()), _mm256_cvtepi32_pd(a.upper())}; }
inline lanes to_lanes(double_lanes a) {
  return _mm256_insertf128_ps(_mm256_castps128_ps256(_mm256_cvtpd_ps(a.v[0])), _mm256_cvtpd_ps(a.v[1]), 1);
}
inline int_lanes truncate_to_int(double_lanes a) { return {_mm256_cvttpd_epi32(a.v[0]), _mm256_cvttpd_epi32(a.v[1])}; }
inline int_lanes lower_bits(double_lanes a) {
  const auto four = [](__m256d v) {
    const __m256 words = _mm256_castpd_ps(v);
    return _mm_castps_si128(_mm_shuffle_ps(_mm256_castps256_ps128(words), _mm256_extractf128_ps(words, 1), 0x88));
  };
  return {four(a.v[0]), four(a.v[1])};
}
inline double_lanes from_upper_bits(int_lanes a) {
  const auto four = [](__m128i v) {
    const __m128i zero = _mm_setzero_si128();
    return _mm256_castsi256_pd(_mm256_insertf128_si256(_mm256_castsi128_si256(_mm_unpacklo_epi32(zero, v)),
                                                       _mm_unpackhi_epi32(zero, v), 1));
  };
  return {four(a.lower()), four(a.upper())};
}

#else

inline double_lanes to_double(lanes a) {
  return {_mm_cvtps_pd(a.lo), _mm_cvtps_pd(_mm_movehl_ps(a.lo, a.lo)), _mm_cvtps_pd(a.hi),
          _mm_cvtps_pd(_mm_movehl_ps(a.hi, a.hi))};
}
inline double_lanes to_double(int_lanes a) {
  return {_mm_cvtepi32_pd(a.lower()), _mm_cvtepi32_pd(_mm_unpackhi_epi64(a.lower(), a.lower())),
          _mm_cvtepi32_pd(a.upper()), _mm_cvtepi32_pd(_mm_unpackhi_epi64(a.upper(), a.upper()))};
}
inline lanes to_lanes(double_lanes a) {
  return {_mm_movelh_ps(_mm_cvtpd_ps(a.v[0]), _mm_cvtpd_ps(a.v[1])),
          _mm_movelh_ps(_mm_cvtpd_ps(a.v[2]), _mm_cvtpd_ps(a.v[3]))};
}
inline int_lanes truncate_to_int(double_lanes a) {
  return {_mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[0]), _mm_cvttpd_epi32(a.v[1])),
          _mm_unpacklo_epi64(_mm_cvttpd_epi32(a.v[2]), _mm_cvttpd_epi32(a.v[3]))};
}
inline int_lanes lower_bits(double_lanes a) {
  const auto four = [](__m128d x, __m128d y) {
    return _mm_castps_si128(_mm_shuffle_ps(_mm_castpd_ps(x), _mm_castpd_ps(y), 0x88));
  };
  return {four(a.v[0], a.v[1]), four(a.v[2], a.v[3])};
}
inline double_lanes from_upper_bits(int_lanes a) {
  const __m128i zero = _mm_setzero_si128();
  return {_mm_castsi128_pd(_mm_unpacklo_epi32(zero, a.lower())), _mm_castsi128_pd(_mm_unpackhi_epi32(zero, a.lower())),
          _mm_castsi128_pd(_mm_unpacklo_epi32(zero, a.upper())), _mm_castsi128_pd(_mm_unpackhi_epi32(zero, a.upper()))};
}

#endif

}  // namespace velt::VELT_ISA
