// Choices from one row of logits: the largest of them with Gumbel noise added.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// "input" is one row, whatever its shape, and each element of "output" a choice from it; both are fp32. Noise is
// computed once and then used again, in memory that the operation keeps from one execution to the next.
class gumbelmax : public Operation {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  Tensor* get_persistent_memory() const override;
  void set_persistent_memory_offset(uint64_t offset) override { offset_ = offset; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  mutable std::unique_ptr<Tensor> memory_;       // made when somebody asks for it
  uint64_t offset_ = IR::none;
};

}  // namespace velt::graph_compiler::op
