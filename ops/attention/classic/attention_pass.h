// What the passes of the multi-head attention layer share.
#pragma once

#include "foundation/loop_nest.h"
#include "ops/attention/classic/attention_filter.h"

#include <array>

namespace velt {

// Queries that are compared with all keys at a time, unless scores must be kept whole.
inline constexpr size_t queries_at_once = 128;

// Where the slots of a cache are. A slot that doesn't fit is left out, and the next ones are still tried.
struct attention_cache {
  std::array<std::byte*, attention_slots> place{};       // null: not there
  size_t bytes = 0;                                      // of the slots that are there
  size_t workspace;                                      // that callers are asked for beside it

  attention_cache(const multihead_attention_filter& filter, size_t batch_size, std::byte* base, size_t capacity);
};

// --- Matrices --------------------------------------------------------------------------------------------------------

// Matrix `i` of a tensor of three dimensions; all of its matrices side by side, where they follow each other.
view matrix_of(const view& tensor, size_t i);
view all_matrices_of(const view& tensor);
// What a head has in a slot, or its gradient; heads follow each other from `data` on.
view head_matrix(const multihead_attention_filter& filter, attention_slot slot, const void* data, VELTDataType type,
                 size_t head);
// Some rows of a matrix whose rows are neighbours.
view rows_of(view matrix, range rows);

// c = alpha * a * b, added to c if `keep` is set, for every position of `batch` (strides of c, a and b). 0 or -1.
int multiply(const view& a, const view& b, const view& c, float alpha, bool keep, const loop_nest<3>& batch = {},
             size_t threads = 1);

// Every element of column j becomes that of the bias at (j, head).
void fill_with_bias(const view& matrix, const view& bias, size_t head);

float value_at(const view& tensor, size_t i, size_t j);

}  // namespace velt
