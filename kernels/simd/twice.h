// Blocks of lanes that go through a function side by side. The long chains of dependent steps in mathematical
// functions leave a processor waiting; with more of them at hand it waits less (a third less time for most).
// Functions written for any V, with constants as V(0.5f), take `lanes`, `twice<lanes>`, `twice<twice<lanes>>`.
#pragma once

#include "kernels/simd/lanes.h"

namespace velt::VELT_ISA {

template <class V> struct twice {
  V a, b;
  twice() = default;
  twice(V x, V y) : a(x), b(y) {}
  explicit twice(float x) : a(x), b(x) {}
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
template <class V> inline twice<V> nearest(twice<V> x) { return {nearest(x.a), nearest(x.b)}; }
template <class V> inline twice<V> truncate(twice<V> x) { return {truncate(x.a), truncate(x.b)}; }
template <class V> inline twice<V> is_nan(twice<V> x) { return {is_nan(x.a), is_nan(x.b)}; }
template <class V> inline twice<V> bits_of_value(twice<V> x) { return {bits_of_value(x.a), bits_of_value(x.b)}; }
template <class V> inline twice<V> value_of_bits(twice<V> x) { return {value_of_bits(x.a), value_of_bits(x.b)}; }
template <class V> inline twice<V> select(twice<V> mask, twice<V> x, twice<V> y) {
  return {select(mask.a, x.a, y.a), select(mask.b, x.b, y.b)};
}

// As many blocks as the registers can carry.
#ifdef __AVX__
using several_lanes = twice<twice<lanes>>;
#else
using several_lanes = twice<lanes>;
#endif

// More than the registers can carry, for functions that keep little of a block at hand: the rest waits in memory.
using many_lanes = twice<several_lanes>;

// Keeps the compiler from finishing one block's chain before it begins the next. Costs no instruction.
template <class V> inline V together(V x) { return x; }
#ifdef __AVX__
inline twice<lanes> together(twice<lanes> x) {
  asm("" : "+x"(x.a.v), "+x"(x.b.v));
  return x;
}
inline several_lanes together(several_lanes x) {
  asm("" : "+x"(x.a.a.v), "+x"(x.a.b.v), "+x"(x.b.a.v), "+x"(x.b.b.v));
  return x;
}
inline many_lanes together(many_lanes x) {
  auto& [a, b] = x.a;
  auto& [c, d] = x.b;
  asm("" : "+x"(a.a.v), "+x"(a.b.v), "+x"(b.a.v), "+x"(b.b.v), "+x"(c.a.v), "+x"(c.b.v), "+x"(d.a.v), "+x"(d.b.v));
  return x;
}
#else
inline several_lanes together(several_lanes x) {
  asm("" : "+x"(x.a.lo), "+x"(x.a.hi), "+x"(x.b.lo), "+x"(x.b.hi));
  return x;
}
inline many_lanes together(many_lanes x) {
  auto& [a, b] = x.a;
  auto& [c, d] = x.b;
  asm("" : "+x"(a.lo), "+x"(a.hi), "+x"(b.lo), "+x"(b.hi), "+x"(c.lo), "+x"(c.hi), "+x"(d.lo), "+x"(d.hi));
  return x;
}
#endif

}  // namespace velt::VELT_ISA
