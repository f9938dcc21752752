// The ways to compute a product. They give the same bits, those of the order that gemm_kernels.h states.
#pragma once

#include "kernels/gemm/matrix.h"

#include <array>

namespace velt {

// c = alpha * a * b + beta * c + bias, for one product or several of a kind. What gemm.h says holds here as well.
struct gemm_product {
  matrix a, b, c, bias;
  size_t m = 0, n = 0, k = 0;
  float alpha = 1, beta = 0;
  size_t batch_count = 1;
  // How far C, A and B are from those of the next product, in elements.
  std::array<ptrdiff_t, 3> batch_stride{};

  // A part of each C, as a product of its own. Its sums keep their order if its rows and columns begin at multiples
  // of 8 and end there or with C.
  gemm_product restricted_to(const matrix_tile&) const;
  void move_operands(const std::array<ptrdiff_t, 3>& offsets);
};

struct gemm_algorithm {
  const char* name;
  bool (*supports)(const gemm_product&);     // and all its parts
  bool (*is_fast)(const gemm_product&);      // for a product that it takes
  size_t max_rows, max_columns;              // of C that it computes at once
  void (*compute)(const gemm_product&);      // throws std::bad_alloc before it writes anything
};

// The first one that takes a product and pays computes it; the last one takes all.
extern const std::array<gemm_algorithm, 4> gemm_algorithms;
const gemm_algorithm& choose_gemm_algorithm(const gemm_product&);

}  // namespace velt
