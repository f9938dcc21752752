// Operations that compute reductions and prefix sums.
#pragma once

#include "graph/compiler/operation.h"

#include <velt/reduction.h>

namespace velt::graph_compiler::op {

class reduce : public Operation {
 public:
  explicit reduce(std::string_view name);

  VELTReductionFunction function;        // `no_code` if the operator name is unknown
  bool keep_dims = false;                // whether reduced axes remain in the output, with size 1
  std::vector<int64_t> axes;             // the reduced axes in ascending order; 0 is the outermost one

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return function == VELTReductionMax || function == VELTReductionMin; }
  bool compares_elements() const override {
    return function == VELTReductionArgMax || function == VELTReductionArgMin;
  }
  bool find_fusion() override { return find_inverse_transpose() || find_widening_cast(); }
  bool apply_fusion() override;
  bool can_constexpr_replace() const override { return true; }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

  uint32_t axis_mask() const;

 private:
  Operation* find_inverse_transpose() const;
  const Operation* find_widening_cast() const;
  bool is_too_small_for_matrix_extension() const;
  uint32_t find_matrix_extension_kernel() const;
  uint32_t choose_kernel_id(TargetUnit unit) const;
};

// Computes prefix sums along an axis: each element becomes the sum of all elements up to this one.
class prefix_sum : public Operation {
 public:
  bool exclusive = false;                // excludes the element itself from the sum
  bool reverse = false;                  // whether sums begin at the last element
  uint64_t axis = 0;

  std::string to_string() const override;
  int validate() override;
  bool supports_bf16() const override { return false; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

}  // namespace velt::graph_compiler::op
