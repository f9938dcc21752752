// The matrix-vector product (GEMV) y = a * x + bias, where `a` is a matrix of quantized weights. The weights are
// dequantized in registers. Products are added in the same order as by `gemm`.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/view.h"
#include "kernels/quantization/code_scales.h"

namespace velt {

// Computes y = weights * x + bias on the calling thread.
// - weights: int8 or uint8, with contiguous rows, read in place. The numbers of rows and columns are multiples of 8. If
//   `scales.code_values` isn't null, the weights are packed 4-bit codes, whose row stride is in bytes.
// - x, bias: vectors along the first dimension, with any stride. A bias without data is omitted.
// - y: a contiguous vector.
//
// Returns 0 on success. Returns -1 without writing y if an operand or the scales aren't supported. For example, scales
// are rejected if a dequantized weight could overflow (see `can_multiply_codes`).
int dequantizing_gemv(const view& weights, const weight_scales& scales, const view& x, const view& y, const view& bias);

struct dequantizing_gemv_args {
  const void* weights = nullptr;
  ptrdiff_t row_stride = 0;                  // stride of `weights`, in elements
  size_t rows = 0, columns = 0;              // size of `weights`: multiples of 8
  const float* x = nullptr;
  float* sums = nullptr;                     // one sum for each row
};
struct dequantizing_gemv_kernels {
  void (*multiply_int8)(const dequantizing_gemv_args&, const weight_scales&);
  void (*multiply_uint8)(const dequantizing_gemv_args&, const weight_scales&);
  // For packed 4-bit codes. `row_stride` is in bytes.
  void (*multiply_nibbles)(const dequantizing_gemv_args&, const weight_scales&);
};
VELT_BUILDS(dequantizing_gemv_kernels, dequantizing_gemv_table);

}  // namespace velt
