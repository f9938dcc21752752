// Kernels for contractions that aren't matrix products: each result is a sum of its own, which reads its operands in
// place.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// An operand of several sums. Term t in loop l of sum i is data[i * sum_stride + t * term_stride + l * loop_stride].
struct summed_operand {
  const void* data = nullptr;
  ptrdiff_t sum_stride = 0, term_stride = 0, loop_stride = 0;
};
// The terms of a sum: `loop_count` loops of `term_count` terms each.
struct term_loops { size_t term_count, loop_count; };

// How several sums are computed side by side. All methods add the terms in the same order.
enum class sum_method {
  adjacent_elements,       // vectors load the elements of adjacent sums, or copies of an element that all sums share
  transposed_terms,        // vectors load contiguous terms of at least one operand, and transpose them
  single_elements          // any strides
};

constexpr sum_method choose_sum_method(size_t sum_count, const summed_operand& a, const summed_operand& b,
                                       size_t term_count) {
  constexpr size_t vector_length = 8;
  constexpr size_t min_transposed_terms = 4;         // shorter loops are faster element by element (measured)
  const auto is_adjacent_or_shared = [](const summed_operand& x) { return x.sum_stride == 1 || x.sum_stride == 0; };
  const bool varies = a.sum_stride != 0 || b.sum_stride != 0;
  if (sum_count >= vector_length && varies && is_adjacent_or_shared(a) && is_adjacent_or_shared(b))
    return sum_method::adjacent_elements;
  const auto can_load_vectors = [&](const summed_operand& x) {
    return x.term_stride == 1 || is_adjacent_or_shared(x);
  };
  const bool has_contiguous_terms = a.term_stride == 1 || b.term_stride == 1;
  if (term_count >= min_transposed_terms && has_contiguous_terms && can_load_vectors(a) && can_load_vectors(b))
    return sum_method::transposed_terms;
  return sum_method::single_elements;
}

// Adds the products of all terms of a and b to `sum_count` sums. The terms of each sum are added one by one, in order.
using add_products_kernel = void (*)(float* sums, size_t sum_count, const summed_operand& a, const summed_operand& b,
                                     term_loops loops);
using dot_product_kernel = float (*)(const void* x, const void* y, size_t n);
struct type_pair_kernels {
  add_products_kernel add_products;
  dot_product_kernel dot_product;
};
struct contraction_kernels {
  type_pair_kernels for_types[3][3];                           // indexed by the types of a and b: fp32, fp16, bf16
  add_products_kernel add_fp16_products;                       // rounds the sum to fp16 after each addition
};

VELT_BUILDS(contraction_kernels, contraction_table);

}  // namespace velt
