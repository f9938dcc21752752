// The sizes of a tensor as values: an int32 vector with one element per dimension.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Reads the shape of "input", never its data; writes "output".
class shape : public Operation {
 public:
  std::string to_string() const override;
  int validate() override;
  // Fills of this shape and reshapes to it take it from the measured tensor.
  bool find_fusion() override { return !readers_of_sizes().empty(); }
  bool apply_fusion() override;
  // Static sizes are a constant, whatever the input's data is.
  bool can_constexpr_replace() const override;
  bool must_constexpr_replace() const override { return can_constexpr_replace(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

  // The known sizes of a tensor as a constant in place of `result`.
  static std::unique_ptr<TensorConstant> known_sizes(const Tensor& measured, const Tensor& result);

 private:
  std::vector<Operation*> readers_of_sizes() const;
};

}  // namespace velt::graph_compiler::op
