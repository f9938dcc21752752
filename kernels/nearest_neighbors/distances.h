// Kernels that compute Euclidean distances between many vectors.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Number of samples (queries) whose distances to all samples are computed in one pass.
inline constexpr size_t queries_per_pass = 4;
// Samples are processed in blocks of this size. The array of samples must be padded to a multiple of it.
inline constexpr size_t samples_per_block = 32;

// Describes a vector x and `count` contiguous vectors y, with `length` elements each. `products` contains the dot
// products of x with each y, `x_square` the dot product of x with itself, and `y_squares` the dot products of each y
// with itself.
struct product_distance_args {
  const float *x, *y;
  size_t length, count;
  const float* products;
  float x_square;
  const float* y_squares;
};

struct distance_kernels {
  // Computes the distances between n samples and `queries_per_pass` queries, n being a multiple of `samples_per_block`.
  // Feature f of sample i is samples[f * stride + i], and feature f of query q is queries[f * queries_per_pass + q].
  // The distance between sample i and query q is written to out[q * n + i].
  //
  // Squares are added in ascending order of the features. `fp16` rounds differences, sums and distances to fp16, and
  // `fp16_fp32_sums` only rounds the distance.
  using function = void(const float* samples, size_t stride, size_t features, const float* queries, size_t n,
                        float* out);
  function *fp32, *fp16, *fp16_fp32_sums;

  // Computes the distances between x and each y from their dot products. If two vectors are so close to each other that
  // this would be inaccurate, the distance is computed from their elements instead.
  void (*compute_from_products)(const product_distance_args&, float* out);

  // Write the indices of all distances below a limit in ascending order, and return their number. `find_below_each` has
  // a separate limit for each distance, and `find_below` a single limit.
  size_t (*find_below_each)(const float* distances, const float* limits, size_t n, uint32_t* indices);
  size_t (*find_below)(const float* distances, float limit, size_t n, uint32_t* indices);
};

VELT_BUILDS(distance_kernels, distance_table);

}  // namespace velt
