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
// Negative numbers are in reverse order, so all of their bits are flipped. There are no branches, because signs and
// zeros are hard to predict, and so that the compiler can vectorize loops.
template <class T> constexpr auto order_key(T x, bool ascending) {
  using key = uint_of_size<sizeof(T)>;
  constexpr key all_bits = std::numeric_limits<key>::max();
  constexpr int sign_position = 8 * sizeof(T) - 1;
  constexpr key sign = key{1} << sign_position;
  const key bits = std::bit_cast<key>(x);
  const key reversal = ascending ? key{0} : all_bits;
  if constexpr (std::integral<T>) {
    return static_cast<key>(std::is_signed_v<T> ? bits ^ sign ^ reversal : bits ^ reversal);
  } else {
    constexpr key infinity = std::bit_cast<key>(from_float<T>(std::numeric_limits<float>::infinity()));
    const key magnitude = bits & static_cast<key>(~sign);
    const key all_bits_if_negative = static_cast<key>(-(bits >> sign_position));
    const key key_of_nonzero = static_cast<key>(bits ^ (all_bits_if_negative | sign));
    const key key_of_number = static_cast<key>((magnitude == 0 ? sign : key_of_nonzero) ^ reversal);
    return magnitude > infinity ? all_bits : key_of_number;
  }
}

}  // namespace velt
