// Matrix products as operations of a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/matmul/devices/three_bit_weights.h"
#include "ops/matmul/records.h"

namespace velt::graph_compiler::op {

// "output" = "input0" x "input1" over the last two dimensions, broadcast over the others, + "bias" in every row.
// A rewrite may give it packed weights, a kernel that reads them, and the inputs "qparam", "custom_lut", "zero_point"
// and "scale" of that kernel.
class matmul : public Operation {
 public:
  bool transpose_x = false, transpose_y = false;      // stored as [K, M], as [N, K]
  bool large_n_repack = false;                        // "input1" is [N / W, K, W]: groups of columns
  bool int8_weights = false;                          // "input1" is [N, K] with a zero point and a scale for each row
  uint32_t joined = 1;                                // how many products of the model it stands for
  uint32_t preset_kernel_id = 0;                      // 0: chosen by the target
  // Weights in groups with a table or a scale each.
  uint8_t grouped_flags = 0;                          // into the record as they are
  uint64_t group_size_n = 0, group_size_k = 0;

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }

  // The rewrites of rewrites/.
  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;

  uint64_t get_scratch_size(TargetUnit unit) const override;
  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit unit) override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  product_dims dims() const;
  uint32_t choose_kernel_id(TargetUnit unit) const;
  three_bit_matrix three_bit_weights() const;
  int64_t scratch_bytes(TargetUnit unit) const;        // negative: known when it runs
};

}  // namespace velt::graph_compiler::op
