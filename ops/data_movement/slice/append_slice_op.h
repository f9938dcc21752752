// New values behind those that a state has.
#pragma once

#include "ops/data_movement/slice/slice_expression_op.h"

namespace velt::graph_compiler::op {

class scatter;

// "output" is "input" with "updates" in one run of elements, between bounds like those of a slice expression.
class KORV_append_slice : public bounded_by_expressions {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Whether a scatter writes neighbouring elements into a part of a state, at places that a slice expression takes from a
// range; and the replacement of it and the reshape behind it.
bool append_slice_applies(const scatter& op);
bool append_slice(scatter& op);

}  // namespace velt::graph_compiler::op
