// Functions for both the forward and the backward pass of the multi-head attention layer.
#pragma once

#include "foundation/loop_nest.h"
#include "ops/attention/classic/attention_filter.h"

#include <array>

namespace velt {

// The maximum number of queries that are processed at a time. With dropout, all queries of a head are processed
// together.
inline constexpr size_t max_queries_per_chunk = 128;

// The tensors in the cache that a forward pass fills for the backward pass. Tensors that don't fit into the cache are
// omitted, but smaller ones after them are included.
struct attention_cache {
  std::array<std::byte*, attention_tensor_count> data{};     // null: the tensor is omitted
  size_t bytes = 0;                                      // total size of the included tensors
  size_t workspace_bytes;                                // size that callers must provide besides the cache

  attention_cache(const multihead_attention_filter& filter, size_t batch_size, std::byte* base, size_t capacity);
};

// --- Matrices --------------------------------------------------------------------------------------------------------

// Returns matrix `i` of a tensor with three dimensions.
view matrix_slice(const view& tensor, size_t i);
// Returns all matrices of a tensor with three dimensions as a single matrix, side by side. The matrices must be
// adjacent in memory.
view merged_matrices(const view& tensor);
// Returns the matrix of a head in a tensor, or in the gradient of this tensor. The matrices of all heads are contiguous
// from `data` on.
view head_matrix(const multihead_attention_filter& filter, attention_tensor tensor, const void* data, VELTDataType type,
                 size_t head);
// Returns a range of rows of a column-major matrix.
view select_rows(view matrix, range rows);

struct matrix_product_options {
  float alpha = 1;
  bool accumulate = false;                               // adds the product to the old values of c
  size_t threads = 1;
};
// Computes c = alpha * a * b for every position of `batch`, whose strides are those of c, a and b. Returns 0, or -1 if
// it fails.
int multiply_matrices(const view& a, const view& b, const view& c, const matrix_product_options& options = {},
                      const loop_nest<3>& batch = {});

// Initializes a matrix with the bias of a head: all elements of column j become element (j, head) of `bias`.
void fill_with_bias(const view& matrix, const view& bias, size_t head);

// Read and write element (i, j) of a matrix with floating-point elements.
float load_element(const view& matrix, size_t i, size_t j);
void store_element(const view& matrix, size_t i, size_t j, float value);

}  // namespace velt
