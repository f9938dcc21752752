// Euclidean distances among many samples.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Samples compared with others in one walk over these.
inline constexpr size_t compared_samples = 4;
// Samples are read so many at a time: that many must lie behind `samples`, from any multiple on.
inline constexpr size_t samples_read = 32;

// A vector, and others that follow each other: their products with it, and what each gives with itself.
struct compared_vectors {
  const float *x, *others;
  size_t length, count;
  const float* products;
  float square;
  const float* squares;
};

struct distance_kernels {
  // to[q * n + i] is the distance between sample i and the one whose feature f is compared[f * compared_samples + q].
  // Feature f of sample i is samples[f * stride + i]; n is a multiple of samples_read. Sums go over ascending features.
  // `halves` rounds each step to half precision, `long_halves` only the distance.
  using function = void(const float* samples, size_t stride, size_t features, const float* compared, size_t n,
                        float* to);
  function *floats, *halves, *long_halves;

  // The distances between a vector and the others. Those of neighbours are exact, too, however long these are.
  void (*by_products)(const compared_vectors&, float* to);

  // Writes the places of the distances below their limits, in order; answers their number.
  size_t (*below_each)(const float* distances, const float* limits, size_t n, uint32_t* places);
  size_t (*below)(const float* distances, float limit, size_t n, uint32_t* places);
};

VELT_BUILDS(distance_kernels, distance_table);

}  // namespace velt
