// The random generator PCG32. `advance` returns the state that follows `state`, and `output_word` returns the random
// word of a state.
#pragma once

#include <bit>
#include <cstdint>

namespace velt::pcg32 {

inline constexpr uint64_t multiplier = 0x5851f42d4c957f2d, increment = 0x14057b7ef767814f;

constexpr uint64_t advance(uint64_t state) { return state * multiplier + increment; }
constexpr uint32_t output_word(uint64_t state) {
  const auto mixed = static_cast<uint32_t>(state >> 45 ^ state >> 27);
  const auto rotation = static_cast<int>(state >> 59);
  return std::rotr(mixed, rotation);
}

}  // namespace velt::pcg32
