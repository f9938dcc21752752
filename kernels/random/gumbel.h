// Gumbel noise. All calls of a process share the state of the random generator, and can be made concurrently.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace velt {

void seed_gumbel_state(uint64_t seed);

// Returns the current states of the generator, and replaces them by new ones.
std::array<uint64_t, 16> next_gumbel_seeds();

// Fills a row with noise. With alpha = 1 and beta = 0, it is -log(-log(u)), in the range [-4.48, 88.03].
void fill_gumbel_noise(float* row, size_t n, float alpha, float beta);

// A cache of noise. The first `size` values, a power of two, are computed and stored. Later calls read the cache from
// random offsets. If `size` is 0, all noise is computed.
struct gumbel_noise_buffer {
  float* values = nullptr;
  uint64_t* filled_count = nullptr;
  size_t size = 0;
};
// Samples from a categorical distribution: adds noise to the logits, and writes the index of the largest sum,
// `sample_count` times. Writes `class_count` if all sums are NaN or -infinity.
void gumbel_max_rows(float* out, size_t sample_count, const float* logits, size_t class_count,
                     gumbel_noise_buffer buffer, float alpha, float beta);

}  // namespace velt
