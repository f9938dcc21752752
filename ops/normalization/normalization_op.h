// Operations that normalize a tensor: (x - mean) / sqrt(variance + epsilon) * gamma + beta. The result may also pass
// through an activation, and then an addend may be added to it. The kinds of normalization differ in the dimensions
// over which mean and variance are computed.
#pragma once

#include "graph/compiler/operation.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

enum class norm_kind : uint8_t {
  batch, instance, layer,
  layer_training,                        // divides by n - 1 instead of n to compute the variance
  // Also divides by n - 1 to compute the variance, and adds epsilon to the standard deviation instead of the variance.
  channel,
  channel_v2
};

// A normalization of the tensor "input". Optional inputs are "gamma" with "beta", "epsilon", and "addend". Batch
// normalization also has the inputs "mean" and "variance". Before the graph is written, "variance" is replaced by
// "rsqrtvar", which is 1 / sqrt(variance + epsilon).
class normalization : public Operation {
 public:
  // `name` is the name of the operator. It is "channel_norm" or "channel_norm_v2" for a normalization that replaces
  // several operations of the model.
  explicit normalization(std::string_view name);

  const norm_kind norm;
  std::string name() const;
  float epsilon = 1e-5f;
  VELTActivation activation{};           // activation that was fused into this operation; function 0 if there is none

  std::string to_string() const override;
  bool find_fusion() override { return find_fusible_activation() || find_fusible_addition(); }
  bool apply_fusion() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  int validate() override;
  SupportedUnits supported_target_units() const override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
  bool supports_bf16() const override { return false; }
  // The variance should stay fp32, because it exceeds the range of fp16 long before the standard deviation does.
  bool prefers_fp32(std::string_view operand) const override { return operand == "variance"; }

 protected:
  virtual std::string describe_axes() const { return {}; }
  virtual int check_shapes() const;
  // Sets the id of the kernel and its parameters. Single-threaded kernels have ids of their own.
  virtual void set_kernel_and_parameters(IR::gen::Operation& call, TargetUnit unit) const;
  float stored_epsilon() const { return find_input("epsilon") ? -1 : epsilon; }

 private:
  Operation* find_fusible_activation() const;
  Operation* find_fusible_addition() const;
  int validate_parameters() const;
  void cast_parameter_to_output_type(const char* name);
  void replace_variance_by_inverse_deviation();
};

// Normalizes over any dimensions. If `axes` is empty, each element is normalized on its own.
class layer_norm : public normalization {
 public:
  explicit layer_norm(std::string_view name = "layer_norm") : normalization(name) {}

  std::vector<uint64_t> axes;            // in ascending order

  bool find_fusion() override { return normalization::find_fusion() || is_between_transposes(); }
  bool apply_fusion() override;

 protected:
  std::string describe_axes() const override;
  int check_shapes() const override;
  void set_kernel_and_parameters(IR::gen::Operation& call, TargetUnit unit) const override;

 private:
  bool is_between_transposes() const;
  void set_kernel_for_last_axes(IR::gen::Operation& call, size_t first_axis) const;
  void set_kernel_for_any_axes(IR::gen::Operation& call) const;
};

}  // namespace velt::graph_compiler::op
