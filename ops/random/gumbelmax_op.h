// Samples from a categorical distribution with the Gumbel-max trick: adds Gumbel noise to the logits, and returns the
// index of the largest sum.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Draws a sample from a categorical distribution for each element of "output". The logits of the distribution are all
// elements of "input", which may have any shape. Both tensors are fp32. The noise is cached in persistent memory, and
// reused by later executions.
class gumbelmax : public Operation {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  Tensor* get_persistent_memory() const override;
  void set_persistent_memory_offset(uint64_t offset) override { persistent_memory_offset_ = offset; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  mutable std::unique_ptr<Tensor> memory_;       // created by the first call of `get_persistent_memory`
  uint64_t persistent_memory_offset_ = IR::none;
};

}  // namespace velt::graph_compiler::op
