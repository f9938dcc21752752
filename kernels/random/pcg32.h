// The generator behind all streams of random words: a state takes a step, and gives a word.
#pragma once

#include <cstdint>

namespace velt::pcg32 {

inline constexpr uint64_t multiplier = 0x5851f42d4c957f2d, increment = 0x14057b7ef767814f;

constexpr uint64_t step(uint64_t state) { return state * multiplier + increment; }
constexpr uint32_t word_of(uint64_t state) {
  const auto mixed = static_cast<uint32_t>(state >> 45 ^ state >> 27), turn = static_cast<uint32_t>(state >> 59);
  return mixed >> turn | mixed << (-turn & 31);
}

}  // namespace velt::pcg32
