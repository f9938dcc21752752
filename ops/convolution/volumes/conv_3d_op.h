// The compiler's operation for 3D convolutions, ordinary and transposed.
#pragma once

#include "ops/convolution/window_op.h"

namespace velt::graph_compiler::op {

// Computes "output" from "input" [N, C, D, H, W] and "weights" [O, C / groups, kD, kH, kW]. Transposed convolutions
// have "weights" [C, O / groups, kD, kH, kW].
class conv_3d : public window_op<3> {
 public:
  bool transposed = false;

  std::string to_string() const override { return format_convolution_call(); }
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

  // Replaces "bias" by an addition after the convolution, because 3D kernels don't add a bias. Call this after the
  // operation was added to its subgraph.
  void lower();

 private:
  velt_graph_conv3d_params make_record() const;
  bool has_dynamic_images() const;
};

}  // namespace velt::graph_compiler::op
