// Operations that fill a tensor with one value.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/model_number.h"

#include <optional>

namespace velt::graph_compiler::op {

class fill_base : public Operation {
 public:
  std::optional<model_number> value;                   // nullopt if it is the input "value", which has the output's
                                                       // type

 protected:
  int check_value();
  // Returns "out = <name>(<shape_text>, value=...)".
  std::string format_call(std::string_view name, const std::string& shape_text) const;
  // Returns the value as an element of the output's type, for the record. It is 0 if the value is an input, which is
  // then the last one of the call.
  uint32_t encoded_value() const;
};

// The output has the sizes in `shape`, or in the int32 vector "shape".
class fill : public fill_base {
 public:
  std::vector<int32_t> shape;

  std::string to_string() const override;
  int validate() override;
  // If the shape is a concatenation of constants and sizes of tensors, reads these directly.
  bool find_fusion() override { return find_shape_concat(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  const Operation* find_shape_concat() const;
};

// The output has the shape of "input", whose data isn't read.
class fill_like : public fill_base {
 public:
  std::string to_string() const override;
  int validate() override;
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Size i of the output is the constant "input<i>", or size number "index<i>" of the tensor "input<i>".
class fill_like_concatenated_shapes : public fill_base {
 public:
  std::vector<bool> from_shape;                  // element i: whether size i is that of a tensor

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
