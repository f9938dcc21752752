// Concatenations.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Joins its inputs, in the order of their names, along one dimension of "output". Along the outermost one an input can
// be a view of the output: then it is computed there, and nothing has to be copied.
class concat : public Operation {
 public:
  int64_t axis = 0;
  bool interleave = false;           // the inputs' elements alternate, so all inputs have one shape

  // The name of one of `count` inputs: they keep the order of their numbers.
  static std::string input_name(size_t index, size_t count);
  static size_t input_number(std::string_view name);

  std::string to_string() const override;
  int validate() override;
  bool moves_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }

  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;

  int alias_kind() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  ShapeCompanion make_shape_deduce_op() const override;
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  int64_t offset_of(std::string_view input) const;       // along the axis
  bool is_redundant() const;
  bool adds_nothing(const Tensor* tensor) const;

  mutable std::map<std::string, int64_t, std::less<>> input_offsets_;   // kept when inputs are computed in place
  std::vector<const Tensor*> aliased_inputs_;                            // views of an output of unknown shape
};

// For all operations that join their inputs: "out = name(values=[a,b], axis=...)"; whether each input can be a view of
// the output; and the name that an input has here.
std::string describe_joined(const Operation& op, std::string_view name, int64_t axis);
bool can_place_inputs(const Operation& op);
std::string_view binding_of(const Operation& op, const Tensor* input);

// The sizes of a concat's result, as an int32 vector, from those of its inputs.
class shape_deduce_concat : public Operation {
 public:
  explicit shape_deduce_concat(int64_t axis);
  std::string to_string() const override;
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  int64_t axis_;
};

}  // namespace velt::graph_compiler::op
