// Tensor contractions: products of two tensors that are summed over some dimensions, as in einsum and dot products.
#pragma once

#include "foundation/loop_nest.h"

#include <velt/types.h>

#include <optional>

namespace velt {

// Describes a contraction that is a matrix product. `row` and `column` are dimensions of `output_nest`: only one
// operand varies along `row`, and only the other one varies along `column`. `inner` is a dimension of `sum_nest`. The
// output is contiguous along `row`.
struct matrix_dimensions {
  size_t row = 0, column = 0, inner = 0;
  // Whether `fully_connected` may compute the matrix product. This requires a single column, an alpha of 1, and
  // `accumulate` to be false, since `fully_connected` ignores alpha and `accumulate`.
  bool is_fully_connected = false;
};

// The parameters of out = alpha * (sum of a * b) + (accumulate ? out : 0), which is computed for each position of
// `output_nest`. Each tensor may have fp32, fp16 or bf16 elements.
//
// Sums are fp32. They start with 0, and add the products in the order of `sum_nest`, with dimension 0 as the innermost
// loop. Sums of 2^16 terms or more are split into partial sums. The result is rounded once. With `matrix_dims`, terms
// are added in the order of `gemm` or `fully_connected` instead.
//
// If the output has stride 0 in a dimension of `output_nest`, the results of all positions in this dimension are added
// to the same element. Their terms have a single sum. There are two exceptions, in which the result of each position is
// computed separately and then added: fp32 results with sums of 8 terms or more, and `fp16_sums`.
struct contraction_params {
  loop_nest<3> output_nest;                  // strides of out, a and b; the run length has to be 1
  loop_nest<2, 16> sum_nest;                 // strides of a and b; a sum without dimensions has one term
  VELTDataType out_type = 0, a_type = 0, b_type = 0;
  float alpha = 1;
  bool accumulate = false;
  // Rounds alpha to fp16, and the sum after each addition. All tensors must have fp16 elements.
  bool fp16_sums = false;
  std::optional<matrix_dimensions> matrix_dims;
};

// A dimension of the output: its size, and its stride in each tensor in elements.
struct contraction_dimension {
  size_t size = 1;
  ptrdiff_t out_stride = 0, a_stride = 0, b_stride = 0;
};

// The loops that compute a contraction.
// - If `column_dim` has several elements, or if `uses_gemm`, this is a matrix product: only operand a varies along
//   `row_dim`, and only operand b varies along `column_dim`. So each loaded element is used for many results.
// - Otherwise, each result along `row_dim` is a sum of its own.
struct contraction_plan {
  contraction_params params;                 // without the dimensions below
  bool is_supported = false;                 // whether the element types are
  bool has_results = false;                  // otherwise, there is nothing to compute
  bool uses_gemm = false, has_swapped_operands = false;
  // If `gemm` computes the sums, `inner_dim` is the summed dimension of the matrix product. Otherwise, its size is 1.
  contraction_dimension row_dim = {}, column_dim = {}, inner_dim = {};
  // Loops over output dimensions with stride 0: the results at all their positions are added to the same elements. The
  // strides are those of a and b.
  loop_nest<2> accumulation_nest = {};
  // If `contiguous_dimension` isn't 0, each result is summed separately, from transposed copies of the operands. It is
  // then the dimension of `sum_nest` that is contiguous in a or b, but isn't the innermost loop. The innermost loops
  // have `terms_per_partial_sum` terms, which would evict each cache line before its next element is read.
  size_t contiguous_dimension = 0, terms_per_partial_sum = 1;
  // Sums of 2^16 terms or more are split into partial sums. `splits_few_sums_after_loops` tells where, for a tile of
  // less than 8 rows.
  bool has_long_sums = false, splits_few_sums_after_loops = false;

  // Returns the loops over the output dimensions other than `row_dim` and `column_dim`.
  const loop_nest<3>& batch() const { return params.output_nest; }
};

// Plans a contraction. `contract` can use the plan any number of times, on any data and number of threads.
contraction_plan plan_contraction(const contraction_params& params);

// Computes a contraction on at most `threads` threads, or on all cores if `threads` is 0. Results don't depend on the
// number of threads. Returns 0 on success, and -1 if an element type isn't supported.
int contract(const contraction_plan& plan, void* out, const void* a, const void* b, size_t threads = 0);
inline int contract(const contraction_params& params, void* out, const void* a, const void* b, size_t threads = 0) {
  return contract(plan_contraction(params), out, a, b, threads);
}

// Returns the dot product of two contiguous vectors of n elements. The element types are fp32, fp16 or bf16, and the
// result is NaN for other types. Products are distributed to eight partial sums in turn. These are added in a fixed
// order, followed by the last n % 8 products one by one. After every 2^20 products, a new sum starts, since a long sum
// would stop growing.
float dot_product(size_t n, VELTDataType a_type, const void* a, VELTDataType b_type, const void* b);

}  // namespace velt
