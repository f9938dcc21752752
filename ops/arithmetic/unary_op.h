// Functions of one tensor, and the choice between two.
#pragma once

#include "ops/arithmetic/elementwise_op.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

class unary_arithmetic : public elementwise_op {
 public:
  explicit unary_arithmetic(std::string_view name);

  uint32_t function;               // of arithmetic_functions; 0 for a name that is none
  float epsilon = 0, alpha = 0, beta = 0;   // bound as inputs too when weights are kept apart from the graph

  bool has_parameter_inputs() const;

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return function == VELTArithmeticClip || function == VELTArithmeticThreshold; }
  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
  bool has_same_attributes(const Operation& other) const override;
};

// "input1" where "input0" is true, else "input2".
class ternary_arithmetic : public elementwise_op {
 public:
  explicit ternary_arithmetic(std::string_view name);

  uint32_t function;               // select, or no_code

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool knows_bf16() const override { return false; }
  bool can_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
