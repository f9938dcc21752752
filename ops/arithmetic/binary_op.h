// Operations that compute or compare the elements of two tensors.
#pragma once

#include "ops/arithmetic/elementwise_op.h"

#include <velt/functions.h>

namespace velt::graph_compiler::op {

class binary_arithmetic : public elementwise_op {
 public:
  explicit binary_arithmetic(std::string_view name);

  uint32_t function;               // a VELTArithmeticFunctionCode, or `no_code`
  bool mixed_precision = false;    // whether this is an addition with both fp16 and fp32 operands

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return function == VELTArithmeticMax || function == VELTArithmeticMin; }
  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_constexpr_replace() const override;
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 protected:
  bool can_overwrite_dynamic_inputs() const override { return true; }

 private:
  void remove_fp16_casts();
};

// Compares the elements of two tensors, or applies a logical function to the elements of two boolean tensors.
class binary_relational : public elementwise_op {
 public:
  explicit binary_relational(std::string_view name);

  uint32_t comparison;             // a VELTComparisonOperator, or `no_code`

  std::string to_string() const override;
  int validate() override;
  bool compares_elements() const override { return true; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
