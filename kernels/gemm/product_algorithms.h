// The algorithms for matrix products. All of them give the same bits: they add in the order that gemm_kernels.h states.
#pragma once

#include "kernels/gemm/matrix.h"

#include <array>

namespace velt {

// The arguments of c = alpha * a * b + beta * c + bias, for one product or a batch of products of the same size. gemm.h
// states what holds for them.
struct gemm_product {
  matrix a, b, c, bias;
  size_t m = 0, n = 0, k = 0;
  float alpha = 1, beta = 0;
  size_t batch_count = 1;
  std::array<ptrdiff_t, 3> batch_stride{};   // distances to the C, A and B of the next product, in elements

  // Returns the product that computes one tile of each C. The order of additions stays the same if the tile's rows and
  // columns begin at multiples of 8, and end at multiples of 8 or with C.
  gemm_product restricted_to(const matrix_tile&) const;
  void move_operands(const std::array<ptrdiff_t, 3>& offsets);
};

struct gemm_algorithm {
  const char* name;
  bool (*supports)(const gemm_product&);     // then also every tile of the product
  bool (*is_fast)(const gemm_product&);      // for a product that it supports
  size_t max_rows, max_columns;              // of the largest tile of C that `compute` takes
  void (*compute)(const gemm_product&);      // throws std::bad_alloc before it writes anything
};

// A product is computed by the first algorithm that supports it and is fast for it. The last one supports all products.
extern const std::array<gemm_algorithm, 4> gemm_algorithms;
const gemm_algorithm& choose_gemm_algorithm(const gemm_product&);

}  // namespace velt
