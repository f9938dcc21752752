// Mathematical functions of vectors. Each function is defined by the order of its steps in single precision, and all
// builds give the same bits. Comments state the results for special values; all other results follow from the steps.
//
// Some functions exist twice, because two callers have always rounded differently: `exp` and `exp_floor`, `tanh` and
// `tanh_nearest`, `erf` and `erf_odd`. Don't merge them: results depend on their last bits.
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

// --- Parts -----------------------------------------------------------------------------------------

inline lanes pattern(uint32_t bits) { return lanes(std::bit_cast<float>(bits)); }
template <class V> inline V abs(V x) { return and_not(V(-0.0f), x); }
template <class V> inline V sign_of(V x) { return x & V(-0.0f); }
template <class V> inline V has_sign(V x) { return (sign_of(x) | V(1.0f)) < V(0.0f); }   // true for -0 and -NaN too

// ((first * x + second) * x + ...), every product and every sum rounded.
template <class V, class First, class... Rest> inline V horner(V x, First first, Rest... rest) {
  V p(first);
  ((p = value_barrier(p * x + V(rest))), ...);
  return p;
}

// 1 / sqrt(x); -0 and +infinity give NaN.
template <class V> inline V inverse_root(V x) {
  const V r = V(1.0f) / sqrt(x);
  return r | ((r <= V(0.0f)) & V(quiet_nan));
}

// Returns 2^(n + plus) for an integer n, whose exponent bits are computed as a float.
template <class V> inline V power_of_two(V n, float plus = 0) {
  return bits_of_value(n * V(0x1p23f) + V((127 + plus) * 0x1p23f));
}

// The exponent n of a positive normal x = m * 2^n with m from 0.5 to 1.
template <class V> inline V exponent(V x) { return value_of_bits(x & V(infinity)) * V(0x1p-23f) - V(126.0f); }

// ln 2 in two parts. The first one has few bits, so that its products with small integers are exact.
inline constexpr float ln2_high = 0.693359375f, ln2_low = -0.00021219444f;
inline constexpr float log2_e = 1.442695f;

template <class V> inline V without_ln2(V x, V n) { return (x - n * V(ln2_high)) - n * V(ln2_low); }

// e^r - 1 for |r| up to ln 2.
template <class V> inline V expm1_polynomial(V r) {
  return r * r * horner(r, 0.00019875691f, 0.0013981999f, 0.008333452f, 0.041665796f, 0.16666666f, 0.5f) + r;
}

// --- Exponentials ----------------------------------------------------------------------------------
// They compute 2^n before the polynomial, so that n doesn't occupy a register meanwhile. This saves up to a tenth of
// the time.

// Results may be subnormal; -infinity and NaN give the smallest subnormal.
template <class V> inline V exp(V x) {
  x = min(max(x, V(-103.27893f)), V(88.72284f));
  const V n = nearest(x * V(log2_e)), r = without_ln2(x, n);
  // 2^n in two factors. Only the second can reach subnormals or infinity, so the result is rounded once.
  const V up = x > V(0.0f);
  const V first = bits_of_value(n * V(0x1p23f) + (V(160 * 0x1p23f) - (up & V(34 * 0x1p23f))));
  return (expm1_polynomial(r) + V(1.0f)) * first * select(up, V(2.0f), V(0x1p-33f));
}

// e^x for x <= 0, with fewer steps. Here -infinity gives 0, and a NaN stays a NaN. The result is 0 from -104 down, but
// x is only limited to -110.9, where 2^(n + 33) is 0, too: otherwise the last product underflows, which is slow.
template <class V> inline V exp_below(V x) {
  x = max(V(-110.9f), x);
  const V n = nearest(x * V(log2_e)), r = without_ln2(x, n), power = power_of_two(n, 33);
  return (expm1_polynomial(r) + V(1.0f)) * power * V(0x1p-33f);
}

// The steps of `exp_floor` between its bounds.
template <class V> inline V exp_floor_core(V x) {
  // The addend lifts the negative subnormals, and only them, to 0: they would round down to -1.
  const V n = floor(x * V(log2_e) + V(0x1.715474p-126f));
  const V p = horner(without_ln2(x, n), 0.0017884895f, 0.0080785705f, 0.041731454f, 0.16666095f, 0.50000006f, 1.0f,
                     1.0f);
  return p * power_of_two(n);
}

// e^x, but 0 instead of subnormal results, and for NaN.
template <class V> inline V exp_floor(V x) { return exp_floor_core(min(max(x, V(-87.336555f)), V(88.72284f))); }

