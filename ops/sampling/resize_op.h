// The compiler's operations that resize images, crop them, or sample them at given coordinates.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/sampling/records.h"

namespace velt::graph_compiler::op {

// Resizes the last two dimensions of "input". An optional "shape" input contains the new sizes as its last values.
class resize : public Operation {
 public:
  enum resize_modes : uint32_t { upsample_nearest, upsample_bilinear, resize_nearest, resize_bilinear, by_shape };
  uint32_t resize_mode;                  // by_shape: the model hasn't specified an interpolation yet
  uint32_t sampling_mode = 3;            // a `resize_alignment`: standard
  double scale_factor_height = 0, scale_factor_width = 0;
  int32_t target_size_height = 0, target_size_width = 0;
  uint32_t resized_dims = 0;

  explicit resize(const std::string& canonical_name);
  bool is_upsampling() const { return resize_mode == upsample_nearest || resize_mode == upsample_bilinear; }
  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return resize_mode == upsample_nearest || resize_mode == resize_nearest; }
  bool supports_bf16() const override { return false; }
  TensorSet shape_input_names() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Samples the images "input" at the positions in "coordinates".
class resample : public Operation {
 public:
  velt_graph_resample_params params{};

  std::string to_string() const override;
  int validate() override;
  // nearest-neighbour sampling copies elements
  bool forwards_elements() const override {
    return sampling_interpolation{params.rules.sampling_mode} == sampling_interpolation::nearest;
  }
  bool can_partition() const override { return false; }
  bool requires_fp32(std::string_view operand, VELTDataType) const override { return operand == "coordinates"; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Samples the images "input" on a regular grid of positions, transformed by the affine matrix in each row of
// "transform_matrix". An output size of 0 stands for the size of the input.
class affine : public Operation {
 public:
  velt_graph_affine_params params{};

  std::string to_string() const override;
  int validate() override;
  bool can_partition() const override { return false; }
  bool requires_fp32(std::string_view operand, VELTDataType) const override { return operand == "transform_matrix"; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  int finalize_kernel(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Crops "boxes" from the images "input", and resizes all crops to the same size. There are three shapes of "boxes":
// - [N, 4]: each box is cropped from one image. An optional "box_indices" contains the indices of these images.
// - [N, 1, 4, 1, 1]: each box is cropped from all images.
// - [N, 1, 5, 1, 1]: each box is cropped from one image, whose index is the first of the five values.
class crop_resize : public Operation {
 public:
  crop_resize_parameters crop{.normalized_coordinates = 0,
                              .spatial_scale = 1,
                              .pad_value = 0,
                              .sampling_mode = 0,
                              .box_coordinate_mode = 0,
                              .method = 1};                // linear interpolation
  int32_t target_height = 0, target_width = 0;

  std::string to_string() const override;
  int validate() override;
  bool supports_bf16() const override { return false; }
  bool requires_fp32(std::string_view operand, VELTDataType narrower) const override {
    return operand == "boxes" || Operation::requires_fp32(operand, narrower);
  }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
