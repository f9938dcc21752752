// The matrix-vector product (GEMV) y = a * x + bias for a matrix of 8-bit quantized values (codes), which are
// dequantized on the way. Products are added in the same order as by `gemm`.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/view.h"
#include "kernels/quantization/code_scales.h"

namespace velt {

// Computes the product on the calling thread.
//   - codes: int8 or uint8, row-major, read in place. The numbers of rows and columns are multiples of 8.
//   - x, bias: vectors along the first dimension, with any stride. The bias may have no data.
//   - y: a contiguous vector.
// Returns 0, or -1 with y unchanged: for other operands, and if `can_multiply_codes` is false for the scales.
int dequantizing_gemv(const view& codes, const weight_scales& scales, const view& x, const view& y, const view& bias);

struct gemv_args {
  const void* codes = nullptr;
  ptrdiff_t row_stride = 0;                  // in elements
  size_t rows = 0, depth = 0;                // multiples of 8
  const float* x = nullptr;
  float* sums = nullptr;                     // one for each row
};
struct dequantizing_gemv_kernels {
  void (*multiply[2])(const gemv_args&, const weight_scales&);     // int8, uint8
};
VELT_BUILDS(dequantizing_gemv_kernels, dequantizing_gemv_table);

}  // namespace velt
