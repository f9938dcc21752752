// Kernels for contractions in which no two results share an element of an operand. The others are matrix products.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// sums[i] = sums[i] + x[p * depth_stride + i] * y[p * depth_stride + i] for every p < depth in order. n is rounded up
// to a multiple of 8.
using multiply_accumulate_kernel = void (*)(float* sums, const float* x, const float* y, size_t depth,
                                            size_t depth_stride, size_t n);
// An operand of several sums: term p of sum i is data[i * row_stride + p * term_stride].
struct strided_operand { const void* data; ptrdiff_t row_stride, term_stride; };
// sums[i] = sums[i] + x(i, p) * y(i, p) for every p < depth in order, one sum after the other.
using add_in_order_function = void (*)(float* sums, size_t n, strided_operand x, strided_operand y, size_t depth);
using dot_product_kernel = float (*)(const void* x, const void* y, size_t n);
struct type_pair_kernels {
  add_in_order_function add_in_order;
  dot_product_kernel dot_product;
};
struct contraction_kernels {
  // the second rounds to fp16 after every addition
  multiply_accumulate_kernel multiply_accumulate, multiply_accumulate_fp16;
  type_pair_kernels for_types[3][3];                           // for x and y of fp32, fp16 and bf16
};

VELT_BUILDS(contraction_kernels, contraction_table);

}  // namespace velt