// e^x - 1 for x <= 0; also for x up to 65. NaN gives -1.
template <class V> inline V expm1(V x) {
  x = max(x, V(-103.27893f));
  const V n = nearest(x * V(log2_e)), less = (n != V(0.0f)) & V(-1.0f);
  const V q = expm1_polynomial(without_ln2(x, n));
  return (q - less) * power_of_two(n, 33) * V(0x1p-33f) + less;
}

// e^x - 1 for x >= 0, infinity included. NaN gives -1.
template <class V> inline V expm1_positive(V x) {
  x = min(max(x, V(-80.0f)), V(88.72284f));
  const V n = nearest(x * V(log2_e)), less = (n != V(0.0f)) & V(-1.0f);
  const V q = expm1_polynomial(without_ln2(x, n));
  return (q - less) * power_of_two(n, -1) * V(2.0f) + less;
}

// NaN gives 0.
template <class V> inline V exp2(V x) {
  x = min(max(x, V(-150.0f)), V(128.0f));
  const V n = nearest(x), half = floor(n * V(0.5f));
  const V p = horner(x - n, 0.00015469737f, 0.001339087f, 0.009618031f, 0.05550357f, 0.2402265f, 0.6931472f, 1.0f);
  return p * power_of_two(half) * power_of_two(n - half);
}

// 1 / (1 + e^-x). NaN gives 0.
template <class V> inline V sigmoid(V x) {
  x = min(max(x, V(-104.0f)), V(18.0f));
  // The steps of `exp` for -x, with every sign turned: e^-x = 2^n * (1 + q).
  const V n = nearest(x * V(-log2_e)), r = (n * V(ln2_high) + x) + n * V(ln2_low);
  // Both sides of the fraction times 2^(25 - n): neither overflows, and small results are rounded once.
  const V one = bits_of_value(V(152 * 0x1p23f) - n * V(0x1p23f)), whole(0x1p25f);
  V p = V(0.0013981999f) - r * V(0.00019875691f);
  for (const float c : {0.008333452f, 0.041665796f, 0.16666666f, 0.5f}) p = value_barrier(V(c) - p * r);
  const V q = r * r * p - r;
  return one / ((q * whole + whole) + one);
}

// --- Logarithms ------------------------------------------------------------------------------------

// For positive normal x. Callers have to handle all others: 0 gives -88.03, and infinity 88.72.
template <class V> inline V log_core(V x) {
  const V m = and_not(V(-infinity), x) | V(0.5f), small = m < V(0.70710677f);
  const V e = exponent(x) - (small & V(1.0f));
  const V f = m + (small & m) - V(1.0f), f2 = f * f;
  const V p = horner(f, 0.070376836f, -0.1151461f, 0.116769984f, -0.12420141f, 0.14249323f, -0.16668057f, 0.20000714f,
                     -0.24999994f, 0.3333333f);
  const V low = e * V(-0.00021219443f) + f * f2 * p;
  return (f2 * V(-0.5f) + low + f) + e * V(ln2_high);
}

// Subnormals count as zeros and give -infinity. Negative values and NaN give a NaN of the function's own.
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

// Exact for powers of two, subnormals included.
template <class V> inline V log2(V x) {
  // The significand lies near one of nine centres 1, 1.12, ... 2; the last one is the first, an octave higher.
  static constexpr float centres[8] = {1,          1.1218983f, 1.2475212f, 1.3722541f,
                                       1.4986429f, 1.6259121f, 1.7441536f, 1.8801976f};
  static constexpr float inverses[8] = {1,           0.8913464f, 0.8015896f, 0.728728f,
                                        0.66727036f, 0.6150394f, 0.573344f,  0.531859f};
  static constexpr float logarithms[8] = {0,            0.1659419f,   0.3190643f,   0.45654768f,
                                          -0.41634333f, -0.29875076f, -0.19747289f, -0.08911568f};  // less 1 from here
  const V tiny = x < V(std::numeric_limits<float>::min());
  const V normal = select(tiny, x * V(0x1p24f), x);
  V m = and_not(V(-infinity), normal) | V(1.0f);
  const V centre = floor((m - V(1.0f)) * V(8.0f) + V(0.5f)), last = centre == V(8.0f);
  const V e = exponent(normal) - V(1.0f) + ((centre >= V(4.0f)) & V(1.0f)) - (tiny & V(24.0f));
  m = m - (last & (m * V(0.5f)));
  const V z = (m - lookup(centres, centre)) * lookup(inverses, centre), z2 = z * z;
  const V a = z * V(-0.7213467f) + V(1.442695f), b = z * V(-0.36167994f) + V(0.480908f);
  V r = z * V(0.28523746f) * (z2 * z2) + (lookup(logarithms, centre) + e) + (b * z2 + a) * z;
  r = select(x == V(infinity), x, r);
  r = select(x == V(0.0f), V(-infinity), r);
  return select(x >= V(0.0f), r, V(quiet_nan));
}

