// Multiplies a block-sparse fp16 matrix by an fp32 vector. Only blocks with nonzero values are stored.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

inline constexpr size_t values_per_block = 16;  // number of values in a block: 4 x 4, column by column, or 16 x 1

// A matrix in block compressed sparse row (BSR) format. Block row i consists of the blocks row_offsets[i] up to
// row_offsets[i + 1] - 1. Block k is in block column column_indices[k].
struct block_rows {
  const uint32_t* row_offsets;
  const uint16_t* column_indices;
  const half* values;
};

struct block_matrix_kernels {
  // Multiplies `row_count` block rows by x, and stores the products in y. Products of even and odd blocks are
  // accumulated in separate sums, which are added at the end. If the number of blocks is odd, the last block is added
  // after that.
  using multiply_function = void(const block_rows& matrix, size_t row_count, const float* x, float* y);
  multiply_function *multiply_4x4_blocks, *multiply_16x1_blocks;
};

VELT_BUILDS(block_matrix_kernels, block_matrix_table);

}  // namespace velt
