// Kernels for contractions in which each element of an operand is used for a single result. Other contractions are
// matrix products.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Adds x[p * depth_stride + i] * y[p * depth_stride + i] to sums[i] for each p < depth, in order. Processes n sums,
// rounded up to a multiple of 8.
using multiply_accumulate_kernel = void (*)(float* sums, const float* x, const float* y, size_t depth,
                                            size_t depth_stride, size_t n);
// An operand of several dot products. Term p of dot product i is data[i * row_stride + p * term_stride].
struct strided_operand { const void* data; ptrdiff_t row_stride, term_stride; };
// For each p < depth, in order, adds the product of term p of x and term p of y to sums[i]. Computes one sum after
// another.
using row_dot_products_kernel = void (*)(float* sums, size_t n, strided_operand x, strided_operand y, size_t depth);
using dot_product_kernel = float (*)(const void* x, const void* y, size_t n);
struct type_pair_kernels {
  row_dot_products_kernel add_row_dot_products;
  dot_product_kernel dot_product;
};
struct contraction_kernels {
  // multiply_accumulate_fp16 rounds to fp16 after each addition
  multiply_accumulate_kernel multiply_accumulate, multiply_accumulate_fp16;
  type_pair_kernels for_types[3][3];                           // indexed by the types of x and y: fp32, fp16, bf16
};

VELT_BUILDS(contraction_kernels, contraction_table);

}  // namespace velt
