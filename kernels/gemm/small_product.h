// Algorithms for small matrix products, for which packing the operands would take longer than it saves. The functions
// that compute a product require that the function before them returns true.
#pragma once

#include "kernels/gemm/product_algorithms.h"

namespace velt {

// Whether k fits into a single block, and the kernels can read both operands in place: as contiguous fp32 columns.
bool can_multiply_in_place(const gemm_product&);
// Multiplies all rows of A by a few columns of B at a time. This is fast if A stays in L1 meanwhile.
void multiply_in_place(const gemm_product&);
// Multiplies chunks of the rows of A, which stay in L1, by all columns.
void multiply_row_chunks(const gemm_product&);
inline constexpr size_t max_l1_elements = 1 << 12;     // maximum size of A, or of a chunk, that stays in L1

// Whether k and m are so small that packing takes longer than it saves, for any strides and element types.
bool has_small_k(const gemm_product&);
void multiply_small_k(const gemm_product&);

// Whether `gemm_product::in_order` is set. `can_add_in_order` has checked that k is small, and all operands are fp32.
bool needs_order_of_k(const gemm_product&);
void multiply_in_order(const gemm_product&);

}  // namespace velt
