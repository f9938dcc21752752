// Parts of a tensor, with a step between their elements.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"
#include "qef/slice_rules.h"

namespace velt::graph_compiler::op {

// The bounds of a slice of "input": one entry per dimension in each list, `QEF::at_run_time` where it is not known.
// "begin", "end", "stride", "begin_mask", "end_mask" and "size" may come from inputs of these names instead, which hold
// int8, int16, int32 or bool values.
class slice_base : public Operation {
 public:
  using list = std::vector<int64_t>;
  list begin, end, stride;                       // stride: 1 or more where everything is known
  list begin_mask, end_mask, squeeze_mask;       // 1: from the first element, to the last, without the dimension
  list size;                                     // in place of `end`, -1 for the rest; else empty
  // Dimensions with a negative step. The slice takes them in ascending order, and a `reverse` has to follow it.
  std::vector<int32_t> reverse_axes;
  int32_t split_axis = -1, split_index = -1, split_count = 0;   // one of equal pieces of an unknown size
  bool dynamic_alias_only = false;               // a view that is placed at run time

  // Resolves what is known, and unbinds inputs that make no difference. Called once, when all is bound and listed.
  void normalize_bounds();

  int validate() override;
  bool moves_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  TensorSet shape_input_names() const override;
  SupportedUnits supported_target_units() const override;

  // What the slice takes of the last dimension when it takes neighbours there, and all of the others.
  std::optional<QEF::slice_rules::elements> part_of_rows() const;

 protected:
  bool has_dynamic_bounds() const { return !dynamic_inputs().empty(); }
  bool is_dynamic() const;                       // resolved at run time only
  bool is_by_size() const { return !size.empty(); }
  std::vector<std::string_view> dynamic_inputs() const;    // in the order in which kernels read them
  std::vector<axis_slice> slices() const;        // when not dynamic
  // The copy between the part and the whole, and where the part begins.
  struct placed_copy { loop_nest<2> nest; view part; ptrdiff_t offset; };
  virtual placed_copy plan() const = 0;
  velt_graph_slice_by_index_params index_record() const;
  velt_graph_slice_by_size_params size_record() const;

  // For classes that put an input in the slice's place: the copy, whether the sizes fit, and the bounds as text.
  placed_copy plan_into_output(std::string_view part) const;
  int check_replaced_part(std::string_view part);
  std::string list_bounds() const;
};

// The elements that the bounds name.
class slice : public slice_base {
 public:
  std::string to_string() const override;
  int validate() override;
  bool find_fusion() override;
  bool apply_fusion() override;

  int alias_kind() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 protected:
  placed_copy plan() const override;

 private:
  slice* slice_behind() const;
};

}  // namespace velt::graph_compiler::op
