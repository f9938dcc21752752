// Operations that change the order of a tensor's elements.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Dimension k of "output" is dimension perm[k] of "input".
class permute : public Operation {
 public:
  std::vector<int64_t> perm;

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  std::vector<uint64_t> output_axes() const;       // of each input dimension
  bool keeps_last_axis() const { return perm.empty() || perm.back() + 1 == int64_t(perm.size()); }
  int generate_transpose(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) const;
};

// Turns the order round along `axes`, of which it may have none.
class reverse : public Operation {
 public:
  std::vector<int32_t> axes;
  bool is_of_slice = false;            // with a negative step: slices take bf16, too

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool knows_bf16() const override { return is_of_slice; }
  bool find_fusion() override { return axes.empty(); }
  bool apply_fusion() override;
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  uint32_t mask() const;
};

// Turns the first lengths[b] members along `seq_axis` round, for each index b of `batch_axis`.
class reverse_sequence : public Operation {
 public:
  int32_t seq_axis = 0, batch_axis = 0;

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool knows_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Adds the matrices that a tensor ends with, transposed, for `op`.
Tensor* add_transposed(Subgraph& subgraph, const Operation& op, Tensor* matrices, std::string name);

// Makes `to`, a tensor of the block, the reverse of `from`, for a slice with negative steps.
Operation* insert_reverse(Subgraph& subgraph, std::vector<int32_t> axes, Tensor* from, Tensor* to);

}  // namespace velt::graph_compiler::op
