// The shape of a tensor as an int32 vector.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Writes the shape of "input" to "output". Doesn't read the input's data.
class shape : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  // Replaces `fill` and `reshape` operations that use this shape by ones that read it from the tensor itself.
  bool find_fusion() override { return !find_shape_consumers().empty(); }
  bool apply_fusion() override;
  // A static shape is a constant, even if the input's data isn't.
  bool can_constexpr_replace() const override;
  bool must_constexpr_replace() const override { return can_constexpr_replace(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

  // Returns the static shape of a tensor, as a constant that replaces `result`.
  static std::unique_ptr<TensorConstant> make_size_constant(const Tensor& tensor, const Tensor& result);

 private:
  std::vector<Operation*> find_shape_consumers() const;
};

}  // namespace velt::graph_compiler::op
