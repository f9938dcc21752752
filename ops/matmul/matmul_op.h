// The matrix product as an operation of a graph.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/matmul/devices/three_bit_weights.h"
#include "ops/matmul/records.h"

namespace velt::graph_compiler::op {

// Computes "output" = "input0" x "input1" + "bias". The last two dimensions of each tensor are the matrices. All
// dimensions before them are batch dimensions, and are broadcast. The bias is added to every row. Rewrites may pack or
// quantize the weights and choose a kernel for them, which reads the additional inputs "qparam", "custom_lut",
// "zero_point" and "scale".
class matmul : public Operation {
 public:
  // Products with the same left operand may be fused, so `have_equal_settings` in rewrites/siblings.cpp must compare
  // new settings.
  bool transpose_x = false, transpose_y = false;      // "input0" is [K, M]; "input1" is [N, K]
  bool large_n_repack = false;                        // "input1" is [N / W, K, W]: groups of W columns
  bool int8_weights = false;                          // "input1" is [N, K], with a zero point and a scale for each row
  uint32_t product_count = 1;                         // how many products of the model were fused into this one
  uint32_t preset_kernel_id = 0;                      // 0: the target determines the kernel
  // Parameters of grouped weights, where each group has its own lookup table or scale.
  bool has_symmetric_codes = false;                   // weights have no offset
  uint64_t group_size_n = 0, group_size_k = 0;

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }

  // Fuses this product with adjacent operations. The rewrites are implemented in rewrites/.
  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;

  uint64_t get_scratch_size(TargetUnit unit) const override;
  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit unit) override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  product_dims dims() const;
  uint32_t choose_kernel_id(TargetUnit unit) const;
  three_bit_matrix three_bit_weights() const;
  int64_t scratch_bytes(TargetUnit unit) const;        // in bytes; negative if dynamic
  // Return the serialized parameters: for 4-bit weights, for 3-bit weights, and for dynamic sizes or int8 weights.
  matmul_grouped_params make_grouped_params() const;
  matmul_lut_params make_lut_params() const;
  matmul_dynamic_params make_dynamic_params() const;
};

}  // namespace velt::graph_compiler::op
