// Products of two tensors, summed over some of their dimensions: contractions, einsum, dot products.
#pragma once

#include "foundation/loop_nest.h"

#include <velt/types.h>

#include <optional>

namespace velt {

// Which dimensions make a matrix of each factor: `row` and `column` are places in `kept`, the first of a dimension that
// only one factor has, the second of one that only the other has; `inner` is a place in `summed`. Results are
// neighbours along the rows.
struct contraction_matrices {
  size_t row = 0, column = 0, inner = 0;
  bool is_layer = false;                     // the one column is that of a fully connected layer, if nothing adds to it
};

// out = alpha * (sum of a * b) + (accumulate ? out : 0) for every position of `kept`. Elements are fp32, fp16 or
// bf16 in any mix.
//
// A sum is fp32, begins with 0 and follows `summed`, dimension 0 fastest; from 2^16 positions on, a new one begins now
// and then, and all are added up. The result is rounded once. With `matrices`, sums have the order of `gemm` or
// `fully_connected` instead.
//
// Positions of `kept` that don't move the output add to one element. They are a single sum, but for fp32 with long sums
// and for `half_sums`, where each has a result of its own that is added to the others.
struct contraction_terms {
  loop_nest<3> kept;                         // strides of out, a and b; the run is 1
  loop_nest<2, 16> summed;                   // strides of a and b; without dimensions it is one product
  VELTDataType out_type = 0, a_type = 0, b_type = 0;
  float alpha = 1;
  bool accumulate = false;
  bool half_sums = false;                    // alpha, and the sum after every addition, are rounded to fp16
  std::optional<contraction_matrices> matrices;
};

// Uses up to `threads` threads, 0 for all cores; results do not depend on them. 0; -1 for another type, or, with a
// message, for no memory.
int contract(contraction_terms&& terms, void* out, const void* a, const void* b, size_t threads = 0);
inline int contract(const contraction_terms& terms, void* out, const void* a, const void* b, size_t threads = 0) {
  return contract(contraction_terms(terms), out, a, b, threads);
}

// The sum of n products of neighbouring elements, of the same types. Eight sums of every eighth product are joined in
// a fixed order; the last n mod 8 products follow. After each 2^20 products the next sum begins, since long ones would
// stop growing. NaN for another type.
float dot_product(size_t n, VELTDataType a_type, const void* a, VELTDataType b_type, const void* b);

}  // namespace velt
