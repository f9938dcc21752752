// Kernels for Euclidean distances between many samples.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Number of samples (queries) whose distances to all other samples are computed in one pass over these.
inline constexpr size_t queries_per_pass = 4;
// Distances are computed for blocks of so many samples, which are read completely. So `samples` must be padded to a
// multiple of this number.
inline constexpr size_t samples_per_block = 32;

// A vector x, and `count` contiguous vectors y. `products` are the dot products of x with each y, `x_square` and
// `y_squares` those of the vectors with themselves.
struct product_distance_args {
  const float *x, *y;
  size_t length, count;
  const float* products;
  float x_square;
  const float* y_squares;
};

struct distance_kernels {
  // Computes out[q * n + i], the distance between sample i and query q. Feature f of sample i is samples[f * stride +
  // i], and feature f of query q is queries[f * queries_per_pass + q]. n is a multiple of `samples_per_block`. Squares
  // are added in ascending order of the features. `fp16` rounds the result of each step to fp16, `fp16_fp32_sums` only
  // the distance.
  using function = void(const float* samples, size_t stride, size_t features, const float* compared, size_t n,
                        float* to);
  function *fp32, *fp16, *fp16_fp32_sums;

  // Computes the distances between x and each y from their products. If cancellation would make a distance inaccurate,
  // because the vectors are close to each other, it is computed from the elements instead.
  void (*from_products)(const product_distance_args&, float* out);

  // Write the ascending indices of all distances below their limits, and return the number of these indices.
  // `find_below_each` has a limit for each distance.
  size_t (*find_below_each)(const float* distances, const float* limits, size_t n, uint32_t* indices);
  size_t (*find_below)(const float* distances, float limit, size_t n, uint32_t* indices);
};

VELT_BUILDS(distance_kernels, distance_table);

}  // namespace velt
