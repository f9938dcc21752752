#include "kernels/random/stream.h"

#include "kernels/random/pcg32.h"
#include "kernels/random/values.h"

#include <algorithm>
#include <cstring>

namespace velt {

// --- PCG32 -----------------------------------------------------------------------------------------------------

pcg32_stream::pcg32_stream(uint64_t seed) {
  for (uint64_t& state : states) state = seed = pcg32::step(seed);
}

void pcg32_stream::draw(uint32_t* words, size_t count) {
  const random_kernels& kernels = for_this_processor(random_table);
  const size_t rest = count % 16;
  kernels.draw_pcg32(states, words, count / 16);
  if (rest == 0) return;
  uint64_t copy[16];
  uint32_t last[16];
  std::copy_n(states, 16, copy);
  kernels.draw_pcg32(copy, last, 1);
  std::copy_n(last, rest, words + count - rest);
  skip(rest);
}

// `count` steps are one multiplication and one addition, found by squaring.
void pcg32_stream::skip(uint64_t count) {
  uint64_t factor = 1, addend = 0, power = pcg32::multiplier, sum = pcg32::increment;
  for (; count > 0; count /= 2) {
    if (count % 2) factor *= power, addend = addend * power + sum;
    sum *= power + 1;
    power *= power;
  }
  for (uint64_t& state : states) state = state * factor + addend;
}

// --- Keystream -------------------------------------------------------------------------------------------------

void keystream::draw(const aes128& cipher, uint32_t* words, size_t count) {
  if (count == 0) return;
  auto* to = reinterpret_cast<std::byte*>(words);
  uint64_t at = position % 16, next = counter + position / 16;
  size_t bytes = count * sizeof *words;
  const auto take_part = [&] {                 // of one block of the cipher
    std::byte part[16];
    cipher.encrypt_counters(next++, 1, part);
    const size_t n = std::min<size_t>(16 - at, bytes);
    std::memcpy(to, part + at, n);
    to += n, bytes -= n, at = 0;
  };
  if (at != 0) take_part();
  cipher.encrypt_counters(next, bytes / 16, to);
  next += bytes / 16, to += bytes / 16 * 16, bytes %= 16;
  if (bytes != 0) take_part();
  position += count * sizeof *words;
  // The end of the block is a place of its own.
  const uint64_t blocks = (position - 1) / block;
  counter += blocks * (block / 16), position -= blocks * block;
}

void keystream::skip(uint64_t count) {
  if (count == 0) return;
  // In units of 16 bytes, which cannot overflow.
  const uint64_t bytes = position + count % 4 * 4, units = count / 4 + bytes / 16, blocks = units / (block / 16);
  counter += blocks * (block / 16);
  position = units % (block / 16) * 16 + bytes % 16;
}

// --- Both ------------------------------------------------------------------------------------------------------

void random_stream::get_state(void* state) const {
  if (uses_pcg32_) std::memcpy(state, &pcg32_, sizeof pcg32_);
  else std::memcpy(state, &keystream_, sizeof keystream_);
}

bool random_stream::set_state(const void* state) {
  if (uses_pcg32_) return std::memcpy(&pcg32_, state, sizeof pcg32_), true;
  keystream given;
  std::memcpy(&given, state, sizeof given);
  if (given.position > keystream::block) return false;
  keystream_ = given;
  cipher_ = aes128(given.key);
  return true;
}

}  // namespace velt
