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

}  // namespace velt::graph_compiler::op
