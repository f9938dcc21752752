// The product of a matrix of codes with a single column, y = a * x + bias, as `gemm` computes it: sums have the same
// order.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/view.h"
#include "kernels/quantization/code_factors.h"

namespace velt {

// The rows of `codes`, int8 or uint8, have neighbouring elements and are read where they lie; they are a multiple of 8,
// and so are their elements. x and bias are walked along their first dimension, the elements of y are neighbours; the
// bias may have no data. Works on the calling thread. Answers 0, or -1 with y untouched: for other operands, and where
// `can_multiply_codes` says so.
int dequantizing_gemv(const view& codes, const weight_scales& scales, const view& x, const view& y, const view& bias);

struct gemv_args {
  const void* codes = nullptr;
  ptrdiff_t row_stride = 0;                  // from one row to the next
  size_t rows = 0, depth = 0;                // multiples of 8
  const float* x = nullptr;
  float* sums = nullptr;                     // one of each row
};
struct dequantizing_gemv_kernels {
  void (*multiply[2])(const gemv_args&, const weight_scales&);     // int8, uint8
};
VELT_BUILDS(dequantizing_gemv_kernels, dequantizing_gemv_table);

}  // namespace velt
