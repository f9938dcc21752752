// `twice<V>` combines two vectors of type V that are processed together. Mathematical functions are long chains of
// dependent instructions, in which the processor waits for each result. Several independent chains hide this latency:
// most functions take a third less time. Functions that are written for any type V, with constants like V(0.5f), accept
// `lanes`, `twice<lanes>`, `twice<twice<lanes>>` and so on.
//
// With AVX-512, `twice<lanes>` is a single register of 16 floats, so each operation takes one instruction instead of
// two. Use lower() and upper() to get the two halves, because this type has other members.
#pragma once

#include "kernels/simd/lanes.h"

#include <concepts>

namespace velt::VELT_ISA {

template <class V> struct twice {
  using part = V;
  V a, b;
  twice() = default;
  twice(V x, V y) : a(x), b(y) {}
  explicit twice(std::floating_point auto x) : a(x), b(x) {}
  static twice load(const float* p) { return {V::load(p), V::load(p + sizeof(V) / sizeof(float))}; }
  void store(float* p) const { a.store(p); b.store(p + sizeof(V) / sizeof(float)); }
  V lower() const { return a; }
  V upper() const { return b; }
};

template <class V> inline twice<V> operator+(twice<V> x, twice<V> y) { return {x.a + y.a, x.b + y.b}; }
template <class V> inline twice<V> operator-(twice<V> x, twice<V> y) { return {x.a - y.a, x.b - y.b}; }
template <class V> inline twice<V> operator*(twice<V> x, twice<V> y) { return {x.a * y.a, x.b * y.b}; }
template <class V> inline twice<V> operator/(twice<V> x, twice<V> y) { return {x.a / y.a, x.b / y.b}; }
template <class V> inline twice<V> operator&(twice<V> x, twice<V> y) { return {x.a & y.a, x.b & y.b}; }
template <class V> inline twice<V> operator|(twice<V> x, twice<V> y) { return {x.a | y.a, x.b | y.b}; }
template <class V> inline twice<V> operator^(twice<V> x, twice<V> y) { return {x.a ^ y.a, x.b ^ y.b}; }
template <class V> inline twice<V> operator<(twice<V> x, twice<V> y) { return {x.a < y.a, x.b < y.b}; }
template <class V> inline twice<V> operator<=(twice<V> x, twice<V> y) { return {x.a <= y.a, x.b <= y.b}; }
template <class V> inline twice<V> operator>(twice<V> x, twice<V> y) { return {x.a > y.a, x.b > y.b}; }
template <class V> inline twice<V> operator>=(twice<V> x, twice<V> y) { return {x.a >= y.a, x.b >= y.b}; }
template <class V> inline twice<V> operator==(twice<V> x, twice<V> y) { return {x.a == y.a, x.b == y.b}; }
template <class V> inline twice<V> operator!=(twice<V> x, twice<V> y) { return {x.a != y.a, x.b != y.b}; }
template <class V> inline twice<V> operator-(twice<V> x) { return {-x.a, -x.b}; }
template <class V> inline twice<V> and_not(twice<V> x, twice<V> y) { return {and_not(x.a, y.a), and_not(x.b, y.b)}; }
template <class V> inline twice<V> min(twice<V> x, twice<V> y) { return {min(x.a, y.a), min(x.b, y.b)}; }
template <class V> inline twice<V> max(twice<V> x, twice<V> y) { return {max(x.a, y.a), max(x.b, y.b)}; }
template <class V> inline twice<V> sqrt(twice<V> x) { return {sqrt(x.a), sqrt(x.b)}; }
template <class V> inline twice<V> floor(twice<V> x) { return {floor(x.a), floor(x.b)}; }
template <class V> inline twice<V> round_to_nearest(twice<V> x) {
  return {round_to_nearest(x.a), round_to_nearest(x.b)};
}
template <class V> inline twice<V> truncate(twice<V> x) { return {truncate(x.a), truncate(x.b)}; }
template <class V> inline twice<V> is_nan(twice<V> x) { return {is_nan(x.a), is_nan(x.b)}; }
template <class V> inline twice<V> float_with_bits(twice<V> x) { return {float_with_bits(x.a), float_with_bits(x.b)}; }
template <class V> inline twice<V> bits_as_integer_value(twice<V> x) {
  return {bits_as_integer_value(x.a), bits_as_integer_value(x.b)};
}
template <class V> inline twice<V> select(twice<V> mask, twice<V> x, twice<V> y) {
  return {select(mask.a, x.a, y.a), select(mask.b, x.b, y.b)};
}

#ifdef __AVX512F__

template <> struct twice<lanes> {
  using part = lanes;
  __m512 v;
  twice() = default;
  twice(__m512 x) : v(x) {}
  twice(lanes x, lanes y) : v(_mm512_insertf32x8(_mm512_castps256_ps512(x.v), y.v, 1)) {}
  explicit twice(float x) : v(_mm512_set1_ps(x)) {}
  static twice load(const float* p) { return _mm512_loadu_ps(p); }
  void store(float* p) const { _mm512_storeu_ps(p, v); }
  lanes lower() const { return _mm512_castps512_ps256(v); }
  lanes upper() const { return _mm512_extractf32x8_ps(v, 1); }
};
using lane_pair = twice<lanes>;

// Returns the mask that comparisons return: the bits of each lane are all 1 or all 0.
inline lane_pair expand_mask(__mmask16 m) { return _mm512_castsi512_ps(_mm512_movm_epi32(m)); }

inline lane_pair operator+(lane_pair x, lane_pair y) { return _mm512_add_ps(x.v, y.v); }
inline lane_pair operator-(lane_pair x, lane_pair y) { return _mm512_sub_ps(x.v, y.v); }
inline lane_pair operator*(lane_pair x, lane_pair y) { return _mm512_mul_ps(x.v, y.v); }
inline lane_pair operator/(lane_pair x, lane_pair y) { return _mm512_div_ps(x.v, y.v); }
inline lane_pair operator&(lane_pair x, lane_pair y) { return _mm512_and_ps(x.v, y.v); }
inline lane_pair operator|(lane_pair x, lane_pair y) { return _mm512_or_ps(x.v, y.v); }
inline lane_pair operator^(lane_pair x, lane_pair y) { return _mm512_xor_ps(x.v, y.v); }
inline lane_pair operator<(lane_pair x, lane_pair y) {
  return expand_mask(_mm512_cmp_ps_mask(x.v, y.v, _CMP_LT_OS));
}
inline lane_pair operator<=(lane_pair x, lane_pair y) {
  return expand_mask(_mm512_cmp_ps_mask(x.v, y.v, _CMP_LE_OS));
}
inline lane_pair operator>(lane_pair x, lane_pair y) { return y < x; }
inline lane_pair operator>=(lane_pair x, lane_pair y) { return y <= x; }
inline lane_pair operator==(lane_pair x, lane_pair y) {
  return expand_mask(_mm512_cmp_ps_mask(x.v, y.v, _CMP_EQ_OQ));
}
inline lane_pair operator!=(lane_pair x, lane_pair y) {
  return expand_mask(_mm512_cmp_ps_mask(x.v, y.v, _CMP_NEQ_UQ));
}
inline lane_pair operator-(lane_pair x) { return x ^ lane_pair(-0.0f); }
inline lane_pair and_not(lane_pair x, lane_pair y) { return _mm512_andnot_ps(x.v, y.v); }
inline lane_pair min(lane_pair x, lane_pair y) { return _mm512_min_ps(x.v, y.v); }
inline lane_pair max(lane_pair x, lane_pair y) { return _mm512_max_ps(x.v, y.v); }
inline lane_pair sqrt(lane_pair x) { return _mm512_sqrt_ps(x.v); }
inline lane_pair floor(lane_pair x) { return _mm512_roundscale_ps(x.v, _MM_FROUND_TO_NEG_INF | _MM_FROUND_NO_EXC); }
inline lane_pair round_to_nearest(lane_pair x) {
  return _mm512_roundscale_ps(x.v, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC);
}
inline lane_pair truncate(lane_pair x) { return _mm512_roundscale_ps(x.v, _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC); }
inline lane_pair is_nan(lane_pair x) { return expand_mask(_mm512_cmp_ps_mask(x.v, x.v, _CMP_UNORD_Q)); }
inline lane_pair float_with_bits(lane_pair x) { return _mm512_castsi512_ps(_mm512_cvttps_epi32(x.v)); }
inline lane_pair bits_as_integer_value(lane_pair x) { return _mm512_cvtepi32_ps(_mm512_castps_si512(x.v)); }
inline lane_pair select(lane_pair mask, lane_pair x, lane_pair y) { return (mask & x) | and_not(mask, y); }

#endif

// The longest vector for which a mathematical function can be computed without spilling registers.
#ifdef __AVX512F__
using unrolled_lanes = twice<twice<twice<lanes>>>;
#elif defined(__AVX__)
using unrolled_lanes = twice<twice<lanes>>;
#else
using unrolled_lanes = twice<lanes>;
#endif

// Twice as many vectors as `unrolled_lanes`, for functions that need few registers for each vector. The compiler spills
// the vectors that don't fit into the registers.
using twice_unrolled_lanes = twice<unrolled_lanes>;

// Returns x, without any instruction. The compiler can't move the computation of x across this point. So it interleaves
// the instructions of several vectors, instead of finishing one vector before it begins the next.
template <class V> inline V value_barrier(V x) { return x; }
#ifdef __AVX512F__
inline twice<lanes> value_barrier(twice<lanes> x) {
  asm("" : "+v"(x.v));
  return x;
}
inline twice<twice<lanes>> value_barrier(twice<twice<lanes>> x) {
  asm("" : "+v"(x.a.v), "+v"(x.b.v));
  return x;
}
inline unrolled_lanes value_barrier(unrolled_lanes x) {
  asm("" : "+v"(x.a.a.v), "+v"(x.a.b.v), "+v"(x.b.a.v), "+v"(x.b.b.v));
  return x;
}
inline twice_unrolled_lanes value_barrier(twice_unrolled_lanes x) {
  auto& [a, b] = x.a;
  auto& [c, d] = x.b;
  asm("" : "+v"(a.a.v), "+v"(a.b.v), "+v"(b.a.v), "+v"(b.b.v), "+v"(c.a.v), "+v"(c.b.v), "+v"(d.a.v), "+v"(d.b.v));
  return x;
}
#elif defined(__AVX__)
inline twice<lanes> value_barrier(twice<lanes> x) {
  asm("" : "+x"(x.a.v), "+x"(x.b.v));
  return x;
}
inline unrolled_lanes value_barrier(unrolled_lanes x) {
  asm("" : "+x"(x.a.a.v), "+x"(x.a.b.v), "+x"(x.b.a.v), "+x"(x.b.b.v));
  return x;
}
inline twice_unrolled_lanes value_barrier(twice_unrolled_lanes x) {
  auto& [a, b] = x.a;
  auto& [c, d] = x.b;
  asm("" : "+x"(a.a.v), "+x"(a.b.v), "+x"(b.a.v), "+x"(b.b.v), "+x"(c.a.v), "+x"(c.b.v), "+x"(d.a.v), "+x"(d.b.v));
  return x;
}
#else
inline unrolled_lanes value_barrier(unrolled_lanes x) {
  asm("" : "+x"(x.a.lo), "+x"(x.a.hi), "+x"(x.b.lo), "+x"(x.b.hi));
  return x;
}
inline twice_unrolled_lanes value_barrier(twice_unrolled_lanes x) {
  auto& [a, b] = x.a;
  auto& [c, d] = x.b;
  asm("" : "+x"(a.lo), "+x"(a.hi), "+x"(b.lo), "+x"(b.hi), "+x"(c.lo), "+x"(c.hi), "+x"(d.lo), "+x"(d.hi));
  return x;
}
#endif

}  // namespace velt::VELT_ISA
