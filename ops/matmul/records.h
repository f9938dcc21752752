// The parameter records of matrix products in the serialized graph.
#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

// A product of known sizes, in column-major terms: the right matrix comes first. Strides count elements.
struct velt_graph_matmul_params {
  uint64_t columns, rows, inner;                       // N, M, K
  uint64_t right_row_stride, left_row_stride, out_row_stride;
  uint8_t transpose_y, transpose_x, reserved[6];
  uint64_t batch_rank;
  uint64_t batch_size[8];
  uint64_t right_batch_stride[8], left_batch_stride[8], out_batch_stride[8];   // 0 where an operand is broadcast
  VELTDataType compute_type;
  uint8_t single_thread, reserved_end[3];
};
static_assert(sizeof(velt_graph_matmul_params) == 328);

struct matmul_dynamic_params {
  uint8_t transpose_y, transpose_x, reserved[2];
  VELTDataType compute_type;
  uint32_t single_thread;
};
static_assert(sizeof(matmul_dynamic_params) == 12);

bool verify(const velt_graph_matmul_params& record, const Operands& operands);
bool verify(const matmul_dynamic_params& record, const Operands& operands);

}  // namespace velt
