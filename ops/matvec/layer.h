// Loads the operands of a matrix-vector product, for other operations that are fused with it.
#pragma once

#include "graph/runtime/op_call.h"
#include "kernels/fully_connected/fully_connected.h"
#include "ops/matvec/records.h"

#include <optional>

namespace velt {

// The arguments of `fully_connected` for a matrix-vector product.
struct matvec_layer {
  view x, w, bias, y;
  VELTActivation activation;
  bool single_thread, is_sparse, has_uniform_sum_order;
  // Loop nest over single rows, with strides in y, w and x. It is only used if the rows have no common stride.
  loop_nest<3> row_nest;
};

// Returns the operands of a matrix-vector product. Returns nullopt if
// - `call` is another operation,
// - the weights are sparse,
// - the rows have no common stride,
// - the operand sizes don't match, or
// - the output is empty.
std::optional<matvec_layer> load_matvec_layer(const OpCall& call);

}  // namespace velt
