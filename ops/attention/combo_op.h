// Blocks of operations that run as one. Rewrites make them; no model names them.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Those that something makes. `combo_op.cpp` lists all blocks with their kernels and operands.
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
