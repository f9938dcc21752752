// The product of a few vectors and a matrix of quantized weights, which are dequantized in registers. Products are
// added one by one, in the order of the matrix's rows, as by `packed_matrix`.
#pragma once

#include "foundation/kernel_builds.h"

#include <bit>
#include <cstddef>
#include <cstdint>

namespace velt {

// The values of 4-bit codes: integers, or a palette.
struct nibble_table {
  alignas(64) float values[16] = {};
  uint8_t value_bytes[4][16] = {};           // [k][code]: byte k of a value, for builds that can only look up bytes

  nibble_table() = default;
  explicit nibble_table(const float (&code_values)[16]) {
    for (size_t code = 0; code < 16; ++code) {
      values[code] = code_values[code];
      const auto value_bits = std::bit_cast<uint32_t>(code_values[code]);
      for (size_t k = 0; k < 4; ++k) value_bytes[k][code] = static_cast<uint8_t>(value_bits >> 8 * k);
    }
  }
};

// Arguments for computing sums[j * sums_stride + i] += x[j * x_stride + p] * weight(p, i), for all rows p and columns i
// of the weights, and all vectors j. Rows of codes are `codes_stride` bytes apart. In each, 4-bit codes begin with the
// lower half of the first byte.
//
// A weight is (value of its code - zero_points[i]) * scales[i], or an entry of a palette. Eight columns are processed
// at a time, so `scales`, `zero_points` and the sums of a vector need padding up to a multiple of 8.
struct compressed_outer_products {
  const void* codes = nullptr;
  size_t codes_stride = 0, row_count = 0, column_count = 0;
  const float *scales = nullptr, *zero_points = nullptr;     // no zero points: null
  const nibble_table* nibbles = nullptr;     // for 4-bit codes and palette indices
  const float* x = nullptr;
  size_t x_stride = 0, vector_count = 0;
  float* sums = nullptr;
  size_t sums_stride = 0;
};
struct compressed_outer_product_kernels {
  using kernel = void (*)(const compressed_outer_products&);
  struct code_kernels { kernel int8_codes, uint8_codes, nibbles; };
  code_kernels fp32, fp16;                   // the type to which weights are rounded before they are multiplied
  kernel palette_indices;                    // of 4 bits
  // How many products of a vector and fp32 weights take less time than dequantizing these weights first.
  size_t max_fast_products;
};
VELT_BUILDS(compressed_outer_product_kernels, compressed_outer_product_table);

}  // namespace velt
