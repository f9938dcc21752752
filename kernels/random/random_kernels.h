// Kernels that draw random 32-bit words, and kernels that convert such words to values of a distribution.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

class random_stream;
inline constexpr size_t weight_block_size = 64;

struct random_kernels {
  void (*draw_pcg32)(uint64_t* states, uint32_t* random_words, size_t group_count);  // writes 16 * group_count words

  // `fill_uniform` and `fill_bernoulli` use one random word for each value. `fill_uniform` writes word * scale + low,
  // and `fill_bernoulli` writes 1 with the given probability, otherwise 0.
  void (*fill_uniform)(const uint32_t* random_words, size_t n, float low, float scale, float* out);
  void (*fill_bernoulli)(const uint32_t* random_words, size_t n, float probability, float* out);
  // Dropout: x[i] = random_words[i] < threshold ? 0 : x[i] * scale
  void (*apply_dropout)(const uint32_t* random_words, size_t n, uint32_t threshold, float scale, float* x);
  // Writes n normally distributed values. Each pair of values is computed from two random words, for a radius and an
  // angle. If n is odd, the last value uses two words, too. The last n % 32 values are computed with another logarithm.
  // So several calls only write the same values as a single call if the values are split at multiples of 32.
  void (*fill_normal)(const uint32_t* random_words, size_t n, float mean, float deviation, float* out);
  // Writes Gumbel noise: -log(beta - log(u * alpha + beta)), where u in [0, 1) consists of the lower 31 bits of a
  // random word.
  void (*fill_gumbel)(const uint32_t* random_words, size_t n, float alpha, float beta, float* out);
  // Writes the sum of each block of `weight_block_size` weights. The last block may be shorter. If there are no
  // weights, writes a single 0.
  void (*sum_weight_blocks)(const float* weights, size_t n, double* sums);
  // Functions that draw n integers from `low` to `low + count - 1`, for integer types of 1, 2, 4 and 8 bytes. Integers
  // after the last complete group of 64 bytes are drawn in another way. So several calls only draw the same integers as
  // a single call if the integers are split at multiples of 64 bytes.
  void (*fill_integers[4])(random_stream&, size_t n, uint64_t low, uint64_t count, void* out);
};

VELT_BUILDS(random_kernels, random_table);

}  // namespace velt
