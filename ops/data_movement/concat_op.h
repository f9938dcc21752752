// The operation `concat`, which concatenates tensors along a dimension.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Concatenates the inputs along dimension `axis` of "output", ordered by the names of the inputs. If all dimensions
// before `axis` have size 1, each input is a contiguous part of the output. Then producers can write their results
// directly to the output, and nothing is copied.
class concat : public Operation {
 public:
  int64_t axis = 0;
  bool interleave = false;           // interleaves the elements of all inputs, which must have equal shapes

  // Returns the name of input number `index` of an operation with `count` inputs. The number in the name is padded with
  // zeros, so that the alphabetical order of the names is the order of the inputs.
  static std::string input_name(size_t index, size_t count);
  static size_t input_index(std::string_view name);

  std::string to_string() const override;
  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }

  bool find_fusion() override;
  bool apply_fusion() override;
  bool can_constexpr_replace() const override { return !output("output")->has_dynamic_shape(); }
  std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> constexpr_replace_op() const override;

  AliasDirection alias_direction() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  ShapeDeduction make_shape_deduce_op() const override;
  SupportedUnits supported_target_units() const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  int64_t find_offset_along_axis(std::string_view input) const;  // where an input starts along `axis`
  int generate_dynamic_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const;
  bool is_identity() const;
  bool is_empty_along_axis(const Tensor* tensor) const;

  // The position along `axis` at which each input begins in the output, by the name of the input. It is only computed
  // once: when an input becomes a view of the output, it is removed from the operation, but all other inputs must keep
  // their positions.
  mutable std::map<std::string, int64_t, std::less<>> input_offsets_;
  // For outputs with a dynamic shape: the inputs that are views of the output.
  std::vector<const Tensor*> aliased_inputs_;
};

// These functions are shared by `concat` and `stack`:
//
// - `describe_concatenation` returns "out = operator_name(values=[a,b], axis=...)".
// - `can_alias_inputs` returns whether all inputs could be views of the output.
// - `find_input_name` returns the name under which `input` is an input of the operation.
std::string describe_concatenation(const Operation& op, std::string_view operator_name, int64_t axis);
bool can_alias_inputs(const Operation& op);
std::string_view find_input_name(const Operation& op, const Tensor* input);

// Computes the shape of a concatenated tensor when the graph runs, and writes it to an int32 vector. The inputs are the
// shapes of the tensors that are concatenated.
class shape_deduce_concat : public Operation {
 public:
  explicit shape_deduce_concat(int64_t axis);
  std::string to_string() const override;
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  int64_t axis_;
};

}  // namespace velt::graph_compiler::op
