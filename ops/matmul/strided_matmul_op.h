// A matrix product whose operands may have their dimensions in any order, so that they needn't be transposed first.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/matmul/records.h"

namespace velt::graph_compiler::op {

// Computes "output" = "input0" x "input1". All three tensors have the same rank. The last dimension of the inputs must
// not be a batch dimension.
class strided_matmul : public Operation {
 public:
  product_dims dims{};

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
