// The operation `shape`, which returns the shape of a tensor.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Writes the shape of "input" to the int32 vector "output". Doesn't read the elements of "input".
class shape : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  // Finds `fill` and `reshape` operations whose output shape is the result of this operation. Replaces them by
  // `fill_like` and `reshape_like`, which take the shape directly from "input".
  bool find_fusion() override { return !find_shape_consumers().empty(); }
  bool apply_fusion() override;
  // If the shape of the input is static, this operation is replaced by a constant, even if the input's elements aren't
  // constant.
  bool can_constexpr_replace() const override;
  bool must_constexpr_replace() const override { return can_constexpr_replace(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

  // Returns the static shape of `tensor` as a constant with the name and type of `result`.
  static std::unique_ptr<TensorConstant> make_shape_constant(const Tensor& tensor, const Tensor& result);

 private:
  std::vector<Operation*> find_shape_consumers() const;
};

}  // namespace velt::graph_compiler::op
