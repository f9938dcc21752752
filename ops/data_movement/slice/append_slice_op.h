// The operation that appends values to a state, such as the keys of a new token to the key cache of an attention layer.
#pragma once

#include "ops/data_movement/slice/slice_expression_op.h"

namespace velt::graph_compiler::op {

class scatter;

// Copies the state "input" to "output", and overwrites a contiguous part of it with "updates". The bounds of this part
// are constants, elements of tensors or sizes of tensors.
class KORV_append_slice : public slice_expression_base {
 public:
  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Some models append values to a state with a scatter, whose output is reshaped. The indices of the scatter are a slice
// of the numbers 0, 1, 2, ... `can_become_append_slice` returns whether a scatter is used in this way.
// `replace_by_append_slice` replaces the scatter and the reshape by a `KORV_append_slice`.
bool can_become_append_slice(const scatter& op);
bool replace_by_append_slice(scatter& op);

}  // namespace velt::graph_compiler::op
