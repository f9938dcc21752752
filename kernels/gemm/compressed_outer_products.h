// The product of a few vectors and a matrix of 8-bit quantized weights, which are dequantized in registers. Products are
// added one by one, in the order of the matrix's rows, as by `packed_matrix`.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Arguments for computing sums[j * sums_stride + i] += x[j * x_stride + p] * weight(p, i), for all rows p and columns i
// of the weights, and all vectors j. A weight is (codes[p * codes_stride + i] - zero_points[i]) * scales[i].
//
// Eight columns are processed at a time, so `scales`, `zero_points` and the sums of a vector need padding up to a
// multiple of 8.
struct compressed_outer_products {
  const void* codes = nullptr;
  size_t codes_stride = 0, row_count = 0, column_count = 0;
  const float *scales = nullptr, *zero_points = nullptr;     // no zero points: null
  const float* x = nullptr;
  size_t x_stride = 0, vector_count = 0;
  float* sums = nullptr;
  size_t sums_stride = 0;
};
struct compressed_outer_product_kernels {
  void (*accumulate_int8)(const compressed_outer_products&);
  void (*accumulate_uint8)(const compressed_outer_products&);
  void (*accumulate_fp32)(const compressed_outer_products&);  // for weights without scales
};
VELT_BUILDS(compressed_outer_product_kernels, compressed_outer_product_table);

}  // namespace velt
