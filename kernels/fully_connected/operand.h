// Matrices with elements of any type, and their conversion to fp32.
#pragma once

#include "kernels/conversion/conversion.h"
#include "kernels/gemm/matrix.h"

namespace velt {

// A table with the values of all possible elements. It is used for palette indices and for integers of less than 8
// bits.
struct value_table {
  // Number of bits of an element; 0 if the type needs no table or can't be read.
  unsigned bits = 0;
  float values[256];

  value_table() = default;
  // If `is_unscaled` is set, the values of integers aren't changed by data_scale and data_bias.
  value_table(const view& tensor, bool is_unscaled);
  static bool is_used_for(VELTDataType type) { return element_bits(type) < 8 || is_indexed(type); }
  static bool is_subbyte_integer(VELTDataType type);

  float read_element(const char* data, size_t index) const {
    const unsigned byte = static_cast<uint8_t>(data[index * bits / 8]);
    return values[byte >> (index * bits % 8) & ((1u << bits) - 1)];
  }
  // Converts n contiguous elements to fp32, beginning with element `first`.
  void convert_elements(const char* data, size_t first, size_t n, float* out) const;

 private:
  void read_palette(const view& tensor, bool is_unscaled);
  void list_integers(const view& tensor, bool is_unscaled);
};

// Whether a tensor can be converted to fp32. Elements of 3 or 6 bits aren't supported, because they cross byte
// boundaries.
bool is_readable(const view& tensor);

struct operand : matrix {
  VELTDataType data_type = 0;
  quantization quantized;
  const value_table* table = nullptr;

  operand(const view& v, ptrdiff_t row_stride, ptrdiff_t column_stride)
      : matrix(v, row_stride, column_stride), data_type(v.data_type), quantized{v.data_scale, v.data_bias} {}
  bool is_float() const { return !table && is_gemm_float(type_index); }
  bool is_readable() const {
    return is_float() || (table ? table->bits != 0 : element_size > 0 && find_element_info(data_type));
  }
};

// Converts a tile of an operand to fp32 in `buffer`. The result is packed, and row- or column-major like the operand.
// Returns a matrix whose element (0, 0) is the first element of the tile.
matrix convert_tile_to_fp32(const operand& source, const matrix_tile& tile, float* buffer);

}  // namespace velt
