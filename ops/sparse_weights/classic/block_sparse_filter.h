// A fully connected layer whose weight matrix only stores blocks that aren't 0. The caller owns this matrix.
#pragma once

#include "foundation/filter.h"
#include "kernels/sparse_weights/block_matrix.h"

#include <velt/sparse.h>

namespace velt {

// The data of a fully connected layer with block-sparse weights. Calls don't modify it, so several threads can use the
// same layer.
struct block_sparse_filter : filter_record {
  sparse_fully_connected_layer_parameters layer;
  filter_parameters parameters;
  // A copy of the weights in which each block of 4 x 4 weights is stored column by column instead of row by row. This
  // is null for 16 x 1 blocks, which need no copy.
  half* transposed_blocks;

  size_t block_row_count() const { return layer.weights.rows / layer.weights.block_rows; }
};

extern const filter_functions block_sparse_family;

// Creates a layer with block-sparse weights. Logs an error and returns null if the layer is invalid or an allocation
// fails.
block_sparse_filter* create_block_sparse_filter(const sparse_fully_connected_layer_parameters& layer,
                                                const filter_parameters* parameters);

}  // namespace velt
