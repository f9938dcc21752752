// Kernels that find the k best elements of columns, for each element type and direction.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

namespace velt {

using top_k_types = type_list<float, half, bf16, int8_t, int16_t, int32_t, uint8_t, uint16_t>;

struct top_k_column {
  const void* first_element;
  ptrdiff_t stride;
  size_t n, k;           // length of the column, and number of results; 1 <= k <= n
  uint32_t* positions;   // output: k positions for one column, 8 * k for eight columns
  void* scratch;         // buffer with 128 * (k + 1) bytes
  bool are_indices_needed = true;        // if false, equal elements may be in any order
};

struct top_k_kernels {
  void (*search_column)(const top_k_column&);
  void (*search_eight_columns)(const top_k_column&);
};
// The top-k kernels. The first index is that of the element type in `top_k_types`. The second one is 1 for kernels that
// find the smallest elements, and 0 for those that find the largest ones.
struct top_k_table { top_k_kernels kernels[top_k_types::size][2]; };

VELT_BUILDS(top_k_table, top_k_kernel_table);

}  // namespace velt
