// Tensors that were stored in fewer elements.
#pragma once

#include "kernels/quantization/block_walk.h"

namespace velt {

// The entries of a table at indices of 1 to 8 bits. The table has sizes [blocks of each dimension..., 2^bits, V]:
// an entry is V elements, which lie along the last dimension of the result. A table of one dimension serves all
// indices, which then are a stream of bits in bytes. 0; -1, and nothing written, without data, for other types, and for
// sizes that don't fit each other. Both functions work on the calling thread.
int depalettize(const view& out, const view& indices, const view& table);

// The operands of such a stream as those of a tensor whose indices have its sizes. Nothing where they don't fit.
struct palettized_tensor {
  view indices, table;
};
std::optional<palettized_tensor> view_as_palettized(const view& out, const view& stream, const view& table);

// The values in their order wherever a bit of the mask is set, and elsewhere 0. Elements have 4 bits or whole bytes,
// and all operands are packed. `mask_bytes` says how many bits there are. -1, as above, also for fewer values than
// bits.
int expand_sparse(const view& out, const view& values, const void* mask, size_t mask_bytes);

// Codes of up to 8 bits as a matrix, whose rows are `row` codes apart.
struct code_matrix {
  unsigned bits = 0;
  size_t rows = 0, columns = 0, row = 0;
  bool operator==(const code_matrix&) const = default;
};
// Code (i, j) becomes (j, i) of a matrix whose rows are `row` codes apart, with codes 0 between them.
void transpose_codes(const code_matrix& matrix, const void* codes, size_t result_row, void* result);

// Among the first n bits of a mask.
size_t count_set_bits(const uint8_t* mask, size_t n);

}  // namespace velt
