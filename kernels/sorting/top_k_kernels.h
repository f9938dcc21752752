// Kernels that select the best elements of a column, for one element type and direction.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

namespace velt {

using top_k_types = type_list<float, half, bf16, int8_t, int16_t, int32_t, uint8_t, uint16_t>;

struct top_k_column {
  const void* first;
  ptrdiff_t stride;
  size_t n, wanted;      // 1 <= wanted <= n
  uint32_t* best;        // `wanted` positions, or eight times as many
  void* memory;          // 128 bytes for each of wanted + 1 results
};

struct top_k_kernels {
  void (*column)(const top_k_column&);
  void (*eight_columns)(const top_k_column&);
};
struct top_k_table { top_k_kernels of[top_k_types::size][2]; };      // [type][ascending]

VELT_BUILDS(top_k_table, top_k_kernels_of);

}  // namespace velt
