// Weights of 4 bits in the form that the VXA of devices reads. A row of the K x N matrix is cut into groups of 128
// neighbouring columns; each group has an offset and a scale, and a weight is offset + code * scale.
//
//   order of groups   blocks of 512 or 1024 columns; in a block its rows, in a row its groups
//   codes             64 bytes a group in this order, an even column in the low half of its byte
//   table             chunks of 16 groups (fp32) or 32 groups (others): all offsets, then all scales. Where zero
//                     points are left out, scales only. With 32 groups, a chunk's places are interleaved, and every
//                     block of columns begins a new chunk.
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <cstdint>

namespace velt {

struct int4_matrix {
  static constexpr uint64_t group = 128;
  uint64_t n = 0, k = 0;                       // n is a multiple of the group
  uint64_t block = 1024;
  bool operator==(const int4_matrix&) const = default;
  uint64_t code_bytes() const { return n * k / 2; }
  // Groups that a table makes room for.
  uint64_t table_groups() const;
};

// Codes, offsets and scales of fp32, fp16 or bf16 weights, whose rows are `row_stride` elements apart. The table has
// elements of their type; fp32 weights lie in blocks of 1024 columns whatever the matrix says.
void quantize_to_int4(VELTDataType type, int4_matrix matrix, const void* weights, size_t row_stride, std::byte* codes,
                      std::byte* table);

// Codes that a model stores as rows of N, or transposed as rows of K that each begin with a byte.
void pack_int4_codes(const int4_matrix& matrix, bool transposed, const std::byte* stored, std::byte* codes);

// What a model stores beside its codes: a scale and perhaps a zero point for every row and group; transposed, for every
// group and row.
struct int4_scales {
  VELTDataType type = 0;                       // fp32, fp16, bf16; or of 8 bits: scales that are codes themselves
  const void *scales = nullptr, *zero_points = nullptr;
  bool transposed = false;
  bool offsets_are_products = false;           // the table's offset is -(zero point * scale), else the zero point
};
void pack_int4_table(const int4_matrix& matrix, const int4_scales& stored, std::byte* table);

// Another form for bf16 weights, with N a multiple of 256 and K of 8: tiles of up to 256 rows by 512 columns, which
// share an offset and a scale for each 128 columns. The tables of all tiles come first, then codes from the next
// multiple of 256 bytes on.
uint64_t int4_tile_table_bytes(uint64_t n, uint64_t k);
void quantize_to_int4_tiles(const void* weights, size_t row_stride, uint64_t n, uint64_t k, std::byte* tables);

}  // namespace velt
