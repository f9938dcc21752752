// Blocks of operations that run as one. Rewrites make them; no model names them.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// `combo_op.cpp` has their kernels and operands.
enum class combo_kind : uint8_t {
  mul_to_mask_matmul_add, matmul_mul_to_mask_add, matmul_add, tts_soundstorm_layer_norm, vio_pose,
  matmul_softmax_matmul, matmul_elementwise_activation_matmul, rotation, attention
};

// All that a block needs comes as named inputs and outputs, most often constants; there is no record.
class combo : public Operation {
 public:
  explicit combo(combo_kind which);

  const combo_kind which;

  std::string to_string() const override;
  int validate() override { return 0; }                  // the rewrites have looked
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
