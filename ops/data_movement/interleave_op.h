// Copies to and from memory with an interleaved layout: there, some neighbours along a dimension lie side by side as a
// group, and only the groups are a stride apart.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// The layouts are those of "input" and "output", one of them a buffer or a state. The input "strides", where there is
// one, has the strides that the model wants. With a -1 among them, or when they depend on the run's sizes, the
// operation writes the output's own strides there.
class copy_interleave : public Operation {
 public:
  uint64_t row_alignment = 0;                    // bytes, when the model asks for one
  static bool has_groups(const Tensor& tensor);  // of more than one element

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  // How many neighbours a group has, for each dimension; 1 without groups.
  static std::vector<uint64_t> factors_of(const Tensor& tensor);
};

}  // namespace velt::graph_compiler::op
