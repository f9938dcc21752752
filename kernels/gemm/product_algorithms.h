// The algorithms for matrix products. Their results have the same bits, since all of them add the products in the order
// that gemm_kernels.h defines.
#pragma once

#include "kernels/gemm/matrix.h"

#include <array>

namespace velt {

// The arguments of c = alpha * a * b + beta * c + bias, for one product or a batch of products of the same size. The
// rules of gemm.h apply.
struct gemm_product {
  matrix a, b, c, bias;
  size_t m = 0, n = 0, k = 0;
  float alpha = 1, beta = 0;
  bool in_order = false;                     // adds the products of all sums one by one, see `can_add_in_order`
  size_t batch_count = 1;
  std::array<ptrdiff_t, 3> batch_stride{};   // offsets from one C, A and B of the batch to the next, in elements
  // Whether each column is a product of its own, see gemm_kernels.h. Algorithms can't transpose such a product, because
  // rows can't be separate.
  bool has_separate_columns = false;

  // Returns the arguments for computing only one tile of each C. The order of additions stays the same if the tile
  // begins at rows and columns that are multiples of 8, and ends at multiples of 8 or at the end of C.
  gemm_product restrict_to_tile(const matrix_tile&) const;
  void offset_operands(const std::array<ptrdiff_t, 3>& offsets);

  // `transposed` returns the product C^T = B^T * A^T, without the bias. C must have a single row, whose sums then keep
  // their order of additions. `can_transpose_row` also checks two other conditions. The row is contiguous, since C^T
  // has to be column-major. And alpha is 1, since another one would scale the other operand, and round differently.
  bool can_transpose_row() const {
    return m == 1 && c.stride[1] == 1 && alpha == 1 && !has_separate_columns;
  }
  gemm_product transposed() const;
};

// Calls compute_product(product) for each product of a batch.
template <class F> void for_each_batch_item(const gemm_product& gemm, F compute_product) {
  gemm_product batch_item = gemm;
  batch_item.batch_count = 1;
  for (size_t i = 0; i < gemm.batch_count; ++i) {
    compute_product(std::as_const(batch_item));
    batch_item.offset_operands(gemm.batch_stride);
  }
}

struct gemm_algorithm {
  const char* name;
  bool (*supports)(const gemm_product&);     // if true, the algorithm also supports every tile of the product
  bool (*is_fast)(const gemm_product&);      // only called for products that the algorithm supports
  // Maximum size of a tile of C for `compute`. Limits must be multiples of 32 rows and 8 columns, because `gemm` splits
  // C at such multiples.
  size_t max_rows, max_columns;
  void (*compute)(const gemm_product&);      // throws std::bad_alloc if memory is exhausted, before it writes anything
};

// The algorithms in order of priority. choose_gemm_algorithm returns the first one that supports a product and is fast
// for it. The last one supports all products without `in_order`.
extern const std::array<gemm_algorithm, 8> gemm_algorithms;
const gemm_algorithm& choose_gemm_algorithm(const gemm_product&);

}  // namespace velt
