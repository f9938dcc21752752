// Permutations and reversals of a tensor's elements.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Makes dimension perm[k] of "input" dimension k of "output".
class permute : public Operation {
 public:
  std::vector<int64_t> perm;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  std::vector<uint64_t> output_axes() const;       // element k: where dimension k of "input" goes
  bool keeps_last_axis() const { return perm.empty() || perm.back() + 1 == int64_t(perm.size()); }
  int generate_transpose(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) const;
};

// Reverses the order of the elements along `axes`, which may be empty.
class reverse : public Operation {
 public:
  std::vector<int32_t> axes;
  bool replaces_slice = false;         // replaces a slice with a negative step, so it supports bf16 like slices

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool supports_bf16() const override { return replaces_slice; }
  bool find_fusion() override { return axes.empty(); }
  bool apply_fusion() override;
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  uint32_t axis_mask() const;
};

// Reverses the first lengths[b] elements along `seq_axis`, for each index b of `batch_axis`.
class reverse_sequence : public Operation {
 public:
  int32_t seq_axis = 0, batch_axis = 0;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Adds a transpose of the last two dimensions of `matrices` for `op`, and returns its result.
Tensor* add_transpose(Subgraph& subgraph, const Operation& op, Tensor* matrices, std::string name);

// Inserts the reversal of `in` that writes `out`, for a slice with negative steps.
Operation* insert_reverse(Subgraph& subgraph, std::vector<int32_t> axes, Tensor* in, Tensor* out);

}  // namespace velt::graph_compiler::op
