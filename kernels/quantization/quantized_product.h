// Multiplies fp16 inputs by int8 weights, which are dequantized in the kernel.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>

namespace velt {

// Arguments for computing y[m][n] = sum over k of x[m][k] * (codes[n][k] - zero_points[n]) * scales[n]. If `bias` isn't
// null, bias[n] is added. Matrices are contiguous. Dequantized weights, products and sums are fp32. Only the result is
// rounded to fp16.
struct quantized_product {
  size_t rows, neurons, inner_size;
  const half* x;
  const int8_t *codes, *zero_points;
  const half *scales, *bias;
  half* y;
};

// Multiplies the inputs by the dequantized weights. `threads` is the maximum number of threads, or 0 for all cores.
// Results don't depend on the number of threads. `neurons` must not be 0.
void compute_quantized_product(const quantized_product& product, size_t threads);

// Kernels compute a range of neurons (rows of weights). `scratch` is a buffer for the fp32 weights of
// `neurons_per_tile` neurons, so that weights are dequantized only once for all input rows. If `scratch` is null,
// weights are dequantized each time they are read.
//
// Kernels multiply each weight that they load by one input row, or by `rows_per_tile` rows.
inline constexpr size_t neurons_per_tile = 4, rows_per_tile = 4;
using quantized_product_kernel = void (*)(const quantized_product&, size_t first_neuron, size_t end_neuron,
                                          float* scratch);
VELT_BUILDS(quantized_product_kernel, multiply_quantized);

}  // namespace velt
