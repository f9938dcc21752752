// Tensors side by side along a new dimension.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"

namespace velt::graph_compiler::op {

// Joins its inputs, named as those of a concat, along dimension `axis` of "output", which they lack. An input can be
// computed right where it belongs.
class stack : public Operation {
 public:
  int64_t axis = 0;

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }

  int alias_kind() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  // What an input is in the output, and how many elements behind the first one it begins.
  struct place { view part; ptrdiff_t offset; };
  place place_of(std::string_view input) const;
};

}  // namespace velt::graph_compiler::op
