// The operation `stack`, which combines tensors of equal shape along a new dimension.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"

namespace velt::graph_compiler::op {

// Stacks the inputs along a new dimension `axis` of "output". Inputs are named as in `concat`. They can be views of the
// output, so that their producers write directly to the output. Constants aren't stacked at compile time: operations on
// constants can round differently, so the results of existing models would change.
class stack : public Operation {
 public:
  int64_t axis = 0;

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }

  AliasDirection alias_direction() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  // The slice of the output that receives an input: its sizes and strides, and its offset from the start of the output,
  // in elements.
  struct output_slice { view layout; ptrdiff_t offset; };
  output_slice find_output_slice(std::string_view input) const;
};

}  // namespace velt::graph_compiler::op
