// What a product of a matrix with a few rows computes.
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
  bool single_thread, is_sparse, equal_sums;
  loop_nest<3> each;                             // where rows don't lie evenly: places of single ones, in y, w and x
};

// Nothing for other operations, for sparse weights, for rows that lie unevenly, for operands that don't fit each other,
// and where there is nothing to compute.
std::optional<matvec_layer> find_layer(const OpCall& call);

}  // namespace velt
