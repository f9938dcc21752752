// One-hot vectors, and the positions of non-zero elements.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/model_number.h"

namespace velt::graph_compiler::op {

// Expands each element of "indices" to a vector along a new dimension, which has `on_value` at this index and
// `off_value` elsewhere.
class one_hot : public Operation {
 public:
  int32_t axis = -1;                             // the new dimension; -1 if it isn't set
  int32_t one_hot_vector_size = -1;              // -1 if it is the input of this name
  model_number on_value, off_value;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Writes the positions of all non-zero elements of "input", as rows of coordinates.
class non_zero : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  bool supports_bf16() const override { return false; }
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
