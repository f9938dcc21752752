// Generates Gumbel noise, and samples from categorical distributions with it. All calls of a process share the state of
// the random generator, and may be concurrent.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace velt {

void seed_gumbel_state(uint64_t seed);

// Returns the current states of the process-wide random generator for Gumbel noise, and replaces them by new states.
std::array<uint64_t, 16> next_gumbel_seeds();

// Fills a row with Gumbel noise. With alpha = 1 and beta = 0, the values are -log(-log(u)), in the range [-4.48,
// 88.03].
void fill_gumbel_noise(float* row, size_t n, float alpha, float beta);

// A cache of Gumbel noise. The first `size` noise values are computed and stored. After that, noise is read from the
// cache at random offsets. `size` is a power of two, or 0 for no cache.
struct gumbel_noise_buffer {
  float* values = nullptr;
  uint64_t* filled_count = nullptr;
  size_t size = 0;
};
// Draws `sample_count` samples from a categorical distribution. For each sample, adds Gumbel noise to the logits, and
// writes the index of the largest sum. Writes `class_count` if all sums are NaN or -infinity.
void gumbel_max_rows(float* out, size_t sample_count, const float* logits, size_t class_count,
                     gumbel_noise_buffer buffer, float alpha, float beta);

}  // namespace velt
