// The parameter records of matrix-vector products in the serialized graph.
#pragma once

#include "graph/ir/kernel_row.h"

#include <velt/functions.h>

namespace velt {

struct velt_graph_matvec_params {
  VELTDataType compute_type;
  VELTActivationFunction activation;
  float alpha, beta;
  uint8_t single_thread, sparse, keep_layout, reserved;   // keep_layout: the matrix is [N, K], else [K, N]
};
static_assert(sizeof(velt_graph_matvec_params) == 20);

bool verify(const velt_graph_matvec_params& record, const Operands& operands);

}  // namespace velt
