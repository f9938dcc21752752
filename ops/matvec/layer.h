// The arguments of a matrix-vector product, for other operations that fuse it.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/matvec/records.h"

#include <optional>

namespace velt {

// The operands of `fully_connected`.
struct matvec_layer {
  view x, w, bias, y;
  VELTActivation activation;
  bool single_thread, is_sparse, uniform_sums;
  // If rows have no common stride: iterates over single rows, with strides in y, w and x.
  loop_nest<3> row_nest;
};

// Returns nullopt for other operations, for sparse weights, if rows have no common stride, for operands with
// mismatching sizes, and if the output is empty.
std::optional<matvec_layer> load_matvec_layer(const OpCall& call);

}  // namespace velt
