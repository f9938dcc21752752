// 3-bit weights in the layout that the VXA, a matrix accelerator of some devices, reads. Weights are indices into
// lookup tables of eight bf16 values. Each block of the N x K matrix has its own table.
//
//   tables    [K block][N block], then 48 zero bytes
//   indices   from the next multiple of 256 bytes on: for every 512 columns (N), 3K / 4 rows with 4 bits per index. The
//             upper bits of three rows contain the indices of a fourth one.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

struct three_bit_matrix {
  VELTDataType type = 0, compute_type = 0;       // `type` must be bf16, `compute_type` fp32
  uint64_t n = 0, k = 0;
  uint64_t n_block = 0, k_block = 0;             // size of the blocks of weights that have a lookup table each
  bool operator==(const three_bit_matrix&) const = default;
};

// Whether the target has a matrix accelerator (VXA) that supports 3-bit weights, and the matrix has suitable types and
// sizes.
bool three_bit_lut_matvec_eligible(const three_bit_matrix& matrix, int32_t target);

// Return the size in bytes of the packed indices, and that of the packed lookup tables. Return -1 after logging an
// error for unsupported types, if the matrix can't be divided into blocks, or if K isn't a multiple of 4.
int64_t three_bit_lut_matvec_indices_size(const three_bit_matrix& matrix);
int64_t three_bit_lut_matvec_lut_size(const three_bit_matrix& matrix);
// Returns the size in bytes of the kernel's workspace, or -1 for unsupported types and for blocks of size 0.
int64_t three_bit_lut_matvec_scratch_size(const three_bit_matrix& matrix);

// Pack the lookup tables and the indices of 3-bit weights, as a model stores them. The tables of the model have the
// order [N block][K block]. `indices` has N rows of K indices with 3 bits each, and N must be a multiple of 4. Return
// 0, or -1 after logging an error.
int three_bit_lut_matvec_pack_lut(const three_bit_matrix& matrix, const std::byte* tables, std::byte* packed);
int three_bit_lut_matvec_pack_indices(const three_bit_matrix& matrix, const std::byte* indices, std::byte* packed);

}  // namespace velt
