// What random words become.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

class random_stream;
inline constexpr size_t weight_block = 64;

struct random_kernels {
  void (*draw_pcg32)(uint64_t* states, uint32_t* words, size_t groups);        // sixteen words in each

  // One word for each value.
  void (*uniform)(const uint32_t* words, size_t n, float low, float scale, float* out);      // word * scale + low
  void (*bernoulli)(const uint32_t* words, size_t n, float probability, float* out);         // 1 or 0
  void (*drop)(const uint32_t* words, size_t n, uint32_t threshold, float scale, float* x);  // 0 below it, or x * scale
  // Two words for two values: a radius and an angle. An odd last value has two of its own.
  void (*normal)(const uint32_t* words, size_t n, float mean, float deviation, float* out);
  // -log(beta - log(u * alpha + beta)), u being the lower 31 bits of a word as a number below 1.
  void (*gumbel)(const uint32_t* words, size_t n, float alpha, float beta, float* out);
  // The sums of `weight_block` weights each, and of what is left; without weights, one sum of 0.
  void (*sum_blocks)(const float* weights, size_t n, double* sums);
  // Integers from low to low + count - 1, of 1, 2, 4 and 8 bytes.
  void (*integers[4])(random_stream&, size_t n, uint64_t low, uint64_t count, void* out);
};

VELT_BUILDS(random_kernels, random_table);

}  // namespace velt
