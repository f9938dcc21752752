// Decompresses palettized and sparse tensors.
#pragma once

#include "kernels/quantization/blocked_loop_nest.h"

namespace velt {

// Replaces indices of 1 to 8 bits by the entries of a palette. `table` has the sizes [blocks along each dimension...,
// 2^bits, V]: a palette for each block of indices, whose entries are V elements along the last dimension of `out`. If
// `table` has one dimension, it is used for all indices, which are then a packed stream of bits in a tensor of bytes.
//
// Returns 0, or -1 without writing anything if data is missing, a type isn't supported or sizes don't match. Uses only
// the calling thread, like `expand_sparse`.
int depalettize(const view& out, const view& indices, const view& table);

// Returns views of such a stream and its table in the general form, in which the indices have the sizes of `out`.
// Returns nullopt if sizes don't match.
struct palettized_tensor {
  view indices, table;
};
std::optional<palettized_tensor> view_as_palettized(const view& out, const view& stream, const view& table);

// Writes the next value for each bit of the mask that is set, and 0 for all others. Elements have 4 bits or whole
// bytes, and all operands are contiguous. Returns 0 or -1 like `depalettize`, and also -1 if there are fewer values
// than set bits.
int expand_sparse(const view& out, const view& values, const void* mask, size_t mask_bytes);

// A matrix of packed codes of up to 8 bits. The row stride is counted in codes.
struct code_matrix {
  unsigned bits = 0;
  size_t rows = 0, columns = 0, row_stride = 0;
  bool operator==(const code_matrix&) const = default;
};
// Transposes the matrix. The row stride of the result is counted in codes. Its padding is set to 0.
void transpose_codes(const code_matrix& matrix, const void* codes, size_t result_row_stride, void* result);

// Returns the number of set bits among the first n.
size_t count_set_bits(const uint8_t* mask, size_t n);

}  // namespace velt
