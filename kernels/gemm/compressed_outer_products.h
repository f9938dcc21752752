// The product of a few vectors and a matrix of quantized weights, which are dequantized in registers. Products are
// added one by one, in the order of the matrix's rows, as by `packed_matrix`.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Arguments for computing sums[j * sums_stride + i] += x[j * x_stride + p] * weight(p, i), for all rows p and columns i
// of the weights, and all vectors j. Rows of codes are `codes_stride` bytes apart. In each, 4-bit codes begin with the
// lower half of the first byte.
//
// A weight is (value of its code - zero_points[i]) * scales[i]. Eight columns are processed at a time, so `scales`,
// `zero_points` and the sums of a vector need padding up to a multiple of 8.
struct compressed_outer_products {
  const void* codes = nullptr;
  size_t codes_stride = 0, row_count = 0, column_count = 0;
  const float *scales = nullptr, *zero_points = nullptr;     // no zero points: null
  const float* code_values = nullptr;        // for 4-bit codes: the values that the 16 possible codes stand for
  const float* x = nullptr;
  size_t x_stride = 0, vector_count = 0;
  float* sums = nullptr;
  size_t sums_stride = 0;
};
struct compressed_outer_product_kernels {
  using kernel = void (*)(const compressed_outer_products&);
  struct code_kernels { kernel int8_codes, uint8_codes, nibbles; };
  code_kernels fp32, fp16;                   // the type to which weights are rounded before they are multiplied
  kernel palette_indices;                    // 4-bit codes whose values are the weights, without scales
  // How many products of a vector and fp32 weights take less time than dequantizing these weights first.
  size_t max_fast_products;
};
VELT_BUILDS(compressed_outer_product_kernels, compressed_outer_product_table);

}  // namespace velt
