#include "kernels/random/gumbel.h"

#include "kernels/random/pcg32.h"
#include "kernels/random/values.h"
#include "platform/process_lock.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <limits>

namespace velt {
namespace {

constexpr size_t lane_count = 16;

// Words that are replaced one by one, so that calls at the same time begin at different places.
struct gumbel_state {
  std::atomic<uint64_t> words[lane_count];

  gumbel_state() { seed(static_cast<uint64_t>(std::rand())); }
  void seed(uint64_t from) {
    auto low = static_cast<uint32_t>(from), high = static_cast<uint32_t>(from >> 32);
    for (std::atomic<uint64_t>& word : words) {
      low = low * 1103515245 + 12345;
      high = high * 1103515245 + 12345;
      word = uint64_t{high} << 32 | low;
    }
  }
};
gumbel_state& state() {
  return platform::lazy_static<[] { return gumbel_state(); }>();
}

// Sixteen streams, each a step further with every block of noise.
class gumbel_lanes {
 public:
  gumbel_lanes(float alpha, float beta) : alpha_(alpha), beta_(beta), lanes_(next_gumbel_seeds()) {}
  ~gumbel_lanes() {
    for (size_t k = 0; k < lane_count; ++k) state().words[k] = lanes_[k];
  }
  gumbel_lanes(const gumbel_lanes&) = delete;

  void draw(float* noise, size_t n) {
    uint32_t words[lane_count];
    for (size_t k = 0; k < lane_count; ++k) words[k] = pcg32::word_of(lanes_[k]), lanes_[k] = pcg32::step(lanes_[k]);
    for_this_processor(random_table).gumbel(words, n, alpha_, beta_, noise);
  }
  uint32_t draw_place() {
    const uint32_t word = pcg32::word_of(lanes_[0]);
    lanes_[0] = pcg32::step(lanes_[0]);
    return word;
  }

 private:
  const float alpha_, beta_;
  std::array<uint64_t, lane_count> lanes_;
};

// The largest of each lane, and of all.
struct best_of {
  float value[lane_count], index[lane_count];

  explicit best_of(size_t count) {
    std::fill_n(value, lane_count, -std::numeric_limits<float>::infinity());
    std::fill_n(index, lane_count, static_cast<float>(count));
  }
  void take(const float* values, const float* noise, size_t first, size_t n) {
    for (size_t i = 0; i < n; ++i) {
      const float sum = values[i] + noise[i];
      if (!(sum > value[i])) continue;
      value[i] = sum;
      index[i] = static_cast<float>(first + i);
    }
  }
  float winner() {
    for (size_t half = lane_count / 2; half > 0; half /= 2)
      for (size_t i = 0; i < half; ++i)
        if (value[i + half] > value[i]) value[i] = value[i + half], index[i] = index[i + half];
    return index[0];
  }
};

}  // namespace

void seed_gumbel_state(uint64_t seed) { state().seed(seed); }

std::array<uint64_t, lane_count> next_gumbel_seeds() {
  std::array<uint64_t, lane_count> seeds;
  for (size_t k = 0; k < lane_count; ++k) {
    uint64_t old = state().words[k], next;
    do {
      const uint32_t half = static_cast<uint32_t>(old) * 214013 + 2531011;
      next = uint64_t{half} << 32 | half;
    } while (!state().words[k].compare_exchange_weak(old, next));
    seeds[k] = old;
  }
  return seeds;
}

void fill_gumbel_noise(float* row, size_t n, float alpha, float beta) {
  if (n == 0 || !row) return;
  gumbel_lanes lanes(alpha, beta);
  for (size_t i = 0; i < n; i += lane_count) lanes.draw(row + i, std::min(lane_count, n - i));
}

void gumbel_max_rows(float* choices, size_t samples, const float* values, size_t count, gumbel_noise_buffer buffer,
                     float alpha, float beta) {
  if (count == 0 && choices) std::fill_n(choices, samples, 0.0f);      // none is a number
  if (samples == 0 || count == 0 || !values || !choices) return;
  gumbel_lanes lanes(alpha, beta);
  for (size_t sample = 0; sample < samples; ++sample) {
    best_of best(count);
    const bool is_full = buffer.size != 0 && *buffer.filled >= buffer.size;
    for (size_t i = 0; i < count; i += lane_count) {
      const size_t n = std::min(lane_count, count - i);
      if (is_full && n == lane_count) {
        best.take(values + i, buffer.values + (lanes.draw_place() & (buffer.size - lane_count)), i, n);
        continue;
      }
      float noise[lane_count];
      lanes.draw(noise, n);
      best.take(values + i, noise, i, n);
      if (n < lane_count || buffer.size == 0 || *buffer.filled >= buffer.size) continue;
      const size_t kept = std::min<size_t>(lane_count, buffer.size - *buffer.filled);
      std::copy_n(noise, kept, buffer.values + *buffer.filled);
      *buffer.filled += kept;
    }
    choices[sample] = best.winner();
  }
}

}  // namespace velt
