// The parameter records of einsum and dot products in the serialized graph.
#pragma once

#include "graph/ir/kernel_row.h"

namespace velt {

// A letter per dimension, each text ends with a 0. With one value, `input1` is empty.
struct velt_graph_einsum_params {
  char input0[10], input1[10], output[10], reserved[34];
  VELTDataType compute_type;
  uint8_t single_thread, reserved_end[3];
};
static_assert(sizeof(velt_graph_einsum_params) == 72);

struct velt_graph_dot_product_params {
  VELTDataType compute_type;
  uint8_t single_thread, reserved[3];
};
static_assert(sizeof(velt_graph_dot_product_params) == 8);

bool verify(const velt_graph_einsum_params& record, const Operands& operands);
bool verify(const velt_graph_dot_product_params& record, const Operands& operands);

}  // namespace velt
