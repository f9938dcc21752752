// Weights of 3 bits that index tables of eight bf16 values, one table for each block of the matrix, in the form that
// the VXA of devices reads. All sizes are those of the N x K matrix of weights.
//
//   tables    those of all blocks along N for the first block along K, then for the next; 48 zero bytes
//   indices   from the next multiple of 256 bytes on: for each 512 columns (N), 3K / 4 rows of 4 bits an index. The
//             upper bits of three rows hold the indices of a fourth one.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

struct three_bit_matrix {
  VELTDataType type = 0, compute_type = 0;       // bf16, and fp32
  uint64_t n = 0, k = 0;
  uint64_t n_block = 0, k_block = 0;             // of the matrix for each table
  bool operator==(const three_bit_matrix&) const = default;
};

// Whether a target's VXA takes such weights.
bool three_bit_lut_matvec_eligible(const three_bit_matrix& matrix, int32_t target);

// Bytes; -1 after a message for other types, or sizes that are no multiples of the blocks, or K of 4.
int64_t three_bit_lut_matvec_indices_size(const three_bit_matrix& matrix);
int64_t three_bit_lut_matvec_lut_size(const three_bit_matrix& matrix);
// Of the kernel's workspace; -1 for other types, or without blocks.
int64_t three_bit_lut_matvec_scratch_size(const three_bit_matrix& matrix);

// `tables` as models store them: those of all blocks along K for the first block along N, then for the next. `indices`:
// N rows of K, 3 bits each, and N a multiple of 4. Both answer 0, or -1 after a message.
int three_bit_lut_matvec_pack_lut(const three_bit_matrix& matrix, const std::byte* tables, std::byte* packed);
int three_bit_lut_matvec_pack_indices(const three_bit_matrix& matrix, const std::byte* indices, std::byte* packed);

}  // namespace velt
