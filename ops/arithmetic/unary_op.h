// Operations that apply a function to each element of a tensor, and the operation that selects elements from two
// tensors.
#pragma once

#include "ops/arithmetic/elementwise_op.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

class unary_arithmetic : public elementwise_op {
 public:
  explicit unary_arithmetic(std::string_view name);

  uint32_t function;               // a VELTArithmeticFunctionCode; 0 if the operator's name is unknown
  // Constants of the function. If weights are stored separately from the graph, inputs with these names replace them.
  float epsilon = 0, alpha = 0, beta = 0;

  bool has_parameter_inputs() const;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override {
    return function == VELTArithmeticClip || function == VELTArithmeticThreshold;
  }
  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
  bool has_same_attributes(const Operation& other) const override;
};

// Selects an element of "input1" where "input0" is true, and of "input2" elsewhere.
class ternary_arithmetic : public elementwise_op {
 public:
  explicit ternary_arithmetic(std::string_view name);

  uint32_t function;               // VELTArithmeticSelect, or `no_code`

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool supports_bf16() const override { return false; }
  bool can_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
