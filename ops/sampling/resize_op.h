// Images resized, and sampled at places that other tensors name.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/sampling/records.h"

namespace velt::graph_compiler::op {

// "output" from "input", along the last two dimensions. With "shape" its last values are the sizes.
class resize : public Operation {
 public:
  enum resize_modes : uint32_t { upsample_nearest, upsample_bilinear, resize_nearest, resize_bilinear, by_shape };
  uint32_t resize_mode;                  // `by_shape` until the model has named an interpolation
  uint32_t sampling_mode = 3;            // `corners`
  double scale_factor_height = 0, scale_factor_width = 0;
  int32_t target_size_height = 0, target_size_width = 0;
  uint32_t resized_dims = 0;

  explicit resize(const std::string& canonical_name);
  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return resize_mode == upsample_nearest || resize_mode == resize_nearest; }
  bool knows_bf16() const override { return false; }
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// "output" from "input" at the places in "coordinates".
class resample : public Operation {
 public:
  velt_graph_resample_params record{};

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return record.rules.sampling_mode == 1; }      // nearest
  bool can_partition() const override { return false; }
  bool stays_fp32(std::string_view operand, VELTDataType) const override { return operand == "coordinates"; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// "output" from "input", whose grid each row of "transform_matrix" moves. Missing sizes are those of the input.
class affine : public Operation {
 public:
  velt_graph_affine_params record{};

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  bool stays_fp32(std::string_view operand, VELTDataType) const override { return operand == "transform_matrix"; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// "output" from "input": the boxes in "boxes", each brought to one size. "boxes" has five dimensions, or two; then
// "box_indices" may name the image of each.
class crop_resize : public Operation {
 public:
  crop_resize_parameters crop{0, 1, 0, 0, 0, 1};
  int32_t target_height = 0, target_width = 0;

  std::string to_string() const override;
  int validate() override;
  bool knows_bf16() const override { return false; }
  bool stays_fp32(std::string_view operand, VELTDataType narrower) const override {
    return operand == "boxes" || Operation::stays_fp32(operand, narrower);
  }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
