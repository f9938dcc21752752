// One-hot vectors, and the places of elements that are not 0.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/fill/model_number.h"

namespace velt::graph_compiler::op {

// Each element of "indices" becomes a vector along a new dimension: `on_value` at that place, else `off_value`.
class one_hot : public Operation {
 public:
  int32_t axis = -1;                             // of the new dimension; -1 is none
  int32_t one_hot_vector_size = -1;              // or the input of that name
  model_number on_value, off_value;

  std::string to_string() const override;
  int validate() override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// The places of all elements of "input" that are not 0, as rows of coordinates.
class non_zero : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  bool knows_bf16() const override { return false; }
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
