// A fully connected layer with a block-sparse weight matrix, which the caller owns.
#pragma once

#include "foundation/filter.h"
#include "kernels/sparse_weights/block_matrix.h"

#include <velt/sparse.h>

namespace velt {

// Calls don't modify the filter, so several threads can use it at the same time.
struct block_sparse_filter : filter_record {
  sparse_fully_connected_layer_parameters layer;
  filter_parameters parameters;
  half* transposed_blocks;                   // 4 x 4 blocks, converted to column-major; null for 16 x 1 blocks, which
                                             // are read in place

  size_t block_row_count() const { return layer.weights.rows / layer.weights.block_rows; }
};

extern const filter_family block_sparse_family;

// Logs an error and returns null if the layer is invalid or memory is exhausted.
block_sparse_filter* create_block_sparse_filter(const sparse_fully_connected_layer_parameters& layer,
                                                const filter_parameters* parameters);

}  // namespace velt