// --- Trigonometric functions -----------------------------------------------------------------------

// Returns x / pi + shift, minus the nearest integer, and negated if that integer is odd: the argument for `sin_pi`.
inline lanes half_period(lanes x, double shift) {
  double_lanes hi(inverse_pi_table[0].hi), lo(inverse_pi_table[0].lo);
  if (mask_bits(abs(x) >= lanes(0x1p25f))) {
    int32_t bits[8];
    double high[8], low[8];
    bits_of(x).store(bits);
    for (int i = 0; i < 8; ++i) {
      const int row = ((bits[i] >> 24) & 0x7f) - 75;
      high[i] = inverse_pi_table[row < 0 ? 0 : row].hi;
      low[i] = inverse_pi_table[row < 0 ? 0 : row].lo;
    }
    hi = double_lanes::load(high);
    lo = double_lanes::load(low);
  }
  const double_lanes wide = to_double(x), periods = hi * wide + double_lanes(shift);
  const double_lanes rounder(0x1.8p52), rounded = periods + rounder;   // its lowest bit tells odd from even
  const lanes rest = to_lanes((periods - (rounded - rounder)) + lo * wide);
  return rest ^ from_bits(lower_bits(rounded) << 31);
}

// sin(pi * w) for |w| up to 0.5.
inline lanes sin_pi(lanes w) {
  return horner(w * w, 0.077659406f, -0.5982922f, 2.5500777f, -5.1677103f, 3.1415927f) * w;
}

// Every finite argument is reduced accurately. -0 gives +0.
inline lanes sin(lanes x) { return sin_pi(half_period(x, 0)); }
inline lanes cos(lanes x) { return sin_pi(half_period(x, 0.5)); }
inline lanes tan(lanes x) { return sin(x) / cos(x); }

// u + u^3 ... for |u| up to 0.5, the common part of asin and acos. `z` is u * u, or 0 for tiny u.
inline lanes asin_polynomial(lanes z, lanes u) {
  return horner(z, 0.0421632f, 0.024181312f, 0.045470025f, 0.074953005f, 0.16666752f) * z * u + u;
}

inline constexpr float pi = 3.1415927f, half_pi = 1.5707964f, quarter_pi = 0.7853982f;

inline lanes asin(lanes x) {
  const lanes a = abs(x), folded = a * lanes(-0.5f) + lanes(0.5f), large = a > lanes(0.5f);
  const lanes c = (a >= lanes(0.0001f)) & a;
  const lanes r = asin_polynomial(select(large, folded, c * c), select(large, sqrt(folded), a));
  const lanes inside = select(large, lanes(half_pi) - (r + r), r) | sign_of(x);
  const lanes edge = select(a == lanes(1.0f), lanes(half_pi) | sign_of(x), lanes(quiet_nan));
  return select(a < lanes(1.0f), inside, edge);
}

inline lanes acos(lanes x) {
  const lanes below = x < lanes(-0.5f), above = x > lanes(0.5f), outer = below | above;
  const lanes t = select(outer, sqrt(select(below, x, -x) * lanes(0.5f) + lanes(0.5f)), x);
  const lanes factor = select(outer, lanes(2.0f) | (below & lanes(-0.0f)), lanes(-1.0f));
  const lanes offset = select(outer, below & lanes(pi), lanes(half_pi));
  const lanes u = abs(t), v = (u >= lanes(0.0001f)) & u;
  const lanes core = asin_polynomial(v * v, u) | sign_of(t);
  return select(u <= lanes(0.5f), core, lanes(quiet_nan)) * factor + offset;
}

inline lanes atan(lanes x) {
  const lanes t = abs(x), far = t > lanes(2.4142137f), middle = and_not(far, t > lanes(0.41421357f));
  const lanes above = select(far, lanes(-1.0f), t + (middle & lanes(-1.0f)));
  const lanes w = above / select(far, t, (middle & t) + lanes(1.0f));
  const lanes base = (far & lanes(half_pi)) | (middle & lanes(quarter_pi));
  const lanes z = (t >= lanes(0x1p-63f)) & (t <= lanes(0x1p63f)) & (w * w);
  const lanes p = horner(z, 0.080537446f, -0.13877685f, 0.19977711f, -0.3333295f);
  return (base + (p * (w * z) + w)) | sign_of(x);
}

