// Sums where no two results have a factor in common; the others are matrix products.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// sums[i] = sums[i] + x[p * step + i] * y[p * step + i] for every p in order; n counts in eights.
using add_products_kernel = void (*)(float* sums, const float* x, const float* y, size_t depth, size_t step, size_t n);
// One factor of some sums: that of sum i has its value p at data[i * row + p * step].
struct strided_factor { const void* data; ptrdiff_t row, step; };
// sums[i] = sums[i] + x(i, p) * y(i, p) for every p in order, one sum after the other.
using add_in_order_kernel = void (*)(float* sums, size_t n, strided_factor x, strided_factor y, size_t depth);
using dot_product_kernel = float (*)(const void* x, const void* y, size_t n);
struct pair_kernels {
  add_in_order_kernel add_in_order;
  dot_product_kernel dot_product;
};
struct contraction_kernels {
  add_products_kernel multiply_accumulate, add_half_products;         // the second rounds every sum to fp16
  pair_kernels of[3][3];                                       // for x and y of these
};

VELT_BUILDS(contraction_kernels, contraction_table);

}  // namespace velt
