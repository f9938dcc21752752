// The compiler's operations for 1D and 2D convolutions, ordinary and transposed. How they become kernel calls:
// - rewrites.cpp, to_matvec.cpp and lowering.cpp change the graph around the convolution.
// - choice.h chooses a kernel id. The table in conv_kernels.h has the function that writes the kernel's record, a
//   struct with its parameters, to the serialized graph.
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

// Base class of convolutions and their gradients. 1D convolutions have images with a single row.
class conv_base : public window_op<2> {
 public:
  std::array<int64_t, 4> excess_end_pads{};          // padding that make_pads_symmetric added: top, bottom, left, right
  int64_t inputs_per_group = IR::dynamic_size;       // input channels of a group, from the shape of the weights

  bool supports_bf16() const override { return false; }

 protected:
  // Returns the parameters of the layer that computes `out` from `in`.
  conv_layer_parameters make_layer_for_tensors(const Tensor& in, const Tensor& out) const;

  // Makes the padding symmetric, as kernels need it: increases the padding at the bottom and on the right to that at
  // the top and on the left, and stores the increase in `excess_end_pads`. Changes nothing if the bottom or right side
  // has more.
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
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

  // Changes the operation to one that kernels support: replaces a transposed convolution that has no kernel by an
  // ordinary one with a dilated input, and makes the padding symmetric. Call this after the operation was added to its
  // subgraph.
  void lower();

  // The functions in the table of conv_kernels.h read these properties of the operation.
  uint32_t kernel_id() const { return kernel_id_; }
  // Returns the properties that the choice of a kernel depends on. With TargetUnit::None, kernels for all processing
  // units are allowed.
  conv_settings settings(TargetUnit unit = TargetUnit::None) const;
  conv_layer_parameters make_model_layer() const;
  // Returns the same parameters as make_model_layer, but with packed weights, the fused activation, and single columns
  // converted to rows.
  conv_layer_parameters make_layer_parameters() const;
  weight_format kernel_weight_format() const;
  weight_format repack_format() const { return repack_format_; }

 private:
  // Fusions and other changes of the graph, in the order in which they are tried. Each function returns whether the
  // change is possible, and makes it only if `apply` is true.
  using rewrite = bool (conv::*)(bool apply);
  static const rewrite rewrites[];
  bool try_fuse_activation(bool apply);
  bool try_swap_copy_and_activation(bool apply);
  bool try_fuse_slice(bool apply);
  bool try_fuse_weights_cast(bool apply);
  bool try_fuse_depalettization(bool apply);
  bool try_fuse_dequantization(bool apply);
  bool try_fuse_pad(bool apply);
  bool try_convert_to_matvec(bool apply);
  void replace_by_matvecs();
  void convert_to_ordinary_convolution();
  void replace_unsupported_pads();

  uint32_t choose_forward_kernel(TargetUnit unit) const;
  uint32_t choose_transposed_kernel(TargetUnit unit) const;      // returns 0 if no kernel supports the layer
  int repack_weights();

  uint32_t kernel_id_ = 0;
  VELTDataLayout weights_layout_ = VELTDataLayoutConvolutionWeightsOIHW;
  weight_format repack_format_ = weight_format::none;        // how "weights" are packed
  bool decompresses_weights_ = false;    // "weights" are the output of an `affine_dequantize_weights_repack`
};

// Dilates the spatial dimensions of "input": inserts `strides` - 1 zeros between adjacent elements.
class conv_transpose_manipulate_input : public Operation {
 public:
  std::array<int64_t, 2> strides{1, 1};              // for rows, columns

  std::string to_string() const override;
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  int validate() override;
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
