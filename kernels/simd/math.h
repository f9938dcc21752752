// Mathematical functions of vectors. The order of the operations in single precision defines each result, so all builds
// return the same bits. Comments state the results for special values, such as NaN. All other results follow from the
// operations.
//
// Some functions exist in two variants that round differently: `exp` and `exp_floor`, `tanh` and `tanh_nearest`, `erf`
// and `erf_odd`. Don't merge the variants, because existing results depend on their last bits.
#pragma once

#include "kernels/simd/double_lanes.h"
#include "kernels/simd/lanes.h"
#include "kernels/simd/reduction_table.h"
#include "kernels/simd/twice.h"

#include <bit>
#include <initializer_list>
#include <limits>

namespace velt::VELT_ISA {

inline constexpr float infinity = std::numeric_limits<float>::infinity();
inline constexpr float quiet_nan = std::numeric_limits<float>::quiet_NaN();

// --- Helpers --------------------------------------------------------------------------------------------------------

inline lanes broadcast_bits(uint32_t bits) { return lanes(std::bit_cast<float>(bits)); }
template <class V> inline V abs(V x) { return and_not(V(-0.0f), x); }
template <class V> inline V sign_bit(V x) { return x & V(-0.0f); }
// Whether the sign bit is set, also for -0 and NaN.
template <class V> inline V has_sign_bit(V x) { return (sign_bit(x) | V(1.0f)) < V(0.0f); }

// Returns the polynomial whose coefficients are `first` and `rest`, with the highest power first. Each product and each
// sum is rounded.
template <class V, class First, class... Rest> inline V horner(V x, First first, Rest... rest) {
  V p(first);
  ((p = value_barrier(p * x + V(rest))), ...);
  return p;
}

// Returns 1 / sqrt(x), but NaN for -0 and +infinity.
template <class V> inline V inverse_sqrt(V x) {
  const V r = V(1.0f) / sqrt(x);
  return r | ((r <= V(0.0f)) & V(quiet_nan));
}

// Returns 2^(n + offset) for an integer n. The exponent bits are computed in floating point.
template <class V> inline V power_of_two(V n, float offset = 0) {
  return float_with_bits(n * V(0x1p23f) + V((127 + offset) * 0x1p23f));
}

// Returns the exponent n of a positive normal number x = m * 2^n, where m is at least 0.5 and less than 1.
template <class V> inline V exponent(V x) { return bits_as_integer_value(x & V(infinity)) * V(0x1p-23f) - V(126.0f); }

// ln 2 as a sum of two floats. `ln2_high` has few significant bits, so its products with small integers are exact.
inline constexpr float ln2_high = 0.693359375f, ln2_low = -0.00021219444f;
inline constexpr float log2_e = 1.442695f;

template <class V> inline V subtract_ln2(V x, V n) { return (x - n * V(ln2_high)) - n * V(ln2_low); }

// Returns e^r - 1 for |r| up to ln 2.
template <class V> inline V expm1_polynomial(V r) {
  return r * r * horner(r, 0.00019875691f, 0.0013981999f, 0.008333452f, 0.041665796f, 0.16666666f, 0.5f) + r;
}

// --- Exponential functions ------------------------------------------------------------------------------------------
// The functions below compute 2^n before the polynomial, so that n doesn't occupy a register during the polynomial.
// This saves up to a tenth of the time.

// Returns e^x. Results may be subnormal. -infinity and NaN return the smallest subnormal.
template <class V> inline V exp(V x) {
  x = min(max(x, V(-103.27893f)), V(88.72284f));
  const V n = round_to_nearest(x * V(log2_e)), r = subtract_ln2(x, n);
  // 2^n is a product of two factors. Only the multiplication by the second factor can return subnormals or infinity, so
  // the result is rounded once.
  const V is_positive = x > V(0.0f);
  const V power = float_with_bits(n * V(0x1p23f) + (V(160 * 0x1p23f) - (is_positive & V(34 * 0x1p23f))));
  return (expm1_polynomial(r) + V(1.0f)) * power * select(is_positive, V(2.0f), V(0x1p-33f));
}

// Returns e^x for x <= 0, in fewer steps than `exp`. Returns 0 for x <= -104, including -infinity, and NaN for NaN. x
// is clamped to -110.9, where 2^(n + 33) is 0. With a bound of -104, the last product would underflow, which is slow.
template <class V> inline V exp_nonpositive(V x) {
  x = max(V(-110.9f), x);
  const V n = round_to_nearest(x * V(log2_e)), r = subtract_ln2(x, n), power = power_of_two(n, 33);
  return (expm1_polynomial(r) + V(1.0f)) * power * V(0x1p-33f);
}

// Returns `exp_floor` for an x that was clamped before.
template <class V> inline V exp_floor_core(V x) {
  // The addend raises negative subnormals to 0, which would otherwise be rounded down to -1. It doesn't change other
  // values.
  const V n = floor(x * V(log2_e) + V(0x1.715474p-126f));
  const V p = horner(subtract_ln2(x, n), 0.0017884895f, 0.0080785705f, 0.041731454f, 0.16666095f, 0.50000006f, 1.0f,
                     1.0f);
  return p * power_of_two(n);
}

// Returns e^x. Results that would be subnormal are 0, and so is the result for NaN.
template <class V> inline V exp_floor(V x) { return exp_floor_core(min(max(x, V(-87.336555f)), V(88.72284f))); }

// Returns e^x - 1 for x up to 65. Returns -1 for NaN.
template <class V> inline V expm1(V x) {
  x = max(x, V(-103.27893f));
  const V n = round_to_nearest(x * V(log2_e)), minus_one = (n != V(0.0f)) & V(-1.0f);
  const V q = expm1_polynomial(subtract_ln2(x, n));
  return (q - minus_one) * power_of_two(n, 33) * V(0x1p-33f) + minus_one;
}

// Returns e^x - 1 for x >= 0, including infinity. Returns -1 for NaN.
template <class V> inline V expm1_positive(V x) {
  x = min(max(x, V(-80.0f)), V(88.72284f));
  const V n = round_to_nearest(x * V(log2_e)), minus_one = (n != V(0.0f)) & V(-1.0f);
  const V q = expm1_polynomial(subtract_ln2(x, n));
  return (q - minus_one) * power_of_two(n, -1) * V(2.0f) + minus_one;
}

// Returns 2^x, but 0 for NaN.
template <class V> inline V exp2(V x) {
  x = min(max(x, V(-150.0f)), V(128.0f));
  const V n = round_to_nearest(x), half_n = floor(n * V(0.5f));
  const V p = horner(x - n, 0.00015469737f, 0.001339087f, 0.009618031f, 0.05550357f, 0.2402265f, 0.6931472f, 1.0f);
  return p * power_of_two(half_n) * power_of_two(n - half_n);
}

// Returns 1 / (1 + e^-x), but 0 for NaN.
template <class V> inline V sigmoid(V x) {
  x = min(max(x, V(-104.0f)), V(18.0f));
  // Computes e^-x like `exp`, with reversed signs: e^-x = 2^n * (1 + q).
  const V n = round_to_nearest(x * V(-log2_e)), r = (n * V(ln2_high) + x) + n * V(ln2_low);
  // Multiplies numerator and denominator by 2^(25 - n), so that neither overflows, and small results are rounded only
  // once.
  const V numerator = float_with_bits(V(152 * 0x1p23f) - n * V(0x1p23f)), scale(0x1p25f);
  V p = V(0.0013981999f) - r * V(0.00019875691f);
  for (const float c : {0.008333452f, 0.041665796f, 0.16666666f, 0.5f}) p = value_barrier(V(c) - p * r);
  const V q = r * r * p - r;
  return numerator / ((q * scale + scale) + numerator);
}

// --- Logarithms -----------------------------------------------------------------------------------------------------

// Returns ln(x) for positive normal numbers. Callers must handle all other arguments. For example, the result is -88.03
// for 0, and 88.72 for infinity.
template <class V> inline V log_core(V x) {
  const V m = and_not(V(-infinity), x) | V(0.5f), is_small = m < V(0.70710677f);
  const V e = exponent(x) - (is_small & V(1.0f));
  const V f = m + (is_small & m) - V(1.0f), f2 = f * f;
  const V p = horner(f, 0.070376836f, -0.1151461f, 0.116769984f, -0.12420141f, 0.14249323f, -0.16668057f, 0.20000714f,
                     -0.24999994f, 0.3333333f);
  const V low = e * V(-0.00021219443f) + f * f2 * p;
  return (f2 * V(-0.5f) + low + f) + e * V(ln2_high);
}

// Returns ln(x). Subnormals are treated as 0, so the result for them is -infinity. For negative values and NaN, the
// result is the NaN with the bits 0x7fc00033.
template <class V> inline V log(V x) {
  V r = select(x == V(infinity), x, log_core(x));
  r = select(x >= V(0.0f), r, V(std::bit_cast<float>(0x7fc00033)));
  return select(abs(x) < V(std::numeric_limits<float>::min()), V(-infinity), r);
}

template <class V> inline twice<V> lookup(const float (&table)[8], twice<V> i) {
  return {lookup(table, i.lower()), lookup(table, i.upper())};
}
#ifdef __AVX512F__
inline lane_pair lookup(const float (&table)[8], lane_pair i) {
  return _mm512_permutexvar_ps(_mm512_cvttps_epi32(i.v), _mm512_broadcast_f32x8(_mm256_loadu_ps(table)));
}
#endif

// Returns log2(x). Powers of two have exact results, including subnormal ones.
template <class V> inline V log2(V x) {
  // Divides the significand by the nearest of nine centers from 1 to 2. Center 2 is replaced by center 1 with the next
  // exponent.
  static constexpr float centers[8] = {1,          1.1218983f, 1.2475212f, 1.3722541f,
                                       1.4986429f, 1.6259121f, 1.7441536f, 1.8801976f};
  static constexpr float inverses[8] = {1,           0.8913464f, 0.8015896f, 0.728728f,
                                        0.66727036f, 0.6150394f, 0.573344f,  0.531859f};
  static constexpr float logarithms[8] = {0,            0.1659419f,   0.3190643f,   0.45654768f,
                                          // From here on, 1 is subtracted, because the exponent is increased by 1.
                                          -0.41634333f, -0.29875076f, -0.19747289f, -0.08911568f};
  const V is_subnormal = x < V(std::numeric_limits<float>::min());
  const V normal = select(is_subnormal, x * V(0x1p24f), x);
  V m = and_not(V(-infinity), normal) | V(1.0f);
  const V center_index = floor((m - V(1.0f)) * V(8.0f) + V(0.5f)), is_last = center_index == V(8.0f);
  const V e = exponent(normal) - V(1.0f) + ((center_index >= V(4.0f)) & V(1.0f)) - (is_subnormal & V(24.0f));
  m = m - (is_last & (m * V(0.5f)));
  const V z = (m - lookup(centers, center_index)) * lookup(inverses, center_index), z2 = z * z;
  const V a = z * V(-0.7213467f) + V(1.442695f), b = z * V(-0.36167994f) + V(0.480908f);
  V r = z * V(0.28523746f) * (z2 * z2) + (lookup(logarithms, center_index) + e) + (b * z2 + a) * z;
  r = select(x == V(infinity), x, r);
  r = select(x == V(0.0f), V(-infinity), r);
  return select(x >= V(0.0f), r, V(quiet_nan));
}

// --- Trigonometric functions ----------------------------------------------------------------------------------------

// Reduces x to the argument of `sin_pi`: returns x / pi + shift minus the nearest integer. The sign is reversed if this
// integer is odd.
inline lanes reduce_angle(lanes x, double shift) {
  double_lanes hi(inverse_pi_table[0].hi), lo(inverse_pi_table[0].lo);
  if (mask_bits(abs(x) >= lanes(0x1p25f))) {
    int32_t bits[8];
    double hi_values[8], lo_values[8];
    bits_of(x).store(bits);
    for (int i = 0; i < 8; ++i) {
      const int table_row = ((bits[i] >> 24) & 0x7f) - 75;
      hi_values[i] = inverse_pi_table[table_row < 0 ? 0 : table_row].hi;
      lo_values[i] = inverse_pi_table[table_row < 0 ? 0 : table_row].lo;
    }
    hi = double_lanes::load(hi_values);
    lo = double_lanes::load(lo_values);
  }
  const double_lanes x64 = to_double(x), periods = hi * x64 + double_lanes(shift);
  // The lowest bit of `rounded` is set if the nearest integer is odd.
  const double_lanes rounding_constant(0x1.8p52), rounded = periods + rounding_constant;
  const lanes reduced = to_lanes((periods - (rounded - rounding_constant)) + lo * x64);
  return reduced ^ from_bits(lower_bits(rounded) << 31);
}

// Returns sin(pi * w) for |w| up to 0.5.
inline lanes sin_pi(lanes w) {
  return horner(w * w, 0.077659406f, -0.5982922f, 2.5500777f, -5.1677103f, 3.1415927f) * w;
}

// The range reduction is accurate for every finite x. sin(-0) is +0.
inline lanes sin(lanes x) { return sin_pi(reduce_angle(x, 0)); }
inline lanes cos(lanes x) { return sin_pi(reduce_angle(x, 0.5)); }
inline lanes tan(lanes x) { return sin(x) / cos(x); }

// Returns asin(u) for |u| up to 0.5. Callers pass z = u * u, or 0 if u is tiny.
inline lanes asin_polynomial(lanes z, lanes u) {
  return horner(z, 0.0421632f, 0.024181312f, 0.045470025f, 0.074953005f, 0.16666752f) * z * u + u;
}

inline constexpr float pi = 3.1415927f, half_pi = 1.5707964f, quarter_pi = 0.7853982f;

inline lanes asin(lanes x) {
  const lanes a = abs(x), half_distance = a * lanes(-0.5f) + lanes(0.5f), is_large = a > lanes(0.5f);
  const lanes c = (a >= lanes(0.0001f)) & a;
  const lanes r = asin_polynomial(select(is_large, half_distance, c * c), select(is_large, sqrt(half_distance), a));
  const lanes inside = select(is_large, lanes(half_pi) - (r + r), r) | sign_bit(x);
  const lanes edge = select(a == lanes(1.0f), lanes(half_pi) | sign_bit(x), lanes(quiet_nan));
  return select(a < lanes(1.0f), inside, edge);
}

inline lanes acos(lanes x) {
  const lanes is_low = x < lanes(-0.5f), is_high = x > lanes(0.5f), is_outer = is_low | is_high;
  const lanes t = select(is_outer, sqrt(select(is_low, x, -x) * lanes(0.5f) + lanes(0.5f)), x);
  const lanes factor = select(is_outer, lanes(2.0f) | (is_low & lanes(-0.0f)), lanes(-1.0f));
  const lanes offset = select(is_outer, is_low & lanes(pi), lanes(half_pi));
  const lanes u = abs(t), v = (u >= lanes(0.0001f)) & u;
  const lanes magnitude = asin_polynomial(v * v, u) | sign_bit(t);
  return select(u <= lanes(0.5f), magnitude, lanes(quiet_nan)) * factor + offset;
}

inline lanes atan(lanes x) {
  const lanes t = abs(x), is_far = t > lanes(2.4142137f), is_middle = and_not(is_far, t > lanes(0.41421357f));
  const lanes numerator = select(is_far, lanes(-1.0f), t + (is_middle & lanes(-1.0f)));
  const lanes w = numerator / select(is_far, t, (is_middle & t) + lanes(1.0f));
  const lanes offset = (is_far & lanes(half_pi)) | (is_middle & lanes(quarter_pi));
  const lanes z = (t >= lanes(0x1p-63f)) & (t <= lanes(0x1p63f)) & (w * w);
  const lanes p = horner(z, 0.080537446f, -0.13877685f, 0.19977711f, -0.3333295f);
  return (offset + (p * (w * z) + w)) | sign_bit(x);
}

// --- Hyperbolic functions -------------------------------------------------------------------------------------------

// For |x| above this limit, e^|x| would overflow. The functions below compute h = e^(|x| / 2) instead, and return h *
// (h / 2).
inline constexpr float max_exp_argument = 88.72283f;

// Returns the hyperbolic sine of x, but -infinity for NaN.
template <class V> inline V sinh(V x) {
  const V a = abs(x), is_large = a > V(max_exp_argument);
  const V t = expm1_positive(a * select(is_large, V(0.5f), V(1.0f)));
  V u = t / (t + V(1.0f));
  u = and_not(is_nan(u), u);
  return (select(is_large, t, V(1.0f)) * ((u + t) * V(0.5f))) | sign_bit(x);
}

// Returns the hyperbolic cosine of x, but +infinity for NaN.
template <class V> inline V cosh(V x) {
  const V a = abs(x), is_large = a > V(max_exp_argument);
  const V e = exp_floor(a * select(is_large, V(0.5f), V(1.0f)));
  const V h = e * V(0.5f) + V(0.5f) / min(e, V(0x1p124f));
  return select(is_large, e, V(1.0f)) * h;
}

// Returns (e^2|x| - 1) / (e^2|x| + 1) with the sign of x. Returns 1 with the sign of x for NaN.
template <bool to_nearest, class V> inline V tanh_with_rounding(V x) {
  const V a = abs(x), t = min(a + a, V(max_exp_argument)), exponent_value = t * V(log2_e);
  const V n = to_nearest ? round_to_nearest(exponent_value) : truncate(exponent_value), r = subtract_ln2(t, n);
  const V minus_one = (n != V(0.0f)) & V(-1.0f), power = power_of_two(n, -1);
  const V h = (expm1_polynomial(r) - minus_one) * power;
  const V e = (h + h) + minus_one;
  return (e / (e + V(2.0f))) | sign_bit(x);
}
// Used by activation functions and forward arithmetic.
template <class V> inline V tanh(V x) { return tanh_with_rounding<false>(x); }
// Used by gradients of arithmetic functions.
template <class V> inline V tanh_nearest(V x) { return tanh_with_rounding<true>(x); }

// Returns ln(u) for positive u up to infinity, or ln(u) + ln 2 = ln(2 u) in lanes where `adds_ln2` is set. For u of
// 1500 or more, sqrt(u * u + 1) rounds to u, so asinh and acosh are ln(2 u).
template <class V> inline V log_with_ln2(V u, V adds_ln2) {
  const V r = select(u == V(infinity), u, log_core(u));
  return select(adds_ln2, r + V(0.6931472f), r);
}

template <class V> inline V asinh(V x) {
  const V a = abs(x), is_moderate = a < V(1500.0f);
  const V z = and_not(a < V(0x1p-12f), a), q = z * z;
  const V s = horner(q, 0.020122003f, -0.04269934f, 0.07484759f, -0.16666289f) * q;
  const V small = (s + V(1.0f)) * a;
  const V large =
      log_with_ln2(select(is_moderate, sqrt(q + V(1.0f)) + a, a), and_not(is_moderate, V(std::bit_cast<float>(~0u))));
  return select(a >= V(0.5f), large, small) | sign_bit(x);
}

template <class V> inline V acosh(V x) {
  V z = x - V(1.0f);
  z = select(z < V(0.0f), V(quiet_nan), z);
  const V is_large = z >= V(0.5f), is_huge = x >= V(1500.0f);
  const V p = horner(z, 0.0017596881f, -0.0075272885f, 0.026454905f, -0.11784742f) * z;
  const V s = sqrt(select(is_large, x * x - V(1.0f), z));
  return select(is_large, log_with_ln2(select(is_huge, x, s + x), is_huge), (p + V(1.4142135f)) * s);
}

template <class V> inline V atanh(V x) {
  V a = abs(x);
  a = a | ((a > V(1.0f)) & V(quiet_nan));
  const V z = and_not(a < V(0x1p-12f), a), q = z * z;
  const V small = horner(q, 0.18174008f, 0.08243703f, 0.14669143f, 0.19978216f, 0.3333373f, 1.0f) * a;
  const V g = (V(1.0f) + a) / (V(1.0f) - a);
  const V large = select(g == V(infinity), g, log_core(g) * V(0.5f));
  return select(a >= V(0.5f), large, small) | sign_bit(x);
}

// --- Error function -------------------------------------------------------------------------------------------------

// Returns 1 - erf(a) for a >= 0. Callers pass e = e^(-a * a).
template <class V> inline V erfc_positive(V a, V e) {
  const V t = V(1.0f) / (V(0.3275911f) * a + V(1.0f));
  return horner(t, 1.0614054f, -1.4531521f, 1.4214138f, -0.28449672f, 0.2548296f) * t * e;
}

template <class V> inline V erfc(V x) {
  const V q = erfc_positive(abs(x), exp_nonpositive(-(x * x)));
  return abs(((x < V(0.0f)) & V(2.0f)) - q);            // 2 - q if x is negative, otherwise q
}

// erf(-0) is +0.
template <class V> inline V erf(V x) { return V(1.0f) - erfc(x); }

// Like `erf`, but erf_odd(-x) always has the same bits as -erf_odd(x).
template <class V> inline V erf_odd(V x) {
  return (V(1.0f) - erfc_positive(abs(x), exp_floor_core(max(-(x * x), V(-87.336555f))))) | sign_bit(x);
}

// --- Powers ---------------------------------------------------------------------------------------------------------

// Polynomials that `pow` uses to compute log2(1 + r) / r and (2^f - 1) / f. Coefficients begin with the highest power.
struct fp32_pow_polynomials {  // results are correctly rounded, except in rare cases near a tie
  static double_lanes log2(double_lanes r) {
    return horner(r, 0.16902872259348353, -0.18586749337981706, 0.20592782976314505, -0.24037938876678633,
                  0.28854026973875874, -0.36067408570022913, 0.48089834390300185, -0.72134752003462,
                  1.4426950408900858);
  }
  static double_lanes exp2(double_lanes f) {
    return horner(f, 1.5297323760701075e-05, 0.0001546144469856913, 0.001333350238616277, 0.009618056678524637,
                  0.055504108839096185, 0.24022650922288757, 0.6931471805599453);
  }
};
struct sixteen_bit_pow_polynomials {  // the relative error of 2.5e-7 suffices for fp16 and bf16
  static double_lanes log2(double_lanes r) {
    return horner(r, 0.21191904440830683, -0.2454648686118047, 0.2884723038724994, -0.36063433136807815,
                  0.4808985997370833, -0.7213475977253401, 1.4426950407303731);
  }
  static double_lanes exp2(double_lanes f) {
    return horner(f, 0.0013400399192048209, 0.009666373910736444, 0.055503332504521816, 0.24022348942860475,
                  0.693147195491389);
  }
};

// Returns log2(|x|) for finite x except 0, in double precision.
template <class Polynomials> inline double_lanes log2_double(lanes x) {
  const lanes a = abs(x), is_subnormal = a < lanes(std::numeric_limits<float>::min());
  const lanes normal = select(is_subnormal, a * lanes(0x1p126f), a);
  lanes m = and_not(lanes(-infinity), normal) | lanes(1.0f);
  const lanes is_upper = m >= lanes(1.75f);
  m = m - (is_upper & (m * lanes(0.5f)));
  const lanes k = exponent(normal) - lanes(1.0f) - (is_subnormal & lanes(126.0f)) + (is_upper & lanes(1.0f));
  // Multiplies the significand by up to two constants, which bring it close to 1.
  double_lanes r = to_double(m);
  const double_lanes takes_first = r >= double_lanes(1.1666666666666667);
  r = r * select(takes_first, double_lanes(0.744186045601964), double_lanes(1.0));
  const double_lanes takes_second = r >= double_lanes(1.125);
  r = r * select(takes_second, double_lanes(0.8648648653179407), double_lanes(1.0)) - double_lanes(1.0);
  const double_lanes log_of_factors =
      (takes_second & double_lanes(0.20945336487316665)) + (takes_first & double_lanes(0.4262647564655919));
  return to_double(k) + (Polynomials::log2(r) * r + log_of_factors);
}

// Returns |x|^y for finite y and finite x except 0.
template <class Polynomials> inline lanes pow_core(lanes x, lanes y) {
  const double_lanes power = to_double(y) * log2_double<Polynomials>(x);
  const double_lanes t = min(max(power, double_lanes(-150.0)), double_lanes(128.0));
  const double_lanes rounding_constant(0x1.8p52), rounded = t + rounding_constant,
                                                  f = t - (rounded - rounding_constant);
  const double_lanes p = Polynomials::exp2(f) * f + double_lanes(1.0);
  return to_lanes(p * from_upper_bits((lower_bits(rounded) + int_lanes(1023)) << 20));
}

template <class Polynomials> inline lanes pow(lanes x, lanes y) {
  lanes r = pow_core<Polynomials>(x, y);
  const lanes zero(0.0f), one(1.0f), inf(infinity), magnitude = abs(x);
  const lanes is_ordinary = (x > zero) & (x < inf) & (abs(y) < inf);
  if (mask_bits(is_ordinary) == 0xff) return r;

  // Handles special cases. If several cases apply, the last one determines the result.
  const lanes is_integer = floor(y) == y, is_positive = y > zero, is_negative = y < zero;
  const int_lanes odd_sign = truncate_to_int(min(abs(y), lanes(0x1p24f))) << 31;
  r = and_not((x == zero) & is_positive, r);
  r = select(x == lanes(-1.0f), one, r);
  r = select(and_not(is_integer, x < zero), lanes(quiet_nan), r);
  r = select(((x == zero) & is_negative) | ((magnitude == inf) & is_positive), inf, r);
  r = and_not((magnitude == inf) & is_negative, r);
  r = r | (is_integer & from_bits(odd_sign) & x);
  r = select(is_nan(x), x, r);
  r = select(is_nan(y), y, r);
  return select((y == zero) | (x == one), one, r);
}

// Returns ln(x) with the special values of the C library. In contrast to `log`, subnormals aren't treated as 0, and
// results are correctly rounded, except in rare cases near a tie.
inline lanes log_ieee(lanes x) {
  lanes r = to_lanes(log2_double<fp32_pow_polynomials>(x) * double_lanes(0.6931471805599453));
  r = select(x == lanes(infinity), x, r);
  r = select(x >= lanes(0.0f), r, lanes(quiet_nan));
  return select(x == lanes(0.0f), lanes(-infinity), r);
}

}  // namespace velt::VELT_ISA
