// Converts elements to unsigned integers that sort in the same order.
#pragma once

#include "foundation/element.h"

#include <concepts>

namespace velt {

template <size_t Bytes> using uint_of_size = std::conditional_t<Bytes == 1, uint8_t,
                                                                std::conditional_t<Bytes == 2, uint16_t, uint32_t>>;

// Returns the key of an element, an unsigned integer. Smaller keys come first: those of small elements if `ascending`,
// otherwise those of large elements. 0 and -0 have the same key. The key of a NaN is the largest one in both
// directions.
//
// The bits of positive floating-point numbers are in the order of the numbers, so only the sign bit is flipped.
// Negative numbers are in reverse order, so all of their bits are flipped.
template <class T> constexpr auto order_key(T x, bool ascending) {
  using key = uint_of_size<sizeof(T)>;
  constexpr key sign = key{1} << (8 * sizeof(T) - 1);
  key bits = std::bit_cast<key>(x);
  if constexpr (std::integral<T>) {
    if constexpr (std::is_signed_v<T>) bits ^= sign;
  } else {
    constexpr key infinity = std::bit_cast<key>(from_float<T>(std::numeric_limits<float>::infinity()));
    const key magnitude = bits & static_cast<key>(~sign);
    if (magnitude > infinity) return std::numeric_limits<key>::max();
    if (magnitude == 0) bits = 0;
    bits ^= bits & sign ? std::numeric_limits<key>::max() : sign;
  }
  return ascending ? bits : static_cast<key>(~bits);
}

}  // namespace velt
