// Operands of any type: where they lie, and how to read their values.
#pragma once

#include "kernels/conversion/conversion.h"
#include "kernels/gemm/matrix.h"

namespace velt {

// Elements of up to 8 bits that stand for a value each: indices into a table, and integers below 8 bits.
struct element_codes {
  unsigned bits = 0;                                 // 0: the elements are no codes, or cannot be read
  float values[256];

  element_codes() = default;
  // `as_stored`: integers without their data_scale and data_bias.
  element_codes(const view& of, bool as_stored);
  static bool are_used_by(VELTDataType type) { return element_bits(type) < 8 || is_indexed(type); }
  static bool is_small_integer(VELTDataType type);

  float at(const char* data, size_t index) const {
    const unsigned byte = static_cast<uint8_t>(data[index * bits / 8]);
    return values[byte >> (index * bits % 8) & ((1u << bits) - 1)];
  }
  // The values of n neighbours.
  void read(const char* data, size_t first, size_t n, float* out) const;
};

// Whether the values of a tensor can be read: not those of 3 or 6 bits, which cross bytes.
bool is_readable(const view& tensor);

struct operand : matrix {
  VELTDataType data_type = 0;
  quantization quantized;
  const element_codes* codes = nullptr;

  operand(const view& v, ptrdiff_t row_stride, ptrdiff_t column_stride)
      : matrix(v, row_stride, column_stride), data_type(v.data_type), quantized{v.data_scale, v.data_bias} {}
  bool is_float() const { return !codes && is_gemm_float(type_index); }
  bool is_readable() const {
    return is_float() || (codes ? codes->bits != 0 : element_size > 0 && find_element(data_type));
  }
};

// The values of a part of an operand as fp32, packed in `memory`, in lines of neighbours where there are any. The
// part's first element is the result's (0, 0).
matrix read_values(const operand& from, const matrix_tile& part, float* memory);

}  // namespace velt
