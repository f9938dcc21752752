// The operations `one_hot`, which expands indices to vectors, and `non_zero`, which finds non-zero elements.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/numeric_constant.h"

namespace velt::graph_compiler::op {

// Expands each element i of "indices" to a vector along a new dimension. The vector has `on_value` at position i, and
// `off_value` elsewhere.
class one_hot : public Operation {
 public:
  int32_t axis = -1;                             // index of the new dimension in "output"; -1 if not set
  // Length of the vectors; -1 if the input "one_hot_vector_size" supplies it.
  int32_t one_hot_vector_size = -1;
  numeric_constant on_value, off_value;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Writes the coordinates of each non-zero element of "input" as a row of "output".
class non_zero : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  bool supports_bf16() const override { return false; }
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
