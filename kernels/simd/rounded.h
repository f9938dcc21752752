// Rounding for sums that are kept in a narrower type than the one in which they are computed.
#pragma once

#include "kernels/simd/element_lanes.h"

#include <limits>

namespace velt::VELT_ISA {

// Returns E::to_fp32(E::from_fp32(x)), for any number of vectors.
template <class E> inline lanes rounded(lanes x) {
#ifndef __F16C__
  // Rounding without a conversion to fp16 is faster. Adding a number that is 2^13 times as large, and subtracting it
  // again, leaves the bits that fp16 has.
  if constexpr (std::is_same_v<E, f16>) {
    const lanes size = and_not(lanes(-0.0f), x), infinity(std::numeric_limits<float>::infinity());
    const lanes large = from_bits(bits_of(max(size & infinity, lanes(0x1p-14f))) + int_lanes(13 << 23));
    return select(size >= lanes(65520.0f), infinity, (size + large) - large) | (x & lanes(-0.0f));
  }
#endif
  return E::round(x);
}
template <class E, class V> inline twice<V> rounded(twice<V> x) {
  if constexpr (std::is_same_v<E, f32>) return x;
  else if constexpr (requires { E::round_pair(x); }) return E::round_pair(x);
  else return {rounded<E>(x.lower()), rounded<E>(x.upper())};
}

}  // namespace velt::VELT_ISA
