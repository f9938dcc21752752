// The gates of GRU cells that a model writes out, as one operation.
#pragma once

#include "graph/compiler/operation.h"
#include "kernels/recurrent/gru_gates.h"

namespace velt::graph_compiler::op {

// All tensors are [batch, units] of one type that the pass has a kernel for: whoever makes the operation sees to it.
class gru_fused : public Operation {
 public:
  const gru_pass pass;
  explicit gru_fused(gru_pass pass) : pass(pass) {}

  // The names of its tensors in the order of `gru_pass`.
  struct operands { std::span<const std::string_view> outputs, inputs; };
  static operands operands_of(gru_pass pass);

  std::string to_string() const override;
  int validate() override { return 0; }
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
