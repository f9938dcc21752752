// The operation `sliding_windows`, which splits a dimension into windows that may overlap.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Splits dimension `axis` of "input" into windows of `size` elements. Windows begin `stride` elements apart and may
// overlap. Two dimensions replace `axis` in "output": the number of the window, and the position in the window.
class sliding_windows : public Operation {
 public:
  int64_t axis = 0;
  int32_t size = 1, stride = 1;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
