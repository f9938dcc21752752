// The gradients of a convolution.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// "dx", "dw" and "db", each only when it is asked for, from what the convolution read ("input", "weights") and from the
// gradient "dy" of its result.
class conv_grad : public conv_base {
 public:
  bool has_input_grad = false, has_weight_grad = false, has_bias_grad = false;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
  bool stays_fp32(std::string_view, VELTDataType) const override { return true; }     // it knows no other type

  void lower() { group_inputs = input("weights")->shape[1], make_pads_symmetric(); }
};

}  // namespace velt::graph_compiler::op
