// 3-bit weights in the layout that the VXA of devices reads. Weights are indices into lookup tables of eight bf16
// values, one table for each block of the N x K matrix.
//
//   tables    for the first block along K, the tables of all blocks along N, and so on; then 48 zero bytes
//   indices   from the next multiple of 256 bytes on: for every 512 columns (N), 3K / 4 rows with 4 bits per index. The
//             upper bits of three rows contain the indices of a fourth one.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

struct three_bit_matrix {
  VELTDataType type = 0, compute_type = 0;       // must be bf16 and fp32
  uint64_t n = 0, k = 0;
  uint64_t n_block = 0, k_block = 0;             // size of the block that shares a table
  bool operator==(const three_bit_matrix&) const = default;
};

// Whether the VXA of a target supports such weights.
bool three_bit_lut_matvec_eligible(const three_bit_matrix& matrix, int32_t target);

// Return the size in bytes. Return -1 after logging an error for other types, if the matrix can't be divided into
// blocks, or if K isn't a multiple of 4.
int64_t three_bit_lut_matvec_indices_size(const three_bit_matrix& matrix);
int64_t three_bit_lut_matvec_lut_size(const three_bit_matrix& matrix);
// Returns the workspace size of the kernel in bytes, or -1 for other types and without blocks.
int64_t three_bit_lut_matvec_scratch_size(const three_bit_matrix& matrix);

// Pack the tables and indices of a model. `tables` has, for the first block along N, those of all blocks along K, and
// so on. `indices` has N rows of K, with 3 bits each; N is a multiple of 4. Return 0, or -1 after logging an error.
int three_bit_lut_matvec_pack_lut(const three_bit_matrix& matrix, const std::byte* tables, std::byte* packed);
int three_bit_lut_matvec_pack_indices(const three_bit_matrix& matrix, const std::byte* indices, std::byte* packed);

}  // namespace velt
