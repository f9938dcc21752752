// Matrix products as operations of a graph.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "output" = "input0" x "input1" over the last two dimensions, broadcast over the others, + "bias" in every row.
class matmul : public Operation {
 public:
  bool transpose_x = false, transpose_y = false;      // stored as [K, M], as [N, K]

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// "output" = "matrix" x "vector" for one row of "vector" or a few, + "bias".
class matvec : public Operation {
 public:
  bool transpose = false;                             // the matrix is [K, N], else [N, K] as layers have it

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
