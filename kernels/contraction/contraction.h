// Tensor contractions: products of two tensors, summed over some of their dimensions, as in einsum and dot products.
#pragma once

#include "foundation/loop_nest.h"

#include <velt/types.h>

#include <optional>

namespace velt {

// The dimensions of a contraction that is a matrix product. `row` and `column` are indices in `output_nest`: along
// `row`, only one operand varies, and along `column` only the other. `inner` is an index in `sum_nest`. The output is
// contiguous along `row`.
struct matrix_dimensions {
  size_t row = 0, column = 0, inner = 0;
  bool is_fully_connected = false;           // there is one column, computed by `fully_connected` if possible
};

// Computes out = alpha * (sum of a * b) + (accumulate ? out : 0) for every position of `output_nest`. Elements are
// fp32, fp16 or bf16 in any mix.
//
// A sum is fp32. It begins with 0 and adds the products in the order of `sum_nest`, with dimension 0 as the innermost
// loop. Sums of 2^16 terms or more consist of several partial sums, which are added up. The result is rounded once.
// With `matrix_dims`, terms are added in the order of `gemm` or `fully_connected` instead.
//
// If the output has stride 0 in a dimension of `output_nest`, all positions of the dimension add to the same element.
// Their terms form a single sum, with two exceptions: for fp32 results with sums of 8 terms or more, and with
// `fp16_sums`, each position has its own result, and these are added up.
struct contraction_params {
  loop_nest<3> output_nest;                  // strides of out, a and b; the run length is 1
  loop_nest<2, 16> sum_nest;                 // strides of a and b; without dimensions, a sum has one term
  VELTDataType out_type = 0, a_type = 0, b_type = 0;
  float alpha = 1;
  bool accumulate = false;
  bool fp16_sums = false;                    // alpha, and the sum after every addition, are rounded to fp16
  std::optional<matrix_dimensions> matrix_dims;
};

// Computes a contraction on up to `threads` threads, 0 for all cores; results don't depend on their number. Returns 0,
// or -1 for other element types and, after logging an error, if memory is exhausted.
int contract(contraction_params&& params, void* out, const void* a, const void* b, size_t threads = 0);
inline int contract(const contraction_params& params, void* out, const void* a, const void* b, size_t threads = 0) {
  return contract(contraction_params(params), out, a, b, threads);
}

// Returns the dot product of two contiguous vectors of n elements, which are fp32, fp16 or bf16; NaN for other types.
// Eight partial sums, each of every eighth product, are added in a fixed order, and then the last n % 8 products one by
// one. After every 2^20 products the next sum begins, because a long sum would stop growing.
float dot_product(size_t n, VELTDataType a_type, const void* a, VELTDataType b_type, const void* b);

}  // namespace velt
