// Elements that move by index.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/indexed/records.h"

#include <velt/tensors.h>

#include <string>

namespace velt::graph_compiler::op {

class indexed_op : public Operation {
 public:
  explicit indexed_op(std::string_view name);  // the operator's: "..._along_axis" and "..._nd" have forms of their own

  index_form form;
  index_check check = index_check::unspecified;
  int32_t axis = 0;                              // of slices and elements

  bool moves_elements() const override { return true; }

 protected:
  static bool is_index_type(VELTDataType type);
  static bool is_value_type(VELTDataType type);
};

// "output" has what lies in "input" at the places that "indices" name.
class gather : public indexed_op {
 public:
  using indexed_op::indexed_op;
  int32_t batch_dims = 0;                        // leading dimensions that input and indices share

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// "output" is "input", where the elements of "updates" join or replace those at the places that "indices" name.
class scatter : public indexed_op {
 public:
  using indexed_op::indexed_op;
  VELTScatterMode mode = VELTScatterModeUpdate;

  std::string to_string() const override;
  int validate() override;
  bool find_fusion() override;
  bool apply_fusion() override;
  bool works_in_place_on(std::string_view input) const override { return input == "input"; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
