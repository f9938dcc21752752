// The operation `slice_grad`, which computes the gradient of a slice's input.
#pragma once

#include "ops/data_movement/slice/slice_op.h"

namespace velt::graph_compiler::op {

// Computes the gradient of "input" from "dy", the gradient of a slice of "input". Writes "dy" to the elements of
// "output" that the slice selects, and 0 to all other elements.
class slice_grad : public slice_base {
 public:
  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  TensorSet shape_input_names() const override { return {}; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 protected:
  slice_copy plan_slice() const override { return plan_write_to_slice("dy"); }
};

}  // namespace velt::graph_compiler::op
