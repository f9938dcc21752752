// The fully connected layer whose weights the caller holds as a matrix of blocks.
#pragma once

#include "foundation/filter.h"
#include "kernels/sparse_weights/block_matrix.h"

#include <velt/sparse.h>

namespace velt {

// Calls change nothing here, so one filter may run on many threads.
struct block_sparse_filter : filter_record {
  sparse_fully_connected_layer_parameters layer;
  filter_parameters parameters;
  half* transposed_blocks;                   // 4 x 4 blocks column by column; null for others, which are read in place

  size_t block_row_count() const { return layer.weights.rows / layer.weights.block_rows; }
};

extern const filter_family block_sparse_family;

// Null, with a message, for a layer that is not sound.
block_sparse_filter* create_block_sparse_filter(const sparse_fully_connected_layer_parameters& layer,
                                                const filter_parameters* parameters);

}  // namespace velt
