// Operations that pad tensors with a border, or tile them.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/grow.h"

namespace velt::graph_compiler::op {

// Copies "input" to "output" and adds a border. The numbers of border elements are in `pads`, or for the last
// dimensions in the input "pad". The constant is `constant_value`, or the input "pad_value".
class pad : public Operation {
 public:
  // Border elements before and after each dimension; 0 if the input "pad" supplies them.
  std::vector<int64_t> pads;
  uint32_t mode = pad_constant;      // a value of `border_kind`
  float constant_value = 0;

  // Whether the border is the constant 0. Operations with implicit zero padding can replace such a pad.
  bool is_zero_constant_pad() const;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool find_fusion() override { return find_consuming_pad(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  pad_amount get_border_amount(size_t dimension) const;
  // The only consumer, if it is a `pad` that can be merged with this one; otherwise null.
  pad* find_consuming_pad() const;
};

// Repeats "input" reps[k] times along dimension k.
class tile : public Operation {
 public:
  std::vector<int32_t> reps;         // -1 for each dimension if the input "reps" supplies the numbers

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
