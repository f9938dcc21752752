// Values that a model appends to a state, such as the keys of a new word to a cache.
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

// Exported models append by a scatter whose indices are a slice of a range, with a reshape behind it. The first
// function recognizes such a scatter, the second one puts an append-slice in the place of both.
bool append_slice_applies(const scatter& op);
bool append_slice(scatter& op);

}  // namespace velt::graph_compiler::op