// --- Hyperbolic functions --------------------------------------------------------------------------

// e^|x| of large x would overflow before its half does: there the argument is halved, and the result multiplied
// by the exponential once more.
inline constexpr float largest_exponent = 88.72283f;

// NaN gives -infinity.
template <class V> inline V sinh(V x) {
  const V a = abs(x), big = a > V(largest_exponent);
  const V t = expm1_positive(a * select(big, V(0.5f), V(1.0f)));
  V u = t / (t + V(1.0f));
  u = and_not(is_nan(u), u);
  return (select(big, t, V(1.0f)) * ((u + t) * V(0.5f))) | sign_of(x);
}

// NaN gives +infinity.
template <class V> inline V cosh(V x) {
  const V a = abs(x), big = a > V(largest_exponent);
  const V e = exp_floor(a * select(big, V(0.5f), V(1.0f)));
  const V h = e * V(0.5f) + V(0.5f) / min(e, V(0x1p124f));
  return select(big, e, V(1.0f)) * h;
}

// (e^2|x| - 1) / (e^2|x| + 1). NaN gives 1, all results have the sign of x.
template <bool to_nearest, class V> inline V tanh_by(V x) {
  const V a = abs(x), t = min(a + a, V(largest_exponent)), octaves = t * V(log2_e);
  const V n = to_nearest ? nearest(octaves) : truncate(octaves), r = without_ln2(t, n);
  const V less = (n != V(0.0f)) & V(-1.0f), power = power_of_two(n, -1);
  const V h = (expm1_polynomial(r) - less) * power;
  const V e = (h + h) + less;
  return (e / (e + V(2.0f))) | sign_of(x);
}
template <class V> inline V tanh(V x) { return tanh_by<false>(x); }         // activations, and forward arithmetic
template <class V> inline V tanh_nearest(V x) { return tanh_by<true>(x); }  // arithmetic gradients

// ln(u) of positive u up to infinity, from 1500 on plus ln 2: where the root of u * u + 1 is u itself.
template <class V> inline V log_of_sum(V u, V doubled) {
  const V r = select(u == V(infinity), u, log_core(u));
  return select(doubled, r + V(0.6931472f), r);
}

template <class V> inline V asinh(V x) {
  const V a = abs(x), ordinary = a < V(1500.0f);
  const V z = and_not(a < V(0x1p-12f), a), q = z * z;
  const V s = horner(q, 0.020122003f, -0.04269934f, 0.07484759f, -0.16666289f) * q;
  const V small = (s + V(1.0f)) * a;
  const V large =
      log_of_sum(select(ordinary, sqrt(q + V(1.0f)) + a, a), and_not(ordinary, V(std::bit_cast<float>(~0u))));
  return select(a >= V(0.5f), large, small) | sign_of(x);
}

template <class V> inline V acosh(V x) {
  V z = x - V(1.0f);
  z = select(z < V(0.0f), V(quiet_nan), z);
  const V far = z >= V(0.5f), huge = x >= V(1500.0f);
  const V p = horner(z, 0.0017596881f, -0.0075272885f, 0.026454905f, -0.11784742f) * z;
  const V s = sqrt(select(far, x * x - V(1.0f), z));
  return select(far, log_of_sum(select(huge, x, s + x), huge), (p + V(1.4142135f)) * s);
}

template <class V> inline V atanh(V x) {
  V a = abs(x);
  a = a | ((a > V(1.0f)) & V(quiet_nan));
  const V z = and_not(a < V(0x1p-12f), a), q = z * z;
  const V small = horner(q, 0.18174008f, 0.08243703f, 0.14669143f, 0.19978216f, 0.3333373f, 1.0f) * a;
  const V g = (V(1.0f) + a) / (V(1.0f) - a);
  const V large = select(g == V(infinity), g, log_core(g) * V(0.5f));
  return select(a >= V(0.5f), large, small) | sign_of(x);
}

// --- Error function --------------------------------------------------------------------------------

// 1 - erf(a) for a >= 0, given e^(-a * a).
template <class V> inline V erfc_positive(V a, V e) {
  const V t = V(1.0f) / (V(0.3275911f) * a + V(1.0f));
  return horner(t, 1.0614054f, -1.4531521f, 1.4214138f, -0.28449672f, 0.2548296f) * t * e;
}

template <class V> inline V erfc(V x) {
  const V q = erfc_positive(abs(x), exp_below(-(x * x)));
  return abs(((x < V(0.0f)) & V(2.0f)) - q);            // 2 - q, or q
}

