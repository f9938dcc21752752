// Operations that apply activation functions or softmax.
#pragma once

#include "ops/arithmetic/elementwise_op.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

class elementwise_activation : public elementwise_op {
 public:
  explicit elementwise_activation(std::string_view name);

  VELTActivationFunction function;       // VELTActivationFunctionIdentity if the operator's name is unknown
  // Parameters of the function. They are also passed as inputs if weights are stored separately from the graph.
  float alpha = 0, beta = 0;

  // Whether the parameters of the function are passed as inputs. Such an activation can't be fused into the operation
  // before it, which only supports constant parameters.
  bool has_parameter_inputs() const { return find_input("alpha") || find_input("beta"); }
  VELTActivation to_activation() const { return {function, alpha, beta, {}}; }

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
  bool has_same_attributes(const Operation& other) const override;
};

// Applies an activation function with different parameters for each channel (dimension 1). The parameters are tensors.
class channelwise_activation : public Operation {
 public:
  explicit channelwise_activation(std::string_view name);

  VELTActivationFunction function;       // PReLU per channel, or softplus

  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

class softmax : public Operation {
 public:
  uint64_t axis = 0;                     // dimension along which the softmax is computed; 0 is the outermost one
  bool log_softmax = false;

  std::string to_string() const override;
  int validate() override;
  bool find_fusion() override;
  bool apply_fusion() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
