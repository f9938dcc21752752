// The operation `slice_update`, which overwrites a slice of a tensor.
#pragma once

#include "ops/data_movement/slice/slice_op.h"

namespace velt::graph_compiler::op {

// Copies "input" to "output", and overwrites the selected slice with "update". Models use it to write to a part of a
// state.
class slice_update : public slice_base {
 public:
  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override { return {}; }

  bool can_overwrite_input(std::string_view input) const override { return input == "input"; }
  int detect_streaming() override;
  std::vector<Operation*> make_in_place(Tensor* previous, const CanDelay& can_delay) override;

  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 protected:
  slice_copy plan_slice() const override { return plan_write_to_slice("update"); }
};

}  // namespace velt::graph_compiler::op
