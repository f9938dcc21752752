// 4-bit weights in the layout that the VXA, a matrix accelerator of some devices, reads. The rows of the K x N matrix
// are split into groups of 128 contiguous columns. Each group has an offset and a scale, and a weight is offset + code
// * scale.
//
//   order of groups   [column block][row][group], where a column block has 512 or 1024 columns
//   codes             64 bytes for each group, in this order; even columns in the lower half of a byte
//   table             chunks of 16 groups (fp32) or 32 groups (other types), each with all offsets and then all scales;
//                     without zero points, only scales. In chunks of 32 groups, the entries are interleaved, and each
//                     column block begins with a new chunk.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

struct int4_matrix {
  static constexpr uint64_t group_size = 128;
  uint64_t n = 0, k = 0;                       // n is a multiple of group_size
  uint64_t block_columns = 1024;
  bool operator==(const int4_matrix&) const = default;
  uint64_t code_bytes() const { return n * k / 2; }
  // Returns the number of groups that the table has entries for, including padding.
  uint64_t table_groups() const;
};

// Quantizes fp32, fp16 or bf16 weights to 4 bits. Stores the codes, and a table of offsets and scales that has the type
// of the weights. `row_stride` is in elements. fp32 weights always have blocks of 1024 columns, whatever `matrix` says.
void quantize_to_int4(VELTDataType type, int4_matrix matrix, const void* weights, size_t row_stride, std::byte* codes,
                      std::byte* table);

// Packs weights that the model has already quantized to 4 bits. The model stores them as K rows of N codes or, if
// `transposed`, as N rows of K codes. Each row begins at a byte boundary.
void pack_int4_codes(const int4_matrix& matrix, bool transposed, const std::byte* model_codes, std::byte* codes);

// The scales and optional zero points of weights that the model has quantized. Their order is [row][group] or, if
// `transposed`, [group][row].
struct int4_scales {
  VELTDataType type = 0;                       // fp32, fp16 or bf16; for quantized scales, an 8-bit type
  const void *scales = nullptr, *zero_points = nullptr;
  bool transposed = false;
  bool are_offsets_scaled = false;             // store offsets -(zero point * scale) instead of zero points
};
void pack_int4_table(const int4_matrix& matrix, const int4_scales& model_scales, std::byte* table);

// A second layout of 4-bit weights, for bf16 weights where N is a multiple of 256 and K a multiple of 8. The matrix is
// split into tiles of up to 256 rows and 512 columns. Every 128 columns of a tile share an offset and a scale. The
// offsets and scales of all tiles are stored first, and then the codes, aligned to 256 bytes.
uint64_t int4_tile_table_bytes(uint64_t n, uint64_t k);
void quantize_to_int4_tiles(const void* weights, size_t row_stride, uint64_t n, uint64_t k, std::byte* tables);

}  // namespace velt
