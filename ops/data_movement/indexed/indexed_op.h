// Gathers and scatters.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/indexed/records.h"

#include <velt/tensors.h>

#include <string>

namespace velt::graph_compiler::op {

class indexed_op : public Operation {
 public:
  explicit indexed_op(std::string_view name);  // the operator's name, whose suffix "_along_axis" or "_nd" determines
                                               // `form`

  index_form form;
  index_check check = index_check::unspecified;
  int32_t axis = 0;                              // not used for tuples

  bool forwards_elements() const override { return true; }

 protected:
  static bool is_index_type(VELTDataType type);
  static bool is_value_type(VELTDataType type);
};

// Copies the slices or elements of "input" that "indices" select to "output".
class gather : public indexed_op {
 public:
  using indexed_op::indexed_op;
  int32_t batch_dims = 0;                        // leading dimensions that are common to input and indices

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Copies "input" to "output", and replaces the slices or elements that "indices" select by those of "updates", or
// combines both, depending on `mode`.
class scatter : public indexed_op {
 public:
  using indexed_op::indexed_op;
  VELTScatterMode mode = VELTScatterModeUpdate;

  std::string to_string() const override;
  int validate() override;
  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_overwrite_input(std::string_view input) const override { return input == "input"; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
