/*
 * Draws Gumbel noise, and samples categories by adding it to logits and taking the index of the
 * largest sum. A call that draws takes sixteen states from the process-wide atomics, advances them
 * privately with PCG32, and writes them back when its gumbel_streams object is destroyed. A kernel
 * selected for the CPU converts the random words to noise. Sampling can also store noise in the
 * caller's buffer and, once that is full, reuse it.
 */
#include "kernels/random/gumbel.h"

#include "kernels/random/pcg32.h"
#include "kernels/random/random_kernels.h"
#include "platform/process_lock.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <limits>

namespace velt {
namespace {

constexpr size_t stream_count = 16;

// The process-wide states of the random generator for Gumbel noise, one for each of its streams. Each state is replaced
// atomically, so concurrent calls get different states.
struct gumbel_state {
  std::atomic<uint64_t> states[stream_count];

  gumbel_state() { seed(static_cast<uint64_t>(std::rand())); }
  // Each half of the seed runs through its own 32-bit generator. With seed 0, both halves of the
  // first state become 12345.
  void seed(uint64_t initial_seed) {
    auto low = static_cast<uint32_t>(initial_seed), high = static_cast<uint32_t>(initial_seed >> 32);
    for (std::atomic<uint64_t>& state : states) {
      low = low * 1103515245 + 12345;
      high = high * 1103515245 + 12345;
      state = uint64_t{high} << 32 | low;
    }
  }
};
gumbel_state& shared_gumbel_state() {
  return platform::lazy_static<[] { return gumbel_state(); }>();
}

// Sixteen PCG32 streams, which generate noise in blocks of sixteen elements. Each block advances every stream by one
// step.
class gumbel_streams {
 public:
  gumbel_streams(float alpha, float beta) : alpha_(alpha), beta_(beta), states_(next_gumbel_seeds()) {}
  ~gumbel_streams() {
    // The next call continues these sequences, instead of the interim states that
    // next_gumbel_seeds left behind.
    for (size_t k = 0; k < stream_count; ++k) shared_gumbel_state().states[k] = states_[k];
  }
  // A copy would write its states back a second time.
  gumbel_streams(const gumbel_streams&) = delete;

  // Requires n <= 16. All streams advance even for a shorter block, so 20 values take two steps of
  // each stream, as 32 do.
  void draw_noise(float* noise, size_t n) {
    uint32_t random_words[stream_count];
    for (size_t k = 0; k < stream_count; ++k)
      random_words[k] = pcg32::output_word(states_[k]), states_[k] = pcg32::advance(states_[k]);
    select_kernels_for_cpu(random_table).fill_gumbel(random_words, n, alpha_, beta_, noise);
  }
  // Advances stream 0 alone.
  uint32_t draw_word() {
    const uint32_t word = pcg32::output_word(states_[0]);
    states_[0] = pcg32::advance(states_[0]);
    return word;
  }

 private:
  const float alpha_, beta_;
  std::array<uint64_t, stream_count> states_;
};

// Finds the index of the largest value. First finds the maximum of each of 16 interleaved groups, and then the largest
// of these.
struct running_argmax {
  float max_values[stream_count], max_indices[stream_count];

  explicit running_argmax(size_t class_count) {
    std::fill_n(max_values, stream_count, -std::numeric_limits<float>::infinity());
    std::fill_n(max_indices, stream_count, static_cast<float>(class_count));
  }
  void update_maxima(const float* logits, const float* noise, size_t first_index, size_t n) {
    for (size_t i = 0; i < n; ++i) {
      const float sum = logits[i] + noise[i];
      // The negated comparison also skips NaN. Equal sums keep the earlier index of the group.
      if (!(sum > max_values[i])) continue;
      max_values[i] = sum;
      max_indices[i] = static_cast<float>(first_index + i);
    }
  }
  // Folds the upper half of the groups onto the lower half until one is left, overwriting the
  // maxima. On a tie, the lower group wins, not the lower index: equal sums at 3 and 16 give 16,
  // which is in group 0.
  float find_argmax() {
    for (size_t half_size = stream_count / 2; half_size > 0; half_size /= 2)
      for (size_t i = 0; i < half_size; ++i)
        if (max_values[i + half_size] > max_values[i])
          max_values[i] = max_values[i + half_size], max_indices[i] = max_indices[i + half_size];
    return max_indices[0];
  }
};

}  // namespace

void seed_gumbel_state(uint64_t seed) { shared_gumbel_state().seed(seed); }

std::array<uint64_t, stream_count> next_gumbel_seeds() {
  std::array<uint64_t, stream_count> seeds;
  for (size_t k = 0; k < stream_count; ++k) {
    uint64_t old_state = shared_gumbel_state().states[k], new_state;
    // A failed exchange reloads old_state, so the new state is computed again from the current
    // one. The seed returned is exactly the state that was replaced.
    do {
      const uint32_t low_word = static_cast<uint32_t>(old_state) * 214013 + 2531011;
      new_state = uint64_t{low_word} << 32 | low_word;
    } while (!shared_gumbel_state().states[k].compare_exchange_weak(old_state, new_state));
    seeds[k] = old_state;
  }
  return seeds;
}

void fill_gumbel_noise(float* row, size_t n, float alpha, float beta) {
  // Returns before the streams exist, so the shared states stay unchanged.
  if (n == 0 || !row) return;
  gumbel_streams streams(alpha, beta);
  for (size_t i = 0; i < n; i += stream_count) streams.draw_noise(row + i, std::min(stream_count, n - i));
}

void gumbel_max_rows(float* out, size_t sample_count, const float* logits, size_t class_count,
                     gumbel_noise_buffer buffer, float alpha, float beta) {
  if (class_count == 0 && out) std::fill_n(out, sample_count, 0.0f);   // without classes, there is no valid index
  if (sample_count == 0 || class_count == 0 || !logits || !out) return;
  gumbel_streams streams(alpha, beta);
  for (size_t sample = 0; sample < sample_count; ++sample) {
    running_argmax argmax(class_count);
    // Checked once per sample: a sample that fills the buffer still draws fresh noise up to its
    // end.
    const bool is_buffer_full = buffer.size != 0 && *buffer.filled_count >= buffer.size;
    for (size_t i = 0; i < class_count; i += stream_count) {
      const size_t block_size = std::min(stream_count, class_count - i);
      if (is_buffer_full && block_size == stream_count) {
        // The mask yields multiples of 16 that leave room for a whole block, provided that the
        // size is a power of two of at least 16. With size 64, the offsets are 0, 16, 32 and 48.
        argmax.update_maxima(logits + i, buffer.values + (streams.draw_word() & (buffer.size - stream_count)), i,
                             block_size);
        continue;
      }
      float noise[stream_count];
      streams.draw_noise(noise, block_size);
      argmax.update_maxima(logits + i, noise, i, block_size);
      // Shorter blocks are never stored. The count is read again because earlier blocks of this
      // sample may have filled the buffer.
      if (block_size < stream_count || buffer.size == 0 || *buffer.filled_count >= buffer.size) continue;
      const size_t stored_count = std::min<size_t>(stream_count, buffer.size - *buffer.filled_count);
      std::copy_n(noise, stored_count, buffer.values + *buffer.filled_count);
      *buffer.filled_count += stored_count;
    }
    out[sample] = argmax.find_argmax();
  }
}

}  // namespace velt
