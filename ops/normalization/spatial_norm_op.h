// Operations that divide by a sum or mean of squares: L2, RMS and local response normalization.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/normalization/records.h"

namespace velt::graph_compiler::op {

// An L2 or RMS normalization. The name of the operator determines the mode:
//
// - l2_norm: x / sqrt(sum of squares + epsilon), with sums over the last three dimensions
// - rms_norm: x / sqrt(mean of squares + epsilon) * "scale", with means over the last dimension
// - written_rms_norm: like rms_norm, but rounded like the separate operations that it replaces
//
// "epsilon" is an input if weights are stored in a separate file.
class spatial_norm : public Operation {
 public:
  explicit spatial_norm(std::string_view name);

  const spatial_norm_mode mode;          // `unspecified` for unknown names, which is reported later
  float epsilon = 1e-6f, root_epsilon = 0;

  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Computes x / (k + alpha * mean of squares) ^ beta, with means over `size` adjacent channels. Alpha, beta and k are
// inputs if weights are stored in a separate file.
class local_response_norm : public Operation {
 public:
  int32_t size = 0;                      // number of channels in the window
  float alpha = 1e-4f, beta = 0.75f, k = 1;

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
