// Adds rows to fp32 sums, each row multiplied by a factor. This accumulates the gradients of an embedding table, in
// which each row has its own sum.
#pragma once

#include "foundation/element.h"
#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

struct weighted_row {
  float* sum;
  const void* row;
  float factor;
};

using row_element_types = type_list<float, half, bf16>;
struct row_sum_kernels {
  // Computes sum[k] = sum[k] + row[k] * factor for each row and all k < length. The rows are processed in order, since
  // several of them may have the same sum.
  void (*add_rows[row_element_types::size])(const weighted_row* rows, size_t count, size_t length);
};

VELT_BUILDS(row_sum_kernels, row_sum_table);

}  // namespace velt
