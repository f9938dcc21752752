// Functions that both passes of the multi-head attention layer use.
#pragma once

#include "foundation/loop_nest.h"
#include "ops/attention/classic/attention_filter.h"

#include <array>

namespace velt {

// Number of queries that are processed at a time, if dropout doesn't need all scores of a head.
inline constexpr size_t max_query_chunk = 128;

// The positions of the slots in a cache. Slots that don't fit are omitted, but smaller ones after them are included.
struct attention_cache {
  std::array<std::byte*, attention_slot_count> slot_data{};  // null: omitted
  size_t bytes = 0;                                      // size of the included slots
  size_t workspace;                                      // size of the workspace that callers have to provide in
                                                         // addition

  attention_cache(const multihead_attention_filter& filter, size_t batch_size, std::byte* base, size_t capacity);
};

// --- Matrices --------------------------------------------------------------------------------------------------------

// Return matrix `i` of a tensor with three dimensions, or all matrices side by side as one, if they are adjacent.
view matrix_slice(const view& tensor, size_t i);
view merged_matrices(const view& tensor);
// Returns the matrix of a head in a slot, or its gradient. The matrices of all heads are contiguous from `data` on.
view head_matrix(const multihead_attention_filter& filter, attention_slot slot, const void* data, VELTDataType type,
                 size_t head);
// Returns some rows of a matrix with contiguous columns.
view select_rows(view matrix, range rows);

// Computes c = alpha * a * b for every position of `batch`, whose strides are those of c, a and b. With `accumulate`,
// adds the product to c. Returns 0, or -1 if it fails.
int multiply(const view& a, const view& b, const view& c, float alpha, bool accumulate, const loop_nest<3>& batch = {},
             size_t threads = 1);

// Sets all elements of column j to element (j, head) of the bias.
void fill_with_bias(const view& matrix, const view& bias, size_t head);

float load_element(const view& tensor, size_t i, size_t j);

}  // namespace velt
