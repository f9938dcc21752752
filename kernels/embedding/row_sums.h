// Rows that are added to sums of their own, in any order: the gradients of words, which go to the words' rows.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

struct added_row {
  float* sum;
  const void* row;
  float factor;
};

using added_types = type_list<float, half, bf16>;
struct row_sum_kernels {
  // sum[k] = sum[k] + row[k] * factor for k < length, row after row: several may have the same sum.
  void (*add[added_types::size])(const added_row* rows, size_t count, size_t length);
};

VELT_BUILDS(row_sum_kernels, row_sums);

}  // namespace velt
