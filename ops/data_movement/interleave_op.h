// Copies from and to memory with an interleaved layout: groups of elements along one dimension are contiguous, and the
// dimension's stride is the distance between groups.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Copies between the layouts of "input" and "output", one of which is a buffer or a state. The optional input "strides"
// holds the strides that the model asks for. If one of them is -1, or if they depend on dynamic sizes, the operation
// overwrites them with the actual strides of the output.
class copy_interleave : public Operation {
 public:
  uint64_t row_alignment = 0;                    // in bytes; 0 if the model doesn't ask for one
  static bool is_interleaved(const Tensor& tensor);  // with groups of more than one element

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  // Returns the number of elements in a group for each dimension, which is 1 for dimensions without groups.
  static std::vector<uint64_t> interleave_factors(const Tensor& tensor);
};

}  // namespace velt::graph_compiler::op
