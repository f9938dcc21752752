// Algorithms for matrix products of any size. They split k into blocks, and add the sum of each block to C.
#pragma once

#include "kernels/gemm/product_algorithms.h"

namespace velt {

// Maximum size of a tile of C if A is packed, and maximum number of its rows if A is read in place.
inline constexpr size_t max_packed_rows = 1024, max_packed_columns = 2048, max_unpacked_rows = 4096;

// Whether only the rows of A are contiguous, or A is a single contiguous row.
bool is_a_row_major(const gemm_product&);

// Packs the rows of A. Supports all products.
void multiply_packed(const gemm_product&);

// Reads A in place, and multiplies it by fewer than 8 columns. Either the rows or the columns of A are contiguous.
bool can_multiply_few_columns(const gemm_product&);
void multiply_few_columns(const gemm_product&);

// Computes the transposed product, C^T = B^T * A^T. The rows of A are the columns of A^T, so they are read in place.
// Only the few columns of B are packed.
bool can_multiply_transposed(const gemm_product&);
void multiply_transposed(const gemm_product&);

}  // namespace velt
