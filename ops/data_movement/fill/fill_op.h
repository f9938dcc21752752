// Tensors that hold one value everywhere.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/model_number.h"

#include <optional>

namespace velt::graph_compiler::op {

class fill_base : public Operation {
 public:
  std::optional<model_number> value;                   // or the input "value", which has the output's type

 protected:
  int check_value();
  // "out = fill(<what>, value=...)"
  std::string describe(std::string_view name, const std::string& what) const;
  // One element of the output's type; 0 when it comes from the input, which calls list behind the others.
  uint32_t element() const;
};

// Of the sizes in `shape`, or those in the int32 vector "shape".
class fill : public fill_base {
 public:
  std::vector<int32_t> shape;

  std::string to_string() const override;
  int validate() override;
  // A shape that is joined from constants and sizes of tensors needs no tensor of its own.
  bool find_fusion() override { return joined_shape(); }
  bool apply_fusion() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  const Operation* joined_shape() const;
};

// Of the sizes of "input", whose data nobody reads.
class fill_like : public fill_base {
 public:
  std::string to_string() const override;
  int validate() override;
  bool knows_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Of sizes that are constants, "input0", "input1", ..., or dimension "index<i>" of the tensor "input<i>".
class fill_like_concatenated_shapes : public fill_base {
 public:
  std::vector<bool> from_shape;                  // a dimension of a tensor

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
