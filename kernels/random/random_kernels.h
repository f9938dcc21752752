// Kernels that convert random 32-bit words to values of a distribution.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

class random_stream;
inline constexpr size_t weight_block_size = 64;

struct random_kernels {
  void (*draw_pcg32)(uint64_t* states, uint32_t* words, size_t group_count);   // writes 16 words for each group

  // Use one word for each value.
  void (*uniform)(const uint32_t* words, size_t n, float low, float scale, float* out);      // word * scale + low
  void (*bernoulli)(const uint32_t* words, size_t n, float probability, float* out);         // 1 or 0
  // 0 if word < threshold, or else x * scale
  void (*drop)(const uint32_t* words, size_t n, uint32_t threshold, float scale, float* x);
  // Uses two words for each pair of values: a radius and an angle. If n is odd, the last value also uses two words.
  void (*normal)(const uint32_t* words, size_t n, float mean, float deviation, float* out);
  // Computes -log(beta - log(u * alpha + beta)), where u in [0, 1) is made of the lower 31 bits of a word.
  void (*gumbel)(const uint32_t* words, size_t n, float alpha, float beta, float* out);
  // Computes the sum of each block of `weight_block_size` weights, of which the last one may be shorter. Writes a
  // single 0 if there are no weights.
  void (*sum_blocks)(const float* weights, size_t n, double* sums);
  // Draws integers from `low` to `low + count - 1`. The functions are for elements of 1, 2, 4 and 8 bytes.
  void (*integers[4])(random_stream&, size_t n, uint64_t low, uint64_t count, void* out);
};

VELT_BUILDS(random_kernels, random_table);

}  // namespace velt
