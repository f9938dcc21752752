// Operations that pad tensors with a border, or tile them.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/grow.h"

namespace velt::graph_compiler::op {

// Copies "input" to "output" and adds a border. Its amounts are in `pads`, or in the input "pad", which has those of
// the last dimensions. The constant is `constant_value`, or the input "pad_value".
class pad : public Operation {
 public:
  std::vector<int64_t> pads;         // before and after each input dimension; 0 if "pad" has them
  uint32_t mode = pad_constant;      // a border_kind
  float constant_value = 0;

  // Whether the border is 0, so that operations with implicit zero padding can absorb it.
  bool is_zero_constant_pad() const;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool find_fusion() override { return find_consuming_pad(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  pad_amount amount(size_t dimension) const;
  pad* find_consuming_pad() const;   // the only consumer, if one `pad` can do the work of both; or null
};

// Repeats "input" reps[k] times along dimension k.
class tile : public Operation {
 public:
  std::vector<int32_t> reps;         // -1 for each dimension if they are in the input "reps"

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool find_fusion() override;
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  ShapeDeduction make_shape_deduce_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
