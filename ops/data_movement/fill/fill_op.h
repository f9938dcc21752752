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
  // One element of the output's type; 0 when it comes from the input, which `add_value` lists behind the others.
  uint32_t element() const;
  void add_value(IR::gen::Operation& call, const TensorMap& tensors) const;
};

// Of the sizes in `shape`, or those in the int32 vector "shape".
class fill : public fill_base {
 public:
  std::vector<int32_t> shape;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Of the sizes of "input", whose data nobody reads.
class fill_like : public fill_base {
 public:
  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
