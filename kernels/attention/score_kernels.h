// Kernels for the softmax between the two matrix products of attention. The score of query q and key k is stored at
// scores[k / 128 * block_stride + q * 128 + k % 128]. The first matrix product writes this layout, and the second one
// reads it. Scores are stored as fp32, but rounded to the type that they would have if the operations weren't fused.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

inline constexpr size_t keys_per_score_block = 128;

struct score_mask {
  // An array with a pointer to each query's mask, or null if there is no mask.
  const void* const* rows = nullptr;
  bool is_broadcast = false;                 // whether a query's mask has a single element for all keys
};

struct score_matrix {
  float* scores;
  size_t block_stride;                       // distance between blocks of 128 keys, in elements
  size_t queries, keys;
  const void* scale = nullptr;               // scale of all scores: a pointer to one element, or null
  bool divides_by_scale = false;
  // Replaces some scores by the element `fill_value`, unless `boolean_mask.rows` is null. These are the scores whose
  // boolean is true if `fills_where_true` is set, and otherwise those whose boolean is false.
  score_mask boolean_mask;
  const void* fill_value = nullptr;
  bool fills_where_true = false;
  score_mask additive_mask;                  // added to the scores after the boolean mask was applied
};

struct score_kernels {
  // Replaces scores by their exponentials, and sets factors[q] to the reciprocal of the sum of query q's exponentials.
  // If all exponentials of a query are 0, its factor is 1. Returns the number of such queries.
  size_t (*compute_exponentials)(const score_matrix& scores, float* factors);
  // Multiplies the exponentials of up to 128 keys by the factor of their query, which `compute_exponentials` has set.
  void (*scale_scores)(float* scores, size_t queries, size_t keys, const float* factors);
};

// Element 0 of the table has the kernels for fp32, element 1 those for fp16, and element 2 those for bf16.
VELT_BUILDS(score_kernels, score_table, [3]);

}  // namespace velt
