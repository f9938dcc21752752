// Decompresses tensors that are stored as palette indices, or as nonzero values with a bit mask.
#pragma once

#include "kernels/quantization/blocked_loop_nest.h"

namespace velt {

// Replaces palette indices of 1 to 8 bits by palette entries. `table` has the sizes [blocks along each dimension...,
// 2^bits, V]. It contains one palette for each block of indices. An entry consists of V elements, which are adjacent
// along the last dimension of `out`.
//
// If `table` has a single dimension, all indices use the same palette. `indices` is then a tensor of bytes that
// contains a packed stream of bits.
//
// Returns 0 on success. Returns -1 and writes nothing if data is missing, a type isn't supported or sizes don't match.
// Runs on the calling thread only.
int depalettize(const view& out, const view& indices, const view& table);

// Describes a packed stream of indices and its palette by two tensors that `depalettize` accepts, where `indices` has
// the sizes of `out`. Returns nullopt if sizes don't match.
struct palettized_tensor {
  view indices, table;
};
std::optional<palettized_tensor> view_as_palettized(const view& out, const view& index_stream, const view& table);

// Decompresses a sparse tensor. Output element i is the next element of `values` if bit i of the mask is set, and
// otherwise 0. Elements have 4 bits or whole bytes. All operands must be contiguous. Returns 0 on success. Returns -1
// and writes nothing if an operand is invalid, or if there are fewer values than set bits. Runs on the calling thread
// only.
int expand_sparse(const view& out, const view& values, const void* mask, size_t mask_bytes);

// A matrix of packed codes of up to 8 bits. `row_stride` is in codes.
struct code_matrix {
  unsigned bits = 0;
  size_t rows = 0, columns = 0, row_stride = 0;
  bool operator==(const code_matrix&) const = default;
};
// Transposes a matrix of codes. `result_row_stride` is in codes. The padding of the result is set to 0.
void transpose_codes(const code_matrix& matrix, const void* codes, size_t result_row_stride, void* result);

// Returns how many of the first n bits are set.
size_t count_set_bits(const uint8_t* mask, size_t n);

}  // namespace velt
