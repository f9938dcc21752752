// Scaled dot-product attention as an operation of a graph.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Computes "output" = softmax("query" x "key"^T / sqrt(size of a query) + "attention_mask") x "value" for the last two
// dimensions. An operation for which the matrix accelerator of the target has a kernel (for a single fp16 query) stays
// as it is. All others are replaced by matrix products and elementwise operations.
class sdpa : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  bool supports_bf16() const override { return false; }
  bool find_fusion() override { return !has_vxa_kernel(); }
  bool apply_fusion() override;
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  bool has_vxa_kernel() const;
};

}  // namespace velt::graph_compiler::op
