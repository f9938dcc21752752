// 1D and 2D convolutions in the compiler, ordinary and transposed. The way to a kernel call:
// - rewrites.cpp, to_matvec.cpp and lowering.cpp change the graph around the convolution.
// - choice.h chooses a kernel id. The table in conv_kernels.h has the function that writes its record.
// - repack.cpp packs the weights.
// - kernels.cpp verifies the record before a graph is executed.
// - conv_exec.cpp converts the record to a `convolution`, which kernels/convolution/ computes.
#pragma once

#include "ops/activation/activation_op.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/weight_formats.h"
#include "ops/convolution/window_op.h"

#include <memory>

namespace velt::graph_compiler::op {

// What convolutions and their gradients have in common. 1D convolutions have images with height 1.
class conv_base : public window_op<2> {
 public:
  std::array<int64_t, 4> excess_end_pads{};          // top, bottom, left, right; see `make_pads_symmetric`
  int64_t inputs_per_group = IR::dynamic_size;       // as in the model's weights

  bool supports_bf16() const override { return false; }

 protected:
  // Returns the parameters of the layer between two image tensors.
  conv_layer_parameters describe_layer(const Tensor& in, const Tensor& out) const;

  // Kernels need the same padding on both sides. If there is more padding before the input than after it, uses the
  // larger one for both sides, and stores the difference in `excess_end_pads`. Otherwise changes nothing.
  void make_pads_symmetric();
};

// Computes "output" from "input" [N, C, (H,) W], "weights" [O, C / groups, (kH,) kW], and optionally "bias" [O].
class conv : public conv_base {
 public:
  bool transposed = false;
  std::unique_ptr<elementwise_activation> activation;

  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  bool find_fusion() override;
  bool apply_fusion() override;
  uint64_t get_scratch_size(TargetUnit unit) const override;
  SupportedUnits supported_target_units() const override;
  int finalize_kernel(TargetUnit unit) override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

  // Converts a transposed convolution to an ordinary one with dilated input, and the padding to that of the kernels.
  // The operation has to be in its subgraph.
  void lower();

  // For the table of kernels: see conv_kernels.h.
  uint32_t kernel_id() const { return kernel_id_; }
  conv_settings settings(TargetUnit unit = TargetUnit::None) const;  // None: any unit
  conv_layer_parameters describe_own_layer() const;
  conv_layer_parameters make_layer_parameters() const;      // with single-column images converted to single rows
  weight_format kernel_weight_format() const;
  weight_format repack_format() const { return repack_format_; }

 private:
  // Local rewrites, in the order in which they are tried. Each returns whether it applies, and changes the graph if
  // `apply` is set.
  using rewrite = bool (conv::*)(bool apply);
  static const rewrite rewrites[];
  bool fuse_activation(bool apply);
  bool swap_copy_and_activation(bool apply);
  bool fuse_slice(bool apply);
  bool fuse_weights_cast(bool apply);
  bool fuse_depalettization(bool apply);
  bool fuse_dequantization(bool apply);
  bool fuse_pad(bool apply);
  bool convert_to_matvec(bool apply);
  void replace_by_matvecs();
  void lower_transposed();
  void lower_pads();

  uint32_t choose_kernel(TargetUnit unit) const;
  uint32_t choose_transposed_kernel(TargetUnit unit) const;      // 0 if there is none
  int repack_weights();

  uint32_t kernel_id_ = 0;
  VELTDataLayout weights_layout_ = VELTDataLayoutConvolutionWeightsOIHW;
  weight_format repack_format_ = weight_format::none;        // of packed "weights"
  bool decompresses_weights_ = false;    // "weights" come from an `affine_dequantize_weights_repack`
};

// Dilates "input": inserts zeros, so that the elements of spatial dimensions are `strides` apart.
class conv_transpose_manipulate_input : public Operation {
 public:
  std::array<int64_t, 2> strides{1, 1};              // height, width

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
