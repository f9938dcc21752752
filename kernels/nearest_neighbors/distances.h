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

struct distance_kernels {
  // to[q * n + i] is the distance between sample i and the one whose feature f is compared[f * compared_samples + q].
  // Feature f of sample i is samples[f * stride + i]; n is a multiple of samples_read. Sums go over ascending features.
  // `halves` rounds each step to half precision, `long_halves` only the distance.
  using function = void(const float* samples, size_t stride, size_t features, const float* compared, size_t n,
                        float* to);
  function *floats, *halves, *long_halves;

  // Writes the places of the distances below their limits, in order; answers their number.
  size_t (*below_each)(const float* distances, const float* limits, size_t n, uint32_t* places);
  size_t (*below)(const float* distances, float limit, size_t n, uint32_t* places);
};

VELT_BUILDS(distance_kernels, distance_table);

}  // namespace velt
