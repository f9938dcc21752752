// Decompresses palettized and sparse tensors.
#pragma once

#include "kernels/quantization/block_walk.h"

namespace velt {

// Replaces indices of 1 to 8 bits by the entries of a palette. `table` has the sizes [blocks along each dimension...,
// 2^bits, V]: a palette for each block of indices, whose entries are V elements along the last dimension of `out`. If
// `table` has one dimension, it serves all indices, and these are a packed stream of bits in a tensor of bytes.
// Returns 0, or -1 without writing anything if data is missing, a type isn't supported or sizes don't match.
// Runs on the calling thread, as `expand_sparse` does.
int depalettize(const view& out, const view& indices, const view& table);

// Returns views of such a stream and its table in the general form: the indices get the sizes of `out`. Nothing if the
// sizes don't match.
struct palettized_tensor {
  view indices, table;
};
std::optional<palettized_tensor> view_as_palettized(const view& out, const view& stream, const view& table);

// Writes the next value wherever a bit of the mask is set, and 0 elsewhere. Elements have 4 bits or whole bytes, and
// all operands are contiguous. Returns 0 or -1 as above, -1 also if there are fewer values than set bits.
int expand_sparse(const view& out, const view& values, const void* mask, size_t mask_bytes);

// A matrix of packed codes of up to 8 bits. `row` is the stride from one row to the next, in codes.
struct code_matrix {
  unsigned bits = 0;
  size_t rows = 0, columns = 0, row = 0;
  bool operator==(const code_matrix&) const = default;
};
// Transposes the matrix. `result_row` is the row stride of the result, in codes; its padding is 0.
void transpose_codes(const code_matrix& matrix, const void* codes, size_t result_row, void* result);

// Counts the set bits among the first n.
size_t count_set_bits(const uint8_t* mask, size_t n);

}  // namespace velt
