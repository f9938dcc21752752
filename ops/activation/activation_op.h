// Operations that apply activation functions or softmax.
#pragma once

#include "ops/arithmetic/elementwise_op.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

class elementwise_activation : public elementwise_op {
 public:
  explicit elementwise_activation(std::string_view name);

  VELTActivationFunction function;       // the identity if the operator's name is unknown
  // Inputs with these names replace the values, if weights are stored separately from the graph.
  float alpha = 0, beta = 0;

  // Whether the parameters are inputs. Operations that fuse an activation only support constant parameters.
  bool has_parameter_inputs() const { return find_input("alpha") || find_input("beta"); }
  VELTActivation to_activation() const { return {function, alpha, beta, {}}; }

  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
  bool has_same_attributes(const Operation& other) const override;
};

// Applies an activation function with different parameters for each channel (dimension 1). The parameters are tensors.
class channelwise_activation : public Operation {
 public:
  explicit channelwise_activation(std::string_view name);

  VELTActivationFunction function;       // PReLU or softplus

  std::string to_string() const override;
  int validate() override;
  bool can_use_view(const Tensor& tensor, const Tensor& view) const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

class softmax : public Operation {
 public:
  uint64_t axis = 0;                     // dimension of the input; 0 is the outermost
  bool log_softmax = false;

  std::string to_string() const override;
  int validate() override;
  bool find_fusion() override;
  bool apply_fusion() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
