// The softmax between the two matrix products of attention. Scores have the layout that the first product writes and
// the second one reads: that of query q and key k is at scores[k / 128 * block_stride + q * 128 + k % 128]. They are
// fp32, but rounded to the type of the unfused operations.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

inline constexpr size_t keys_per_score_block = 128;

struct score_mask {
  const void* const* rows = nullptr;         // a pointer for each query; null if there is no mask
  bool is_broadcast = false;                 // one element for all keys of a query
};

struct score_matrix {
  float* scores;
  size_t block_stride;                       // in elements
  size_t queries, keys;
  const void* scale = nullptr;               // one element, or null
  bool divides_by_scale = false;
  // If boolean_mask.rows isn't null, scores whose boolean equals `filled_value` are replaced by the element
  // `fill_value`.
  score_mask boolean_mask;
  const void* fill_value = nullptr;
  bool filled_value = false;
  score_mask additive_mask;                  // is added last
};

struct score_kernels {
  // Replaces scores by exponentials, and sets factors[q] to the reciprocal of query q's sum. Returns the number of
  // queries whose exponentials are all 0; their factor is 1.
  size_t (*compute_exponentials)(const score_matrix& scores, float* factors);
  // Multiplies the exponentials of up to 128 keys by the factors of their queries.
  void (*normalise)(float* scores, size_t queries, size_t keys, const float* factors);
};

// For fp32, fp16 and bf16.
VELT_BUILDS(score_kernels, score_table, [3]);

}  // namespace velt
