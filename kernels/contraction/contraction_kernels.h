// Sums of results that share no factor; those that do are matrix products.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// sums[i] = sums[i] + x[p * step + i] * y[p * step + i] for every p in order; n counts in eights.
using add_products_kernel = void (*)(float* sums, const float* x, const float* y, size_t depth, size_t step, size_t n);
// One result: sum + x[p * x_step] * y[p * y_step] for every p in order.
using add_in_order_kernel = float (*)(float sum, const void* x, ptrdiff_t x_step, const void* y, ptrdiff_t y_step,
                                      size_t n);
using dot_product_kernel = float (*)(const void* x, const void* y, size_t n);
struct pair_kernels {
  add_in_order_kernel add_in_order;
  dot_product_kernel dot_product;
};
struct contraction_kernels {
  add_products_kernel add_products, add_half_products;         // the second rounds every sum to fp16
  pair_kernels of[3][3];                                       // for x and y of these
};

namespace sse { extern const contraction_kernels contraction_table; }
namespace avx { extern const contraction_kernels contraction_table; }
namespace avx512 { extern const contraction_kernels contraction_table; }
inline constexpr builds contraction_table{sse::contraction_table, avx::contraction_table, avx512::contraction_table};

}  // namespace velt
