// The elementwise operations of a GRU cell, fused into one operation.
#pragma once

#include "graph/compiler/operation.h"
#include "kernels/recurrent/gru_gates.h"

namespace velt::graph_compiler::op {

// Computes the elementwise part of a GRU cell, or of its gradients. All tensors have the shape [batch, units] and the
// same type. `supports_gru_gates` tells which types are supported. The patterns that create the operation check this.
class gru_fused : public Operation {
 public:
  const gru_pass pass;
  explicit gru_fused(gru_pass pass) : pass(pass) {}

  // The names of the operation's outputs and inputs, in the order in which the kernel expects them.
  struct operand_names { std::span<const std::string_view> outputs, inputs; };
  static operand_names operand_names_of(gru_pass pass);

  std::string to_string() const override;
  int validate() override { return 0; }
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
