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

#include <algorithm>
#include <bit>
#include <initializer_list>
#include <limits>

namespace velt::VELT_ISA {

inline constexpr float infinity = std::numeric_limits<float>::infinity();
inline constexpr float quiet_nan = std::numeric_limits<float>::quiet_NaN();

// --- Helpers --------------------------------------------------------------------------------------------------------

template <class V> inline V abs(V x) { return and_not(V(-0.0f), x); }
template <class V> inline V sign_bit(V x) { return x & V(-0.0f); }
// Whether the sign bit is set, also for -0 and NaN.
template <class V> inline V has_sign_bit(V x) { return (sign_bit(x) | V(1.0f)) < V(0.0f); }

// Returns the value at x of the polynomial with the coefficients `first` and `rest`, which begin with the highest
// power. Each product and each sum is rounded.
template <class V, class First, class... Rest> inline V horner(V x, First first, Rest... rest) {
  V result(first);
  ((result = value_barrier(result * x + V(rest))), ...);
  return result;
}

// Returns 1 / sqrt(x), but NaN for -0 and +infinity.
template <class V> inline V inverse_sqrt(V x) {
  const V inverse_root = V(1.0f) / sqrt(x);
  return inverse_root | ((inverse_root <= V(0.0f)) & V(quiet_nan));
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

// Bounds to which exponential functions clamp their arguments.
inline constexpr float exp_overflow = 88.72284f;               // the smallest x for which e^x is infinity
inline constexpr float exp_underflow = -103.27893f;            // here, `exp` returns the smallest subnormal
inline constexpr float exp_floor_underflow = -87.336555f;      // the largest x for which `exp_floor` returns 0

template <class V> inline V subtract_ln2(V x, V n) { return (x - n * V(ln2_high)) - n * V(ln2_low); }

// Returns e^r - 1 for |r| up to ln 2.
template <class V> inline V expm1_polynomial(V r) {
  return r * r * horner(r, 0.00019875691f, 0.0013981999f, 0.008333452f, 0.041665796f, 0.16666666f, 0.5f) + r;
}

// --- Exponential functions ------------------------------------------------------------------------------------------
// The functions below compute 2^n before they evaluate the polynomial, so that n doesn't occupy a register meanwhile.
// This saves up to a tenth of the time.

// Returns e^x. Results may be subnormal. -infinity and NaN return the smallest subnormal.
template <class V> inline V exp(V x) {
  x = min(max(x, V(exp_underflow)), V(exp_overflow));
  const V n = round_to_nearest(x * V(log2_e));
  const V remainder = subtract_ln2(x, n);
  // 2^n is a product of two factors: 2^(n - 1) * 2 if x is positive, and 2^(n + 33) * 2^-33 otherwise. Only the
  // multiplication by the second factor can return subnormals or infinity, so the result is rounded once.
  const V is_positive = x > V(0.0f);
  const V exponent_offset = V((127 + 33) * 0x1p23f) - (is_positive & V((33 + 1) * 0x1p23f));
  const V first_factor = float_with_bits(n * V(0x1p23f) + exponent_offset);
  const V second_factor = select(is_positive, V(2.0f), V(0x1p-33f));
  return (expm1_polynomial(remainder) + V(1.0f)) * first_factor * second_factor;
}

// Returns e^x for x <= 0, in fewer steps than `exp`. Returns 0 for x <= -104, including -infinity, and NaN for NaN. x
// is clamped to -110.9, where 2^(n + 33) is 0. With a bound of -104, the last product would underflow, which is slow.
template <class V> inline V exp_nonpositive(V x) {
  x = max(V(-110.9f), x);
  const V n = round_to_nearest(x * V(log2_e));
  const V remainder = subtract_ln2(x, n);
  const V power = power_of_two(n, 33);
  return (expm1_polynomial(remainder) + V(1.0f)) * power * V(0x1p-33f);
}

// Returns e^x like `exp_floor`, but doesn't clamp x. Callers must do this.
template <class V> inline V exp_floor_clamped(V x) {
  // The addend raises negative subnormals to 0, which would otherwise be rounded down to -1. It doesn't change other
  // values.
  const V n = floor(x * V(log2_e) + V(0x1.715474p-126f));
  const V exp_of_remainder =
      horner(subtract_ln2(x, n), 0.0017884895f, 0.0080785705f, 0.041731454f, 0.16666095f, 0.50000006f, 1.0f, 1.0f);
  return exp_of_remainder * power_of_two(n);
}

// Returns e^x. Results that would be subnormal are 0, and so is the result for NaN.
template <class V> inline V exp_floor(V x) {
  return exp_floor_clamped(min(max(x, V(exp_floor_underflow)), V(exp_overflow)));
}

// Returns e^x - 1 for x up to 65. Returns -1 for NaN.
template <class V> inline V expm1(V x) {
  x = max(x, V(exp_underflow));
  const V n = round_to_nearest(x * V(log2_e));
  // If n is 0, e^x - 1 is the polynomial. Subtracting 1 from 1 + polynomial would cancel most of its bits.
  const V minus_one_or_zero = (n != V(0.0f)) & V(-1.0f);
  const V expm1_of_remainder = expm1_polynomial(subtract_ln2(x, n));
  return (expm1_of_remainder - minus_one_or_zero) * power_of_two(n, 33) * V(0x1p-33f) + minus_one_or_zero;
}

// Returns e^x - 1 for x >= 0, including infinity. Returns -1 for NaN.
template <class V> inline V expm1_positive(V x) {
  x = min(max(x, V(-80.0f)), V(exp_overflow));
  const V n = round_to_nearest(x * V(log2_e));
  const V minus_one_or_zero = (n != V(0.0f)) & V(-1.0f);         // see `expm1`
  const V expm1_of_remainder = expm1_polynomial(subtract_ln2(x, n));
  return (expm1_of_remainder - minus_one_or_zero) * power_of_two(n, -1) * V(2.0f) + minus_one_or_zero;
}

// Returns 2^x, but 0 for NaN.
template <class V> inline V exp2(V x) {
  x = min(max(x, V(-150.0f)), V(128.0f));
  const V n = round_to_nearest(x);
  // Multiplies by 2^n in two steps, because `power_of_two` can't return 2^128 or subnormal powers. Their exponents are
  // computed before the polynomial, so that the processor does both at the same time.
  const V half_n = floor(n * V(0.5f));
  const V exp2_fraction =
      horner(x - n, 0.00015469737f, 0.001339087f, 0.009618031f, 0.05550357f, 0.2402265f, 0.6931472f, 1.0f);
  return exp2_fraction * power_of_two(half_n) * power_of_two(n - half_n);
}

// Returns 1 / (1 + e^-x), but 0 for NaN: `max` returns its second argument if the first one is NaN. `value_barrier`
// makes the compiler interleave the instructions of several vectors.
template <class V> inline V sigmoid(V x) {
  x = min(max(x, V(-104.0f)), V(18.0f));       // beyond these bounds, the result is rounded to 0 or 1
  // Computes e^-x like `exp`, with reversed signs: e^-x = 2^n * (1 + expm1_of_remainder).
  const V n = round_to_nearest(x * V(-log2_e));
  const V remainder = (n * V(ln2_high) + x) + n * V(ln2_low);
  // Multiplies numerator and denominator of 1 / (1 + e^-x) by 2^(25 - n), so that neither overflows, and small results
  // are rounded only once.
  const V scale(0x1p25f);
  // The exponent of a float begins at bit 23, and has an offset of 127. So these are the bits of 2^(25 - n).
  const V numerator = float_with_bits(V((127 + 25) * 0x1p23f) - n * V(0x1p23f));
  // For the remainder r, e^-r is 1 - r + r^2 * polynomial. The coefficients are close to 1/2!, 1/3! and so on.
  V polynomial = V(0.0013981999f) - remainder * V(0.00019875691f);
  for (const float coefficient : {0.008333452f, 0.041665796f, 0.16666666f, 0.5f})
    polynomial = value_barrier(V(coefficient) - polynomial * remainder);
  const V expm1_of_remainder = remainder * remainder * polynomial - remainder;
  return numerator / ((expm1_of_remainder * scale + scale) + numerator);
}

// --- Logarithms -----------------------------------------------------------------------------------------------------

// Returns ln(x) for positive normal numbers. Callers must handle all other arguments. For example, the result is -88.03
// for 0, and 88.72 for infinity.
template <class V> inline V log_of_normal(V x) {
  // x is (1 + f) * 2^binary_exponent, where 1 + f is from sqrt(0.5) to sqrt(2).
  const V significand = and_not(V(-infinity), x) | V(0.5f);
  const V is_small = significand < V(0.70710677f);
  const V binary_exponent = exponent(x) - (is_small & V(1.0f));
  const V f = significand + (is_small & significand) - V(1.0f);
  const V f2 = f * f;
  const V polynomial = horner(f, 0.070376836f, -0.1151461f, 0.116769984f, -0.12420141f, 0.14249323f, -0.16668057f,
                              0.20000714f, -0.24999994f, 0.3333333f);
  const V small_terms = binary_exponent * V(-0.00021219443f) + f * f2 * polynomial;
  return (f2 * V(-0.5f) + small_terms + f) + binary_exponent * V(ln2_high);
}

// Returns ln(x). Subnormals are treated as 0, so the result for them is -infinity. For negative values and NaN, the
// result is the NaN with the bits 0x7fc00033.
template <class V> inline V log(V x) {
  V result = select(x == V(infinity), x, log_of_normal(x));
  result = select(x >= V(0.0f), result, V(std::bit_cast<float>(0x7fc00033)));
  return select(abs(x) < V(std::numeric_limits<float>::min()), V(-infinity), result);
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
  // x is significand * 2^n, with a significand from 1 to 2. Divides the significand by the nearest of nine centers, and
  // adds the logarithms of the center and of the quotient to n. Center i is close to 1 + i / 8, at a value whose
  // inverse is nearly exact in fp32. Center 8 is 2. It is replaced by center 0, with half the significand and the next
  // exponent.
  static constexpr float centers[8] = {1,          1.1218983f, 1.2475212f, 1.3722541f,
                                       1.4986429f, 1.6259121f, 1.7441536f, 1.8801976f};
  static constexpr float inverses[8] = {1,           0.8913464f, 0.8015896f, 0.728728f,
                                        0.66727036f, 0.6150394f, 0.573344f,  0.531859f};
  static constexpr float logarithms[8] = {0,            0.1659419f,   0.3190643f,   0.45654768f,
                                          // logarithms minus 1, because the exponent is increased by 1
                                          -0.41634333f, -0.29875076f, -0.19747289f, -0.08911568f};
  const V is_subnormal = x < V(std::numeric_limits<float>::min());
  const V normal = select(is_subnormal, x * V(0x1p24f), x);
  V significand = and_not(V(-infinity), normal) | V(1.0f);
  const V center_index = floor((significand - V(1.0f)) * V(8.0f) + V(0.5f));
  const V is_last = center_index == V(8.0f);
  // `exponent` assumes a significand from 0.5 to 1, so it returns n + 1. From center 4 on, 1 is added to n, since the
  // logarithms in the table are 1 less. Subnormals were multiplied by 2^24.
  const V binary_exponent =
      exponent(normal) - V(1.0f) + ((center_index >= V(4.0f)) & V(1.0f)) - (is_subnormal & V(24.0f));
  significand = significand - (is_last & (significand * V(0.5f)));
  // The significand is center * (1 + z). log2(1 + z) is a * z + b * z^3 + 0.285 * z^5. `lookup` returns entry 0 for
  // index 8.
  const V z = (significand - lookup(centers, center_index)) * lookup(inverses, center_index);
  const V z2 = z * z;
  const V a = z * V(-0.7213467f) + V(1.442695f);
  const V b = z * V(-0.36167994f) + V(0.480908f);
  V result = z * V(0.28523746f) * (z2 * z2) + (lookup(logarithms, center_index) + binary_exponent) + (b * z2 + a) * z;
  result = select(x == V(infinity), x, result);
  result = select(x == V(0.0f), V(-infinity), result);
  return select(x >= V(0.0f), result, V(quiet_nan));
}

// --- Trigonometric functions ----------------------------------------------------------------------------------------

// Adding and then subtracting this constant rounds a double to the nearest integer. After the addition, the lowest bits
// are this integer.
inline constexpr double integer_rounding_constant = 0x1.8p52;

// An angle in half periods, as the sum of two doubles.
struct half_periods { double_lanes hi, lo; };

// Returns x / pi for any x, up to a number of whole periods. Each element of x is multiplied by a row of
// `inverse_pi_table`. In the rows for large elements, 1 / pi lacks the leading bits that only add whole periods.
[[gnu::noinline]] inline half_periods divide_large_angle_by_pi(lanes x) {
  int32_t bits[8];
  double hi_values[8], lo_values[8];
  bits_of(x).store(bits);
  // The bits from 23 on are the exponent with an offset of 127, and those from 24 on are half of it. Each row is for
  // two exponents. Row 0 is for 23 and 24, so for arguments below 2^25, and also for smaller exponents.
  constexpr int first_half_exponent = (127 + 23) / 2;
  for (int i = 0; i < 8; ++i) {
    const int half_exponent = (bits[i] >> 24) & 0x7f;
    const int table_row = std::max(half_exponent - first_half_exponent, 0);
    hi_values[i] = inverse_pi_table[table_row].hi;
    lo_values[i] = inverse_pi_table[table_row].lo;
  }
  const double_lanes x64 = to_double(x);
  return {double_lanes::load(hi_values) * x64, double_lanes::load(lo_values) * x64};
}
// Returns x / pi, up to a number of whole periods.
inline half_periods divide_by_pi(lanes x) {
  const lanes needs_other_rows = abs(x) >= lanes(0x1p25f);
  if (mask_bits(needs_other_rows)) [[unlikely]] return divide_large_angle_by_pi(x);
  const double_lanes x64 = to_double(x);
  return {double_lanes(inverse_pi_table[0].hi) * x64, double_lanes(inverse_pi_table[0].lo) * x64};
}

// Reduces an angle to the argument of `sin_pi`: returns x / pi + phase minus the nearest integer. The sign is reversed
// if this integer is odd. `angle` is x / pi.
inline lanes reduce_angle(half_periods angle, double phase) {
  const double_lanes shifted = angle.hi + double_lanes(phase);
  const double_lanes rounding_constant(integer_rounding_constant);
  const double_lanes rounded = shifted + rounding_constant;
  const lanes reduced = to_lanes((shifted - (rounded - rounding_constant)) + angle.lo);
  const int_lanes sign_if_odd = lower_bits(rounded) << 31;       // the lowest bits of `rounded` are the integer
  return reduced ^ from_bits(sign_if_odd);
}
inline lanes reduce_angle(lanes x, double phase) { return reduce_angle(divide_by_pi(x), phase); }
template <class V> inline twice<V> reduce_angle(twice<V> x, double phase) {
  return {reduce_angle(x.lower(), phase), reduce_angle(x.upper(), phase)};
}

// Returns sin(pi * w) for |w| up to 0.5.
template <class V> inline V sin_pi(V w) {
  return horner(w * w, 0.077659406f, -0.5982922f, 2.5500777f, -5.1677103f, 3.1415927f) * w;
}

// Returns the arguments of `sin_pi` for the sines of x, followed by those for the cosines.
inline twice<lanes> reduce_for_sine_and_cosine(lanes x) {
  const half_periods angle = divide_by_pi(x);
  return {reduce_angle(angle, 0), reduce_angle(angle, 0.5)};
}
template <class V> inline twice<twice<V>> reduce_for_sine_and_cosine(twice<V> x) {
  const auto lower = reduce_for_sine_and_cosine(x.lower()), upper = reduce_for_sine_and_cosine(x.upper());
  return {{lower.lower(), upper.lower()}, {lower.upper(), upper.upper()}};
}

// Return the sine, cosine and tangent of x. The range reduction is accurate for every finite x. sin(-0) is +0.
template <class V> inline V sin(V x) { return sin_pi(reduce_angle(x, 0)); }
template <class V> inline V cos(V x) { return sin_pi(reduce_angle(x, 0.5)); }
template <class V> inline V tan(V x) {
  const auto reduced = reduce_for_sine_and_cosine(x);
  return sin_pi(reduced.lower()) / sin_pi(reduced.upper());
}

// Returns asin(u) for |u| up to 0.5. Callers pass z = u * u, or 0 if u is tiny.
template <class V> inline V asin_polynomial(V z, V u) {
  return horner(z, 0.0421632f, 0.024181312f, 0.045470025f, 0.074953005f, 0.16666752f) * z * u + u;
}

inline constexpr float pi = 3.1415927f, half_pi = 1.5707964f, quarter_pi = 0.7853982f;

// For |x| above 0.5, uses asin(|x|) = pi / 2 - 2 * asin(sqrt((1 - |x|) / 2)).
template <class V> inline V asin(V x) {
  const V abs_x = abs(x);
  const V is_large = abs_x > V(0.5f);
  const V half_distance = abs_x * V(-0.5f) + V(0.5f);
  const V abs_x_or_zero = (abs_x >= V(0.0001f)) & abs_x;
  const V asin_reduced = asin_polynomial(select(is_large, half_distance, abs_x_or_zero * abs_x_or_zero),
                                         select(is_large, sqrt(half_distance), abs_x));
  const V inner_result = select(is_large, V(half_pi) - (asin_reduced + asin_reduced), asin_reduced) | sign_bit(x);
  const V boundary_result = select(abs_x == V(1.0f), V(half_pi) | sign_bit(x), V(quiet_nan));
  return select(abs_x < V(1.0f), inner_result, boundary_result);
}

// Returns offset + asin_factor * asin(reduced):
//   pi     - 2 * asin(sqrt((1 + x) / 2))   for x < -0.5
//   pi / 2 -     asin(x)                   for x from -0.5 to 0.5
//            2 * asin(sqrt((1 - x) / 2))   for x > 0.5
template <class V> inline V acos(V x) {
  const V is_low = x < V(-0.5f);
  const V is_high = x > V(0.5f);
  const V is_outer = is_low | is_high;
  const V minus_abs_x = select(is_low, x, -x);                   // only for outer x
  const V reduced = select(is_outer, sqrt(minus_abs_x * V(0.5f) + V(0.5f)), x);
  // The bits of -0 set the sign, so the factor is -2 for low x.
  const V asin_factor = select(is_outer, V(2.0f) | (is_low & V(-0.0f)), V(-1.0f));
  const V offset = select(is_outer, is_low & V(pi), V(half_pi));
  const V abs_reduced = abs(reduced);
  // The square of a tiny value wouldn't change the sum of the polynomial, but could be subnormal.
  const V abs_reduced_or_zero = (abs_reduced >= V(0.0001f)) & abs_reduced;
  const V asin_reduced = asin_polynomial(abs_reduced_or_zero * abs_reduced_or_zero, abs_reduced) | sign_bit(reduced);
  // For |x| > 1, `reduced` is the square root of a negative number, so the comparison is false.
  return select(abs_reduced <= V(0.5f), asin_reduced, V(quiet_nan)) * asin_factor + offset;
}

// Returns offset + atan(reduced), with the sign of x:
//   pi / 2 + atan(-1 / |x|)                  for |x| > 1 + sqrt(2)
//   pi / 4 + atan((|x| - 1) / (|x| + 1))     for |x| > sqrt(2) - 1
//            atan(|x|)                       for other x
template <class V> inline V atan(V x) {
  const V abs_x = abs(x);
  const V is_far = abs_x > V(2.4142137f);
  const V is_middle = and_not(is_far, abs_x > V(0.41421357f));
  const V numerator = select(is_far, V(-1.0f), abs_x + (is_middle & V(-1.0f)));
  const V reduced = numerator / select(is_far, abs_x, (is_middle & abs_x) + V(1.0f));
  const V offset = (is_far & V(half_pi)) | (is_middle & V(quarter_pi));
  const V reduced_squared = (abs_x >= V(0x1p-63f)) & (abs_x <= V(0x1p63f)) & (reduced * reduced);
  const V polynomial = horner(reduced_squared, 0.080537446f, -0.13877685f, 0.19977711f, -0.3333295f);
  return (offset + (polynomial * (reduced * reduced_squared) + reduced)) | sign_bit(x);
}

// --- Hyperbolic functions -------------------------------------------------------------------------------------------

// For |x| above this limit, e^|x| would overflow. The functions below compute h = e^(|x| / 2) instead, and return h *
// (h / 2).
inline constexpr float max_exp_argument = 88.72283f;

// Returns the hyperbolic sine of x, but -infinity for NaN.
template <class V> inline V sinh(V x) {
  const V abs_x = abs(x);
  const V is_large = abs_x > V(max_exp_argument);
  const V expm1_term = expm1_positive(abs_x * select(is_large, V(0.5f), V(1.0f)));
  V one_minus_exp_neg = expm1_term / (expm1_term + V(1.0f));
  one_minus_exp_neg = and_not(is_nan(one_minus_exp_neg), one_minus_exp_neg);
  return (select(is_large, expm1_term, V(1.0f)) * ((one_minus_exp_neg + expm1_term) * V(0.5f))) | sign_bit(x);
}

// Returns the hyperbolic cosine of x, but +infinity for NaN.
template <class V> inline V cosh(V x) {
  const V abs_x = abs(x);
  const V is_large = abs_x > V(max_exp_argument);
  const V exp_term = exp_floor(abs_x * select(is_large, V(0.5f), V(1.0f)));
  const V half_sum = exp_term * V(0.5f) + V(0.5f) / min(exp_term, V(0x1p124f));
  return select(is_large, exp_term, V(1.0f)) * half_sum;
}

// Returns (e^2|x| - 1) / (e^2|x| + 1) with the sign of x. Returns 1 with the sign of x for NaN.
template <bool to_nearest, class V> inline V tanh_with_rounding(V x) {
  const V abs_x = abs(x);
  const V twice_abs_x = min(abs_x + abs_x, V(max_exp_argument));
  const V log2_of_exp = twice_abs_x * V(log2_e);
  const V n = to_nearest ? round_to_nearest(log2_of_exp) : truncate(log2_of_exp);
  const V remainder = subtract_ln2(twice_abs_x, n);
  const V minus_one_or_zero = (n != V(0.0f)) & V(-1.0f);         // see `expm1`
  const V power = power_of_two(n, -1);
  const V half_expm1 = (expm1_polynomial(remainder) - minus_one_or_zero) * power;
  const V expm1_twice_abs_x = (half_expm1 + half_expm1) + minus_one_or_zero;
  return (expm1_twice_abs_x / (expm1_twice_abs_x + V(2.0f))) | sign_bit(x);
}
// Returns tanh(x), for activation functions and forward arithmetic.
template <class V> inline V tanh(V x) { return tanh_with_rounding<false>(x); }
// Returns tanh(x), for gradients of arithmetic functions. The last bits can differ from those of `tanh`.
template <class V> inline V tanh_nearest(V x) { return tanh_with_rounding<true>(x); }

// From this x on, asinh(x) and acosh(x) are ln(2 x): the difference is less than half an ulp of the result.
inline constexpr float min_plain_log_argument = 1500.0f;

// Returns ln(u) for positive u up to infinity, or ln(u) + ln 2 = ln(2 u) in lanes where `adds_ln2` is set.
template <class V> inline V log_with_ln2(V u, V adds_ln2) {
  const V result = select(u == V(infinity), u, log_of_normal(u));
  return select(adds_ln2, result + V(0.6931472f), result);
}

template <class V> inline V asinh(V x) {
  const V abs_x = abs(x);
  const V abs_x_or_zero = and_not(abs_x < V(0x1p-12f), abs_x);
  const V abs_x_squared = abs_x_or_zero * abs_x_or_zero;
  const V polynomial = horner(abs_x_squared, 0.020122003f, -0.04269934f, 0.07484759f, -0.16666289f) * abs_x_squared;
  const V small_x_result = (polynomial + V(1.0f)) * abs_x;
  const V is_moderate = abs_x < V(min_plain_log_argument);
  const V log_argument = select(is_moderate, sqrt(abs_x_squared + V(1.0f)) + abs_x, abs_x);
  const V all_bits_set(std::bit_cast<float>(~0u));
  const V large_x_result = log_with_ln2(log_argument, and_not(is_moderate, all_bits_set));
  return select(abs_x >= V(0.5f), large_x_result, small_x_result) | sign_bit(x);
}

template <class V> inline V acosh(V x) {
  V x_minus_1 = x - V(1.0f);
  x_minus_1 = select(x_minus_1 < V(0.0f), V(quiet_nan), x_minus_1);
  const V is_large = x_minus_1 >= V(0.5f);
  const V is_huge = x >= V(min_plain_log_argument);
  const V polynomial = horner(x_minus_1, 0.0017596881f, -0.0075272885f, 0.026454905f, -0.11784742f) * x_minus_1;
  const V root = sqrt(select(is_large, x * x - V(1.0f), x_minus_1));
  const V large_x_result = log_with_ln2(select(is_huge, x, root + x), is_huge);
  const V small_x_result = (polynomial + V(1.4142135f)) * root;
  return select(is_large, large_x_result, small_x_result);
}

template <class V> inline V atanh(V x) {
  V abs_x = abs(x);
  abs_x = abs_x | ((abs_x > V(1.0f)) & V(quiet_nan));
  const V abs_x_or_zero = and_not(abs_x < V(0x1p-12f), abs_x);
  const V abs_x_squared = abs_x_or_zero * abs_x_or_zero;
  const V small_x_result =
      horner(abs_x_squared, 0.18174008f, 0.08243703f, 0.14669143f, 0.19978216f, 0.3333373f, 1.0f) * abs_x;
  const V ratio = (V(1.0f) + abs_x) / (V(1.0f) - abs_x);
  const V large_x_result = select(ratio == V(infinity), ratio, log_of_normal(ratio) * V(0.5f));
  return select(abs_x >= V(0.5f), large_x_result, small_x_result) | sign_bit(x);
}

// --- Error function -------------------------------------------------------------------------------------------------

// Returns 1 - erf(a) for a >= 0. Callers pass e^(-a * a) as `gaussian`.
template <class V> inline V erfc_positive(V a, V gaussian) {
  const V t = V(1.0f) / (V(0.3275911f) * a + V(1.0f));
  return horner(t, 1.0614054f, -1.4531521f, 1.4214138f, -0.28449672f, 0.2548296f) * t * gaussian;
}

template <class V> inline V erfc(V x) {
  const V erfc_abs_x = erfc_positive(abs(x), exp_nonpositive(-(x * x)));
  // erfc(-|x|) is 2 - erfc(|x|).
  return abs(((x < V(0.0f)) & V(2.0f)) - erfc_abs_x);
}

// Returns the error function of x. erf(-0) is +0.
template <class V> inline V erf(V x) { return V(1.0f) - erfc(x); }

// Returns the error function of x. In contrast to `erf`, erf_odd(-x) always has the same bits as -erf_odd(x).
template <class V> inline V erf_odd(V x) {
  const V gaussian = exp_floor_clamped(max(-(x * x), V(exp_floor_underflow)));
  return (V(1.0f) - erfc_positive(abs(x), gaussian)) | sign_bit(x);
}

// --- Powers ---------------------------------------------------------------------------------------------------------

// Conversions of longer vectors to and from double precision.
template <class V> inline auto to_double(twice<V> x) { return twice(to_double(x.lower()), to_double(x.upper())); }
template <class D> inline auto to_lanes(twice<D> x) { return twice(to_lanes(x.lower()), to_lanes(x.upper())); }

// Returns 2^n, where n is the integer in the lowest 32 bits of x.
inline double_lanes power_of_lower_bits(double_lanes x) {
  return from_upper_bits((lower_bits(x) + int_lanes(1023)) << 20);
}
template <class D> inline twice<D> power_of_lower_bits(twice<D> x) {
  return {power_of_lower_bits(x.lower()), power_of_lower_bits(x.upper())};
}

// Whether a mask is set in all lanes.
inline bool is_set_in_all_lanes(lanes mask) { return mask_bits(mask) == 0xff; }
template <class V> inline bool is_set_in_all_lanes(twice<V> mask) {
  return is_set_in_all_lanes(mask.lower() & mask.upper());
}

// Polynomials that `pow` uses to compute log2(1 + r) / r and (2^f - 1) / f. Coefficients begin with the highest power.
struct fp32_pow_polynomials {  // results are correctly rounded, except in rare cases near a tie
  template <class D> static D log2(D r) {
    return horner(r, 0.16902872259348353, -0.18586749337981706, 0.20592782976314505, -0.24037938876678633,
                  0.28854026973875874, -0.36067408570022913, 0.48089834390300185, -0.72134752003462,
                  1.4426950408900858);
  }
  template <class D> static D exp2(D f) {
    return horner(f, 1.5297323760701075e-05, 0.0001546144469856913, 0.001333350238616277, 0.009618056678524637,
                  0.055504108839096185, 0.24022650922288757, 0.6931471805599453);
  }
};
struct sixteen_bit_pow_polynomials {  // the relative error of 2.5e-7 suffices for fp16 and bf16
  template <class D> static D log2(D r) {
    return horner(r, 0.21191904440830683, -0.2454648686118047, 0.2884723038724994, -0.36063433136807815,
                  0.4808985997370833, -0.7213475977253401, 1.4426950407303731);
  }
  template <class D> static D exp2(D f) {
    return horner(f, 0.0013400399192048209, 0.009666373910736444, 0.055503332504521816, 0.24022348942860475,
                  0.693147195491389);
  }
};

// Returns log2(|x|) for finite x except 0, in double precision.
template <class Polynomials, class V> inline auto log2_double(V x) {
  using D = decltype(to_double(x));
  // |x| is significand * 2^binary_exponent, where the significand is from 0.875 to 1.75.
  const V abs_x = abs(x);
  const V is_subnormal = abs_x < V(std::numeric_limits<float>::min());
  const V normal = select(is_subnormal, abs_x * V(0x1p126f), abs_x);
  V significand = and_not(V(-infinity), normal) | V(1.0f);
  const V is_upper = significand >= V(1.75f);
  significand = significand - (is_upper & (significand * V(0.5f)));
  // `exponent` assumes a significand from 0.5 to 1, so 1 is subtracted for a significand from 1 to 2.
  const V binary_exponent = exponent(normal) - V(1.0f) - (is_subnormal & V(126.0f)) + (is_upper & V(1.0f));
  // Multiplies the significand by up to two constants, so that the result is close to 1 (from 0.868 to 1.127). The
  // logarithms of the constants are subtracted at the end.
  constexpr double first_factor = 0.744186045601964, minus_log2_of_first_factor = 0.4262647564655919;
  constexpr double second_factor = 0.8648648653179407, minus_log2_of_second_factor = 0.20945336487316665;
  const D one(1.0);
  D reduced = to_double(significand);
  const D uses_first_factor = reduced >= D(1.1666666666666667);
  reduced = reduced * select(uses_first_factor, D(first_factor), one);
  const D uses_second_factor = reduced >= D(1.125);
  reduced = reduced * select(uses_second_factor, D(second_factor), one);
  const D minus_log_of_factors =
      (uses_second_factor & D(minus_log2_of_second_factor)) + (uses_first_factor & D(minus_log2_of_first_factor));
  const D r = reduced - one;
  return to_double(binary_exponent) + (Polynomials::log2(r) * r + minus_log_of_factors);
}

// Returns |x|^y for finite y and finite x except 0.
template <class Polynomials, class V> inline V pow_of_magnitude(V x, V y) {
  using D = decltype(to_double(x));
  const D log2_result = to_double(y) * log2_double<Polynomials>(x);
  const D clamped = min(max(log2_result, D(-150.0)), D(128.0));
  const D rounding_constant(integer_rounding_constant);
  const D rounded = clamped + rounding_constant;
  const D fraction = clamped - (rounded - rounding_constant);
  const D exp2_fraction = Polynomials::exp2(fraction) * fraction + D(1.0);
  return to_lanes(exp2_fraction * power_of_lower_bits(rounded));
}

// Returns x^y for any x and y. `magnitude` is the result of `pow_of_magnitude`. Adds the sign, and handles special
// values, such as 0, infinity and NaN. If several cases apply, the last one determines the result.
template <class V> [[gnu::noinline]] V handle_special_powers(V magnitude, V x, V y) {
  const V zero(0.0f), one(1.0f), inf(infinity);
  const V is_zero = x == zero, is_infinite = abs(x) == inf;
  const V has_integer_power = floor(y) == y, has_positive_power = y > zero, has_negative_power = y < zero;
  V result = and_not(is_zero & has_positive_power, magnitude);
  result = select(x == V(-1.0f), one, result);
  result = select(and_not(has_integer_power, x < zero), V(quiet_nan), result);
  result = select((is_zero & has_negative_power) | (is_infinite & has_positive_power), inf, result);
  result = and_not(is_infinite & has_negative_power, result);
  // Odd powers have the sign of x.
  const V half_y = y * V(0.5f);
  result = result | (has_integer_power & (floor(half_y) != half_y) & sign_bit(x));
  result = select(is_nan(x), x, result);
  result = select(is_nan(y), y, result);
  return select((y == zero) | (x == one), one, result);
}

// Returns x^y. `Polynomials` determines the precision.
template <class Polynomials, class V> inline V pow(V x, V y) {
  const V magnitude = pow_of_magnitude<Polynomials>(x, y);
  const V is_ordinary = (x > V(0.0f)) & (x < V(infinity)) & (abs(y) < V(infinity));
  return is_set_in_all_lanes(is_ordinary) ? magnitude : handle_special_powers(magnitude, x, y);
}

// Returns ln(x) with the special values of the C library. In contrast to `log`, subnormals aren't treated as 0, and
// results are correctly rounded, except in rare cases near a tie.
inline lanes log_ieee(lanes x) {
  lanes result = to_lanes(log2_double<fp32_pow_polynomials>(x) * double_lanes(0.6931471805599453));
  result = select(x == lanes(infinity), x, result);
  result = select(x >= lanes(0.0f), result, lanes(quiet_nan));
  return select(x == lanes(0.0f), lanes(-infinity), result);
}

}  // namespace velt::VELT_ISA
