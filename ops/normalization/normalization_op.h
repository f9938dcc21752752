// Normalizations as operations of a graph: (x - mean) / sqrt(variance + epsilon) * gamma + beta, then an activation,
// and then an addend. Kinds differ in the dimensions that a mean covers.
#pragma once

#include "graph/compiler/operation.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

enum class norm_kind : uint8_t {
  batch, instance, layer,
  layer_training,                        // divides the variance by n - 1
  channel,                               // also divides by n - 1; adds epsilon to the deviation
  channel_v2
};

// The inputs are "input", and optionally "gamma" and "beta" (both or neither), "epsilon" and "addend". Batch
// normalization also has "mean" and "variance"; the variance is replaced by "rsqrtvar" before the graph is written.
class normalization : public Operation {
 public:
  // `name` is an operator, "channel_norm" or "channel_norm_v2".
  explicit normalization(std::string_view name);

  const norm_kind norm;
  std::string name() const;
  float epsilon = 1e-5f;
  VELTActivation activation{};           // function 0: none

  std::string to_string() const override;
  bool find_fusion() override { return find_activation() || find_addition(); }
  bool apply_fusion() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  int validate() override;
  SupportedUnits supported_target_units() const override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
  bool supports_bf16() const override { return false; }
  // Variances overflow fp16 long before the standard deviations do.
  bool prefers_fp32(std::string_view operand) const override { return operand == "variance"; }

 protected:
  virtual std::string print_axes() const { return {}; }
  virtual int check_shapes() const;
  // Sets the parameters and the id of the kernel, which may be a single-threaded one.
  virtual void set_kernel(IR::gen::Operation& call, TargetUnit unit) const;
  float stored_epsilon() const { return find_input("epsilon") ? -1 : epsilon; }

 private:
  Operation* find_activation() const;
  Operation* find_addition() const;
  int validate_parameters() const;
  void cast_parameter(const char* name);
  void store_inverse_deviation();
};

// Covers any dimensions. Without axes, each element is a group of its own.
class layer_norm : public normalization {
 public:
  explicit layer_norm(std::string_view name = "layer_norm") : normalization(name) {}

  std::vector<uint64_t> axes;            // in ascending order

  bool find_fusion() override { return normalization::find_fusion() || is_between_transposes(); }
  bool apply_fusion() override;

 protected:
  std::string print_axes() const override;
  int check_shapes() const override;
  void set_kernel(IR::gen::Operation& call, TargetUnit unit) const override;

 private:
  bool is_between_transposes() const;
};

}  // namespace velt::graph_compiler::op
