// Normalizations as operations of a graph: (x - mean) / sqrt(variance + epsilon) * gamma + beta, then an activation and
// an addend. Kinds differ in what a mean is taken over.
#pragma once

#include "graph/compiler/operation.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

enum class norm_kind : uint8_t {
  batch, instance, layer,
  layer_training,                        // the variance divides by n - 1
  channel,                               // so it does, and epsilon is added to the deviation
  channel_v2
};

// Inputs "input", "gamma" and "beta" (both or neither), "epsilon" and "addend" where they are bound; "mean" and
// "variance" for a batch normalization, whose variance becomes "rsqrtvar" before the graph is written.
class normalization : public Operation {
 public:
  // By the name of an operator, or "channel_norm" or "channel_norm_v2".
  explicit normalization(std::string_view name);

  const norm_kind norm;
  std::string name() const;
  float epsilon = 1e-5f;
  VELTActivation activation{};           // code 0: none

  std::string to_string() const override;
  bool find_fusion() override { return activation_behind() || sum_behind(); }
  bool apply_fusion() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  int validate() override;
  SupportedUnits supported_target_units() const override;
  int repack_data(TargetUnit unit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
  bool knows_bf16() const override { return false; }
  // Variances leave the range of fp16 long before their deviations do.
  bool prefers_fp32(std::string_view operand) const override { return operand == "variance"; }

 protected:
  virtual std::string print_axes() const { return {}; }
  virtual int check_shapes() const;
  // The kernel's parameters and its id, or that of its single-threaded twin.
  virtual void set_kernel(IR::gen::Operation& call, TargetUnit unit) const;
  float stored_epsilon() const { return find_input("epsilon") ? -1 : epsilon; }

 private:
  Operation* activation_behind() const;
  Operation* sum_behind() const;
  int validate_parameters() const;
  void cast_parameter(const char* name);
  void store_inverse_deviation();
};

// Over any dimensions; over none, every element is alone.
class layer_norm : public normalization {
 public:
  explicit layer_norm(std::string_view name = "layer_norm") : normalization(name) {}

  std::vector<uint64_t> axes;            // ascending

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
