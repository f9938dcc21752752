// The product of a matrix with one vector, or with a few, as an operation of a graph.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output" = "matrix" x "vector" for one row of "vector" or a few, + "bias".
class matvec : public Operation {
 public:
  bool transpose = false;                             // the matrix is [K, N], else [N, K] as layers have it

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
