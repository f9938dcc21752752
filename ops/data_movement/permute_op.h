// Operations that permute the dimensions of a tensor, or reverse the order of elements along dimensions.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Permutes dimensions: dimension perm[k] of "input" becomes dimension k of "output".
class permute : public Operation {
 public:
  std::vector<int64_t> perm;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  // Dimension k of "input" becomes dimension input_to_output_axes()[k].
  std::vector<uint64_t> input_to_output_axes() const;
  bool keeps_last_axis() const { return perm.empty() || perm.back() + 1 == int64_t(perm.size()); }
  bool is_supported_by_vxa(int vxa_generation) const;
  bool try_to_add_transpose(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const;
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const;
};

// Reverses the order of the elements along the dimensions `axes`. The list may be empty.
class reverse : public Operation {
 public:
  std::vector<int32_t> axes;
  bool replaces_slice = false;         // reverses the result of a slice; supports bf16, like slices

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool supports_bf16() const override { return replaces_slice; }
  bool find_fusion() override { return axes.empty(); }
  bool apply_fusion() override;
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  uint32_t axis_mask() const;
};

// Reverses the first lengths[b] elements along dimension `seq_axis`, for each index b of dimension `batch_axis`.
class reverse_sequence : public Operation {
 public:
  int32_t seq_axis = 0, batch_axis = 0;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Adds an operation that transposes the last two dimensions of `matrices`, and returns the transposed tensor. Messages
// name the location of `op` in the model.
Tensor* add_transpose(Subgraph& subgraph, const Operation& op, Tensor* matrices, std::string name);

// Inserts an operation that reverses the order of elements of `in` along `axes`, and writes the result to `out`. It is
// used for slices with negative steps.
Operation* insert_reverse(Subgraph& subgraph, std::vector<int32_t> axes, Tensor* in, Tensor* out);

}  // namespace velt::graph_compiler::op
