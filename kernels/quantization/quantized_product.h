// Matrix products with int8 weights, which are dequantized in the kernel.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Computes y[m][n] = sum over k of x[m][k] * (codes[n][k] - zero[n]) * scale[n], + bias[n] unless `bias` is null.
// Matrices are contiguous. Dequantized weights, products and sums are fp32. Only the result is rounded to fp16.
struct quantized_product {
  size_t rows, neurons, inner;
  const half* x;
  const int8_t *codes, *zero;
  const half *scale, *bias;
  half* y;
};

// Uses up to `threads` threads, 0 for all. Results don't depend on their number.
void multiply(const quantized_product& product, size_t threads);

// Computes the neurons [first, last). `scratch` has space for the fp32 weights of `neurons_per_tile` neurons, which are
// then dequantized once for all rows. If it is null, they are dequantized whenever they are read.
inline constexpr size_t neurons_per_tile = 4;
using quantized_product_kernel = void (*)(const quantized_product&, size_t first, size_t last, float* scratch);
VELT_BUILDS(quantized_product_kernel, multiply_quantized);

}  // namespace velt
