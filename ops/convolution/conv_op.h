// Convolutions of one and two dimensions, plain and transposed, as the compiler knows them. From here to the kernel:
// rewrites.cpp, to_matvec.cpp and lowering.cpp change the graph around them; choice.h chooses a kernel id, whose row in
// conv_kernels.h writes the record; repack.cpp brings weights into its order; kernels.cpp checks records before a graph
// runs; conv_exec.cpp makes a `convolution` of one, which kernels/convolution/ computes.
#pragma once

#include "ops/activation/activation_op.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/weight_formats.h"
#include "ops/convolution/window_op.h"

#include <memory>

namespace velt::graph_compiler::op {

// What a convolution and its gradient have in common. A convolution of one dimension is one of images that are one row
// high.
class conv_base : public window_op<2> {
 public:
  std::array<int64_t, 4> end_excess{};               // top, bottom, left, right; see `make_pads_symmetric`
  int64_t group_inputs = IR::dynamic_size;           // channels, as the model's weights have them

  bool knows_bf16() const override { return false; }

 protected:
  // The layer that leads from one image tensor to another.
  conv_layer_parameters describe_layer(const Tensor& from, const Tensor& to) const;

  // Kernels take pads of one size on both sides; the larger one in front may serve for both, and `end_excess` says by
  // how much the end is too large. Others stay as they are.
  void make_pads_symmetric();
};

// "output" from "input" [N, C, (H,) W], "weights" [O, C / groups, (kH,) kW] and, where there is one, "bias" [O].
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

  // Once the operation is in its subgraph: a transposed convolution becomes an ordinary one over an input with zeros
  // between its elements, and pads become those of the kernels.
  void lower();

  // What kernels ask: see conv_kernels.h.
  uint32_t kernel_id() const { return kernel_id_; }
  conv_choice choice(TargetUnit unit = TargetUnit::None) const;      // None: any
  conv_layer_parameters describe_own_layer() const;
  conv_layer_parameters make_layer_parameters() const;      // columns of one-column images are rows there
  weight_format format_of_weights() const;                  // that the kernel reads
  weight_format repack_format() const { return repack_format_; }

 private:
  // Local rewrites, in the order in which they are tried: each answers whether it applies here, and changes the graph
  // when `apply` says so.
  using rewrite = bool (conv::*)(bool apply);
  static const rewrite rewrites[];
  bool take_activation(bool apply);
  bool swap_copy_and_activation(bool apply);
  bool take_slice(bool apply);
  bool skip_weights_cast(bool apply);
  bool read_palette(bool apply);
  bool restore_weights_in_place(bool apply);
  bool take_pad(bool apply);
  bool become_matvec(bool apply);
  void replace_by_matvecs();
  void lower_transposed();
  void settle_pads();

  uint32_t choose_kernel(TargetUnit unit) const;
  uint32_t choose_transposed_kernel(TargetUnit unit) const;      // 0: there is none
  int repack_weights();

  uint32_t kernel_id_ = 0;
  VELTDataLayout weights_layout_ = VELTDataLayoutConvolutionWeightsOIHW;
  weight_format repack_format_ = weight_format::none;        // of "weights" that are stored in another order
  bool restores_weights_ = false;        // "weights" come from an `affine_dequantize_weights_repack`
};

// "input" with zeros between its elements: `strides` of the spatial dimensions say how far apart they come to lie.
class conv_transpose_manipulate_input : public Operation {
 public:
  std::array<int64_t, 2> strides{1, 1};              // height, width

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool knows_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
