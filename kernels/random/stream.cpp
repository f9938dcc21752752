#include "kernels/random/stream.h"

#include "kernels/random/pcg32.h"
#include "kernels/random/random_kernels.h"

#include <algorithm>
#include <cstring>

namespace velt {

// --- PCG32 -----------------------------------------------------------------------------------------------------

pcg32_stream::pcg32_stream(uint64_t seed) {
  for (uint64_t& state : states) {
    seed = pcg32::advance(seed);
    state = seed;
  }
}

// Writes the next `count` random words. `states` has sixteen successive states of the generator, which give the next
// sixteen words. So each word that is drawn or skipped advances all of them by one step.
void pcg32_stream::draw_words(uint32_t* words, size_t count) {
  const random_kernels& kernels = select_kernels_for_cpu(random_table);
  const size_t tail_count = count % 16;
  kernels.draw_pcg32(states, words, count / 16);
  if (tail_count == 0) return;
  // The kernel draws sixteen words at once. It works on a copy of the states, because not all of the words are used.
  uint64_t states_copy[16];
  uint32_t tail[16];
  std::copy_n(states, 16, states_copy);
  constexpr size_t group_count = 1;
  kernels.draw_pcg32(states_copy, tail, group_count);
  std::copy_n(tail, tail_count, words + count - tail_count);
  skip_words(tail_count);
}

// Advances the stream by `count` words. `states` has the successive states for the next sixteen words, so each of them
// advances by `count` steps. A step of the generator is state * multiplier + increment. Combines `count` steps into one
// multiplication and one addition, by repeated squaring. In each iteration, `step_multiplier` and `step_increment`
// stand for twice as many steps as before.
void pcg32_stream::skip_words(uint64_t count) {
  uint64_t combined_multiplier = 1, combined_increment = 0;
  uint64_t step_multiplier = pcg32::multiplier, step_increment = pcg32::increment;
  for (; count > 0; count /= 2) {
    if (count % 2 != 0) {
      combined_multiplier *= step_multiplier;
      combined_increment = combined_increment * step_multiplier + step_increment;
    }
    step_increment *= step_multiplier + 1;
    step_multiplier *= step_multiplier;
  }
  for (uint64_t& state : states) state = state * combined_multiplier + combined_increment;
}

// --- Keystream -------------------------------------------------------------------------------------------------

constexpr uint64_t cipher_block_bytes = 16;
constexpr uint64_t cipher_blocks_per_block = keystream::block_bytes / cipher_block_bytes;

// Encrypts a single counter, and copies `byte_count` bytes of the cipher block, beginning with byte `offset`.
static void copy_partial_block(const aes128& cipher, uint64_t cipher_counter, size_t offset, size_t byte_count,
                               std::byte* out) {
  std::byte cipher_block[cipher_block_bytes];
  constexpr size_t block_count = 1;
  cipher.encrypt_counters(cipher_counter, block_count, cipher_block);
  std::memcpy(out, cipher_block + offset, byte_count);
}

// Writes the next `count` random words, which are encrypted counters. Each counter becomes a cipher block of 16 bytes.
// Callers save the position in the stream as the first counter of a larger block, with `block_bytes` bytes, and the
// number of bytes that have been used from it.
void keystream::draw_words(const aes128& cipher, uint32_t* words, size_t count) {
  if (count == 0) return;
  const size_t total_bytes = count * sizeof *words;
  auto* out = reinterpret_cast<std::byte*>(words);
  size_t remaining_bytes = total_bytes;
  uint64_t next_counter = counter + position / cipher_block_bytes;
  const uint64_t used_bytes = position % cipher_block_bytes;   // of the first cipher block
  if (used_bytes != 0) {
    const size_t copied_bytes = std::min<size_t>(cipher_block_bytes - used_bytes, remaining_bytes);
    copy_partial_block(cipher, next_counter, used_bytes, copied_bytes, out);
    ++next_counter;
    out += copied_bytes;
    remaining_bytes -= copied_bytes;
  }
  const size_t complete_blocks = remaining_bytes / cipher_block_bytes;
  cipher.encrypt_counters(next_counter, complete_blocks, out);
  const size_t tail_bytes = remaining_bytes % cipher_block_bytes;
  if (tail_bytes != 0)
    copy_partial_block(cipher, next_counter + complete_blocks, 0, tail_bytes,
                       out + complete_blocks * cipher_block_bytes);

  position += total_bytes;
  // If `position` is exactly the end of a block, it stays there, instead of becoming 0 in the next block. Saved states
  // have this form.
  const uint64_t completed_blocks = (position - 1) / block_bytes;
  counter += completed_blocks * cipher_blocks_per_block;
  position -= completed_blocks * block_bytes;
}

void keystream::skip_words(uint64_t count) {
  if (count == 0) return;
  // Counts in cipher blocks of four words, because the number of bytes could overflow.
  const uint64_t partial_bytes = position + count % 4 * sizeof(uint32_t);
  const uint64_t cipher_blocks = count / 4 + partial_bytes / cipher_block_bytes;
  counter += cipher_blocks / cipher_blocks_per_block * cipher_blocks_per_block;
  position = cipher_blocks % cipher_blocks_per_block * cipher_block_bytes + partial_bytes % cipher_block_bytes;
}

// --- Both generators -------------------------------------------------------------------------------------------

void random_stream::get_state(void* state) const {
  if (uses_pcg32_) std::memcpy(state, &pcg32_, sizeof pcg32_);
  else std::memcpy(state, &keystream_, sizeof keystream_);
}

bool random_stream::set_state(const void* state) {
  if (uses_pcg32_) {
    std::memcpy(&pcg32_, state, sizeof pcg32_);
    return true;
  }
  keystream new_state;
  std::memcpy(&new_state, state, sizeof new_state);
  if (new_state.position > keystream::block_bytes) return false;
  keystream_ = new_state;
  cipher_ = aes128(new_state.key);
  return true;
}

}  // namespace velt
