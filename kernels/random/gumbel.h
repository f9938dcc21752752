// Gumbel noise, from one source for the whole process. Any thread may ask at any time.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace velt {

void seed_gumbel_state(uint64_t seed);

// The words of the source, which go on to the next ones.
std::array<uint64_t, 16> next_gumbel_seeds();

// A row of noise. With alpha = 1 and beta = 0 it is -log(-log(u)), within [-4.48, 88.03].
void fill_gumbel_noise(float* row, size_t n, float alpha, float beta);

// Numbers that are computed once and then used again, from random places on: the first `size`, a power of two. Without
// memory all are computed.
struct gumbel_noise_buffer {
  float* values = nullptr;
  uint64_t* filled = nullptr;
  size_t size = 0;
};
// Which of `count` values is the largest with noise added, `samples` times; `count` when none is a number.
void gumbel_max_rows(float* choices, size_t samples, const float* values, size_t count, gumbel_noise_buffer buffer,
                     float alpha, float beta);

}  // namespace velt
