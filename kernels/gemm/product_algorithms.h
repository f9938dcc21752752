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
  size_t count = 1;
  std::array<ptrdiff_t, 3> next{};           // how far C, A and B are from those of the next product, in elements

  // A part of each C, as a product of its own. Its sums keep their order if its rows and columns begin at multiples
  // of 8 and end there or with C.
  gemm_product part(const area&) const;
  void move(const std::array<ptrdiff_t, 3>& by);
};

struct gemm_way {
  const char* name;
  bool (*takes)(const gemm_product&);        // and all its parts
  bool (*pays)(const gemm_product&);         // for a product that it takes
  size_t most_rows, most_columns;            // of C that it computes at once
  void (*compute)(const gemm_product&);      // throws std::bad_alloc before it writes anything
};

// The first one that takes a product and pays computes it; the last one takes all.
extern const std::array<gemm_way, 4> gemm_ways;
const gemm_way& way_of(const gemm_product&);

}  // namespace velt
