// A tensor with a part of it replaced.
#pragma once

#include "ops/data_movement/slice/slice_op.h"

namespace velt::graph_compiler::op {

// "output" is "input", but for the slice that the bounds name: there it is "update". How models write into a state.
class slice_update : public slice_base {
 public:
  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override { return {}; }

  bool works_in_place_on(std::string_view input) const override { return input == "input"; }
  int detect_streaming() override;
  std::vector<Operation*> make_in_place(Tensor* previous, const can_wait& may) override;

  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 protected:
  placed_copy plan() const override { return plan_into_output("update"); }
};

}  // namespace velt::graph_compiler::op
