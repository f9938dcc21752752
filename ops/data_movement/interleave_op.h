// Copies between tensors and memory where neighbours along a dimension lie in groups.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// The layouts are those of "input" and "output", one of them a buffer or a state. The values of "strides", where it is
// bound, are asked for: with a -1 among them, or when they depend on the run's sizes, they become the output's own.
class copy_interleave : public Operation {
 public:
  uint64_t row_alignment = 0;                    // bytes, when the model asks for one

  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  // A factor per dimension; 1 where neighbours lie at the dimension's stride.
  static std::vector<uint64_t> factors_of(const Tensor& tensor);
};

}  // namespace velt::graph_compiler::op
