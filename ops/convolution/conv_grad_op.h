// The compiler's operation for the gradients of a convolution.
#pragma once

#include "ops/convolution/conv_op.h"

namespace velt::graph_compiler::op {

// Computes the gradients of a convolution's input ("dx"), weights ("dw") and bias ("db"), as requested. Its inputs are
// the convolution's "input" and "weights", and the gradient "dy" of the convolution's output.
class conv_grad : public conv_base {
 public:
  bool has_input_grad = false, has_weight_grad = false, has_bias_grad = false;

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
  bool requires_fp32(std::string_view, VELTDataType) const override { return true; }     // kernels only support fp32

  void lower() {
    inputs_per_group = input("weights")->shape[1];
    make_pads_symmetric();
  }
};

}  // namespace velt::graph_compiler::op
