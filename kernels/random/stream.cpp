#include "kernels/random/stream.h"

#include "kernels/random/pcg32.h"
#include "kernels/random/random_kernels.h"

#include <algorithm>
#include <cstring>

namespace velt {

// --- PCG32 -----------------------------------------------------------------------------------------------------

pcg32_stream::pcg32_stream(uint64_t seed) {
  for (uint64_t& state : states) state = seed = pcg32::advance(seed);
}

void pcg32_stream::draw_words(uint32_t* words, size_t count) {
  const random_kernels& kernels = select_kernels_for_cpu(random_table);
  const size_t tail_count = count % 16;
  kernels.draw_pcg32(states, words, count / 16);
  if (tail_count == 0) return;
  uint64_t states_copy[16];
  uint32_t tail[16];
  std::copy_n(states, 16, states_copy);
  kernels.draw_pcg32(states_copy, tail, 1);
  std::copy_n(tail, tail_count, words + count - tail_count);
  skip_words(tail_count);
}

// Combines `count` steps of the generator into one multiplication and one addition, by repeated squaring.
void pcg32_stream::skip_words(uint64_t count) {
  uint64_t combined_multiplier = 1, combined_increment = 0, step_multiplier = pcg32::multiplier,
           step_increment = pcg32::increment;
  for (; count > 0; count /= 2) {
    if (count % 2)
      combined_multiplier *= step_multiplier,
          combined_increment = combined_increment * step_multiplier + step_increment;
    step_increment *= step_multiplier + 1;
    step_multiplier *= step_multiplier;
  }
  for (uint64_t& state : states) state = state * combined_multiplier + combined_increment;
}

// --- Keystream -------------------------------------------------------------------------------------------------

void keystream::draw_words(const aes128& cipher, uint32_t* words, size_t count) {
  if (count == 0) return;
  auto* out = reinterpret_cast<std::byte*>(words);
  uint64_t block_offset = position % 16, next_counter = counter + position / 16;
  size_t remaining_bytes = count * sizeof *words;
  const auto copy_partial_block = [&] {        // copies the rest or the beginning of a cipher block
    std::byte cipher_block[16];
    cipher.encrypt_counters(next_counter++, 1, cipher_block);
    const size_t copied_bytes = std::min<size_t>(16 - block_offset, remaining_bytes);
    std::memcpy(out, cipher_block + block_offset, copied_bytes);
    out += copied_bytes, remaining_bytes -= copied_bytes, block_offset = 0;
  };
  if (block_offset != 0) copy_partial_block();
  cipher.encrypt_counters(next_counter, remaining_bytes / 16, out);
  next_counter += remaining_bytes / 16, out += remaining_bytes / 16 * 16, remaining_bytes %= 16;
  if (remaining_bytes != 0) copy_partial_block();
  position += count * sizeof *words;
  // If `position` is exactly the end of a block, it stays there, instead of becoming 0 in the next block.
  const uint64_t completed_blocks = (position - 1) / block_bytes;
  counter += completed_blocks * (block_bytes / 16), position -= completed_blocks * block_bytes;
}

void keystream::skip_words(uint64_t count) {
  if (count == 0) return;
  // Counts in cipher blocks of 16 bytes, because the number of bytes could overflow.
  const uint64_t partial_bytes = position + count % 4 * 4, cipher_blocks = count / 4 + partial_bytes / 16,
                 completed_blocks = cipher_blocks / (block_bytes / 16);
  counter += completed_blocks * (block_bytes / 16);
  position = cipher_blocks % (block_bytes / 16) * 16 + partial_bytes % 16;
}

// --- Both generators -------------------------------------------------------------------------------------------

void random_stream::get_state(void* state) const {
  if (uses_pcg32_) std::memcpy(state, &pcg32_, sizeof pcg32_);
  else std::memcpy(state, &keystream_, sizeof keystream_);
}

bool random_stream::set_state(const void* state) {
  if (uses_pcg32_) return std::memcpy(&pcg32_, state, sizeof pcg32_), true;
  keystream new_state;
  std::memcpy(&new_state, state, sizeof new_state);
  if (new_state.position > keystream::block_bytes) return false;
  keystream_ = new_state;
  cipher_ = aes128(new_state.key);
  return true;
}

}  // namespace velt
