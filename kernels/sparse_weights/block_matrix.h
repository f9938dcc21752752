// Products of a matrix of small fp16 blocks, most of which are missing, and a vector of floats.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Every block has 16 values: 4 x 4, column by column, or 16 x 1.
inline constexpr size_t values_of_block = 16;

// Blocks offsets[i] to offsets[i + 1] - 1 belong to row i of blocks, and block k to column columns[k] of blocks.
struct block_rows {
  const uint32_t* offsets;
  const uint16_t* columns;
  const half* values;
};

struct block_matrix_kernels {
  // Writes all elements of `count` rows of blocks. Blocks are added in pairs, to two sets of sums, and an odd last one
  // to what these give together.
  using function = void(const block_rows& of, size_t count, const float* x, float* y);
  function *squares, *columns;
};

VELT_BUILDS(block_matrix_kernels, block_matrix_table);

}  // namespace velt
