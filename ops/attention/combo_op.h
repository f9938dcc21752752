// Fused blocks of operations, such as the feed-forward part of a transformer. Only rewrites of the compiler create
// them: models have no operator for them.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// The fused blocks that rewrites create. combo_op.cpp lists all blocks, with their kernels and operands. An enumerator
// is the index of a block in this list.
enum class combo_kind : int32_t {
  mul_to_mask_matmul_add = 0,
  matmul_mul_to_mask_add = 1,
  matmul_add = 2,
  tts_soundstorm_layer_norm = 12,
  vio_pose = 18,
  matmul_softmax_matmul = 24,
  matmul_elementwise_activation_matmul = 29,
  rotation = 30,
  attention = 31,
};

// A fused block of operations. All its parameters are named inputs, mostly constants, so it has no parameter struct in
// the serialized graph.
class combo : public Operation {
 public:
  explicit combo(combo_kind variant);

  const combo_kind variant;

  std::string to_string() const override;
  int validate() override { return 0; }                  // the patterns have checked the operands
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
