// Operations that fill a tensor with one value.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/numeric_constant.h"

#include <optional>

namespace velt::graph_compiler::op {

class fill_base : public Operation {
 public:
  std::optional<numeric_constant> value;               // the fill value; nullopt if the input "value" supplies it

 protected:
  int check_value_type();
  // Returns "out = name(shape_text, value=...)".
  std::string format_call(std::string_view name, const std::string& shape_text) const;
  // Returns the bits of the fill value, converted to the output's type, to store them in the serialized operation.
  // Returns 0 if the value is an input.
  uint32_t get_value_bits() const;
};

// Fills an output whose shape is given by `shape`, or by the int32 vector "shape".
class fill : public fill_base {
 public:
  std::vector<int32_t> shape;

  std::string to_string() const override;
  int validate() override;
  // If the input "shape" is a concatenation of constants and sizes of tensors, replaces the operation by one that reads
  // these sizes directly from the tensors.
  bool find_fusion() override { return find_replaceable_shape_concat(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  const Operation* find_replaceable_shape_concat() const;
};

// Fills an output that has the shape of "input". Doesn't read the elements of "input".
class fill_like : public fill_base {
 public:
  std::string to_string() const override;
  int validate() override;
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Fills an output whose sizes come from several inputs. Size i is either the value of "input<i>", or a size of the
// tensor "input<i>", in the dimension that "index<i>" contains.
class fill_like_concatenated_shapes : public fill_base {
 public:
  // from_shape[i] tells what "input<i>" contributes to size i of the output: a size of its shape if true, and otherwise
  // its value.
  std::vector<bool> from_shape;

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
