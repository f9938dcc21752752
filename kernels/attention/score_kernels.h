// A softmax between two products. Scores are fp32 numbers that are rounded to the type of the operations that the steps
// stand for.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

struct score_masks {
  const void* const* rows = nullptr;         // each query's; null: there is no mask
  bool has_one_value = false;                // for all keys of a query
};

struct score_rows {
  float* scores;
  size_t step;                               // from one query to the next
  size_t queries, keys;
  const void* scale = nullptr;               // one element that multiplies all scores, or divides them; or null
  bool is_divided = false;
  score_masks conditions;                    // booleans: scores become the filling, an element, where they have the
  const void* filling = nullptr;             // value `hides`
  bool hides = false;
  score_masks added;                         // after all else
};

// Scores become weights; `most` has room for a number for each query. Answers how many queries have none, because all
// of their exponentials are 0.
using score_kernel = size_t (*)(const score_rows& rows, float* most);

// By element type: fp32, fp16 and bf16.
namespace sse { extern const score_kernel score_table[3]; }
namespace avx { extern const score_kernel score_table[3]; }
namespace avx512 { extern const score_kernel score_table[3]; }
inline constexpr builds score_table{sse::score_table, avx::score_table, avx512::score_table};

}  // namespace velt
