// The operations `gather` and `scatter`, which read or update the elements that indices select.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/indexed/records.h"

#include <velt/tensors.h>

#include <string>

namespace velt::graph_compiler::op {

class indexed_op : public Operation {
 public:
  // `name` is the name of the operator. Its suffix "_along_axis" or "_nd" determines `form`.
  explicit indexed_op(std::string_view name);

  index_form form;
  index_check check = index_check::unspecified;
  int32_t axis = 0;                              // unused if `form` is `tuples`

  bool forwards_elements() const override { return true; }

 protected:
  static bool is_index_type(VELTDataType type);
  static bool is_value_type(VELTDataType type);
};

// Copies those slices or elements of "input" to "output" that "indices" select.
class gather : public indexed_op {
 public:
  using indexed_op::indexed_op;
  // Number of leading dimensions that "input" and "indices" have in common.
  int32_t batch_dims = 0;

  std::string to_string() const override;
  int validate() override;
  bool can_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Copies "input" to "output", and updates the slices or elements that "indices" select. Depending on `mode`, values of
// "updates" replace the old elements, or are added to them, multiplied with them, and so on.
class scatter : public indexed_op {
 public:
  using indexed_op::indexed_op;
  VELTScatterMode mode = VELTScatterModeUpdate;

  std::string to_string() const override;
  int validate() override;
  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_overwrite_input(std::string_view input) const override { return input == "input"; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
