// Tensors that grow: a border round them, or repetitions of the whole.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/grow.h"

namespace velt::graph_compiler::op {

// "output" is "input" with a border. The amounts stand in `pads`, or in the input "pad" for the last dimensions; the
// constant in `constant_value`, or in the input "pad_value".
class pad : public Operation {
 public:
  std::vector<int64_t> pads;         // before and after each dimension of the input; zeros when "pad" has them
  uint32_t mode = pad_constant;      // a border_kind
  float constant_value = 0;

  // Whether the border holds zeros, which other operations can imagine round their input.
  bool is_zero_constant_pad() const;

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool find_fusion() override { return pad_behind(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  pad_amount amount(size_t dimension) const;
  pad* pad_behind() const;           // that alone reads the output and can do the work of both
};

// "output" is "input", reps[k] times along dimension k.
class tile : public Operation {
 public:
  std::vector<int32_t> reps;         // -1 for each dimension when the input "reps" has the counts

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool find_fusion() override;
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  ShapeCompanion make_shape_deduce_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
