// Appends values to a state, such as the keys of a new token to a cache.
#pragma once

#include "ops/data_movement/slice/slice_expression_op.h"

namespace velt::graph_compiler::op {

class scatter;

// Copies "input" to "output", and overwrites a contiguous range with "updates". Its bounds are those of a slice
// expression.
class KORV_append_slice : public slice_expression_base {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Exported models append with a scatter, whose indices are a slice of a range, and a reshape of its result. The first
// function returns whether a scatter is of this kind, and the second replaces both operations by a `KORV_append_slice`.
bool can_become_append_slice(const scatter& op);
bool replace_by_append_slice(scatter& op);

}  // namespace velt::graph_compiler::op
