// Operations that pad tensors with a border (`pad`), or repeat them along their dimensions (`tile`).
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/pad/grow.h"

namespace velt::graph_compiler::op {

// Pads "input" with a border. `pads` holds the numbers of border elements, or the input "pad", which may list only the
// last dimensions. The constant for the border is `constant_value`, or the input "pad_value".
class pad : public Operation {
 public:
  // pads[2 * k] and pads[2 * k + 1]: border elements before and after dimension k; 0 if the input "pad" supplies them
  std::vector<int64_t> pads;
  uint32_t mode = pad_constant;      // a value of `border_kind`
  float constant_value = 0;

  // Whether the border consists of zeros. The `pad` can then be removed if the next operation has zero padding itself,
  // such as a convolution.
  bool is_zero_constant_pad() const;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool find_fusion() override { return find_mergeable_consumer(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  pad_amount get_pad_amount(size_t dimension) const;
  int check_copied_border();
  // Returns the only consumer of the output, if it is a `pad` that can be merged with this one. Otherwise returns null.
  pad* find_mergeable_consumer() const;
};

// Repeats "input" reps[k] times along dimension k.
class tile : public Operation {
 public:
  std::vector<int32_t> reps;         // number of repetitions along each dimension; -1 if the input "reps" supplies them

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool find_fusion() override;
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  ShapeDeduction make_shape_deduce_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