// -0 gives +0.
template <class V> inline V erf(V x) { return V(1.0f) - erfc(x); }

// erf_odd(-x) is -erf_odd(x) in every bit.
template <class V> inline V erf_odd(V x) {
  return (V(1.0f) - erfc_positive(abs(x), exp_floor_core(max(-(x * x), V(-87.336555f))))) | sign_of(x);
}

// --- Powers ----------------------------------------------------------------------------------------

// The polynomials of `pow`: log2(1 + r) / r and (2^f - 1) / f, highest power first.
struct fp32_power {            // correctly rounded except for rare ties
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
struct sixteen_bit_power {     // relative error 2.5e-7, ample for fp16 and bf16
  static double_lanes log2(double_lanes r) {
    return horner(r, 0.21191904440830683, -0.2454648686118047, 0.2884723038724994, -0.36063433136807815,
                  0.4808985997370833, -0.7213475977253401, 1.4426950407303731);
  }
  static double_lanes exp2(double_lanes f) {
    return horner(f, 0.0013400399192048209, 0.009666373910736444, 0.055503332504521816, 0.24022348942860475,
                  0.693147195491389);
  }
};

// log2 |x| for finite x but 0.
template <class Polynomials> inline double_lanes log2_wide(lanes x) {
  const lanes a = abs(x), tiny = a < lanes(std::numeric_limits<float>::min());
  const lanes normal = select(tiny, a * lanes(0x1p126f), a);
  lanes m = and_not(lanes(-infinity), normal) | lanes(1.0f);
  const lanes upper = m >= lanes(1.75f);
  m = m - (upper & (m * lanes(0.5f)));
  const lanes k = exponent(normal) - lanes(1.0f) - (tiny & lanes(126.0f)) + (upper & lanes(1.0f));
  // Two factors, each taken or not, bring the significand close to 1.
  double_lanes r = to_double(m);
  const double_lanes first = r >= double_lanes(1.1666666666666667);
  r = r * select(first, double_lanes(0.744186045601964), double_lanes(1.0));
  const double_lanes second = r >= double_lanes(1.125);
  r = r * select(second, double_lanes(0.8648648653179407), double_lanes(1.0)) - double_lanes(1.0);
  const double_lanes taken = (second & double_lanes(0.20945336487316665)) + (first & double_lanes(0.4262647564655919));
  return to_double(k) + (Polynomials::log2(r) * r + taken);
}

// |x|^y for finite y and finite x but 0.
template <class Polynomials> inline lanes pow_core(lanes x, lanes y) {
  const double_lanes power = to_double(y) * log2_wide<Polynomials>(x);
  const double_lanes t = min(max(power, double_lanes(-150.0)), double_lanes(128.0));
  const double_lanes rounder(0x1.8p52), rounded = t + rounder, f = t - (rounded - rounder);
  const double_lanes p = Polynomials::exp2(f) * f + double_lanes(1.0);
  return to_lanes(p * from_upper_bits((lower_bits(rounded) + int_lanes(1023)) << 20));
}

template <class Polynomials> inline lanes pow(lanes x, lanes y) {
  lanes r = pow_core<Polynomials>(x, y);
  const lanes zero(0.0f), one(1.0f), infinite(infinity), size = abs(x);
  const lanes ordinary = (x > zero) & (x < infinite) & (abs(y) < infinite);
  if (mask_bits(ordinary) == 0xff) return r;

  // Later rows win.
  const lanes whole = floor(y) == y, positive = y > zero, negative = y < zero;
  const int_lanes odd = truncate_to_int(min(abs(y), lanes(0x1p24f))) << 31;
  r = and_not((x == zero) & positive, r);
  r = select(x == lanes(-1.0f), one, r);
  r = select(and_not(whole, x < zero), lanes(quiet_nan), r);
  r = select(((x == zero) & negative) | ((size == infinite) & positive), infinite, r);
  r = and_not((size == infinite) & negative, r);
  r = r | (whole & from_bits(odd) & x);
  r = select(is_nan(x), x, r);
  r = select(is_nan(y), y, r);
  return select((y == zero) | (x == one), one, r);
}

// Like the logarithm of the C library: subnormals aren't treated as zeros, and all results but rare ties are correctly
// rounded.
inline lanes log_ieee(lanes x) {
  lanes r = to_lanes(log2_wide<fp32_power>(x) * double_lanes(0.6931471805599453));
  r = select(x == lanes(infinity), x, r);
  r = select(x >= lanes(0.0f), r, lanes(quiet_nan));
  return select(x == lanes(0.0f), lanes(-infinity), r);
}

}  // namespace velt::VELT_ISA
