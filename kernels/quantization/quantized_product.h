// Products with weights that stay in 8 bits.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// y[m][n] = sum over k of x[m][k] * (codes[n][k] - zero[n]) * scale[n], + bias[n] where there is one. Rows follow each
// other. The scaled weights, the products and the sums are fp32; a sum is rounded once.
struct quantized_product {
  size_t rows, neurons, inner;
  const half* x;
  const int8_t *codes, *zero;
  const half *scale, *bias;
  half* y;
};

// On up to `threads` threads, 0 for all; the result is the same for any number.
void multiply(const quantized_product& product, size_t threads);

// Neurons `first` to `last`. With memory for the weights of `neurons_per_tile` these are decoded once for all rows,
// without it wherever they are read.
inline constexpr size_t neurons_per_tile = 4;
using quantized_product_kernel = void (*)(const quantized_product&, size_t first, size_t last, float* scratch);
VELT_BUILDS(quantized_product_kernel, multiply_quantized);

}  // namespace velt
