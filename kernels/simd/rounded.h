// Rounds fp32 values to a 16-bit type and back, for sums that are kept in the 16-bit type.
#pragma once

#include "kernels/simd/element_lanes.h"

#include <limits>

namespace velt::VELT_ISA {

// Returns x, rounded to the type of the element policy E and converted back to fp32. Supports `lanes` and all types
// twice<V>.
template <class E> inline lanes rounded(lanes x) {
#ifndef __F16C__
  // Rounds without a conversion to fp16, which is faster without F16C. Adding a number 2^13 times as large, and then
  // subtracting it, leaves just the bits that fp16 can represent.
  if constexpr (std::is_same_v<E, f16>) {
    const lanes infinity(std::numeric_limits<float>::infinity()), smallest_normal(0x1p-14f);
    const lanes magnitude = and_not(lanes(-0.0f), x);
    const lanes power_of_two = max(magnitude & infinity, smallest_normal);     // the largest one up to the magnitude
    const lanes rounding_addend = from_bits(bits_of(power_of_two) + int_lanes(13 << 23));
    const lanes rounded_magnitude = (magnitude + rounding_addend) - rounding_addend;
    const lanes sign = x & lanes(-0.0f);
    return select(magnitude >= lanes(65520.0f), infinity, rounded_magnitude) | sign;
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
