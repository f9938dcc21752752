// A softmax between two products. The scores of some queries lie as the first product writes them and the second one
// reads them: that of query q and key k is at scores[k / 128 * block + q * 128 + k % 128], an fp32 number that is
// rounded to the type of the operations that the steps stand for.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

inline constexpr size_t score_block = 128;   // keys

struct score_masks {
  const void* const* rows = nullptr;         // each query's; null: there is no mask
  bool has_one_value = false;                // for all keys of a query
};

struct score_rows {
  float* scores;
  size_t block;                              // elements from one block of keys to the next
  size_t queries, keys;
  const void* scale = nullptr;               // one element that multiplies all scores, or divides them; or null
  bool is_divided = false;
  score_masks conditions;                    // booleans: scores become the filling, an element, where they have the
  const void* filling = nullptr;             // value `hides`
  bool hides = false;
  score_masks added;                         // after all else
};

struct score_kernels {
  // Scores become exponentials, and factors[q] what makes weights of them. Answers how many queries have none, because
  // all of their exponentials are 0.
  size_t (*exponentials)(const score_rows& rows, float* factors);
  // A block of `keys` keys: every exponential times its query's factor.
  void (*normalise)(float* scores, size_t queries, size_t keys, const float* factors);
};

// By element type: fp32, fp16 and bf16.
VELT_BUILDS(score_kernels, score_table, [3]);

}  // namespace velt
