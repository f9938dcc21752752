// Sliding windows over a tensor.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Splits dimension `axis` of "input" into windows of `size` elements, which begin `stride` elements apart and may
// overlap. It is replaced by two dimensions: the windows, and the elements of a window.
class sliding_windows : public Operation {
 public:
  int64_t axis = 0;
  int32_t size = 1, stride = 1;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
