// Kernels that find the k best elements of a column, for each element type and direction.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

namespace velt {

using top_k_types = type_list<float, half, bf16, int8_t, int16_t, int32_t, uint8_t, uint16_t>;

struct top_k_column {
  const void* first;
  ptrdiff_t stride;
  size_t n, k;           // 1 <= k <= n
  uint32_t* positions;   // the result: k positions, or 8 * k
  void* scratch;         // 128 bytes for each of k + 1 elements
};

struct top_k_kernels {
  void (*search_column)(const top_k_column&);
  void (*search_eight_columns)(const top_k_column&);
};
struct top_k_table { top_k_kernels kernels[top_k_types::size][2]; };  // [type][ascending]

VELT_BUILDS(top_k_table, top_k_kernel_table);

}  // namespace velt
