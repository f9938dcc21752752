// Slices of a tensor: ranges of its dimensions, with strides.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"
#include "qef/slice_rules.h"

namespace velt::graph_compiler::op {

// The bounds of a slice of "input". Each list has an entry per dimension, which is `QEF::unknown_value` if it is unknown.
// Instead of the lists, there may be inputs named "begin", "end", "stride", "begin_mask", "end_mask" and "size", with
// int8, int16, int32 or bool elements.
class slice_base : public Operation {
 public:
  using int_list = std::vector<int64_t>;
  int_list begin, end, stride;                   // strides are at least 1 if all bounds are static
  int_list begin_mask, end_mask, squeeze_mask;   // 1: omits the begin; omits the end; removes the dimension
  int_list size;                                 // replaces `end`; -1 extends to the end. Empty if unused
  // Dimensions with a negative stride. The slice copies them in ascending order, and has to be followed by a `reverse`.
  std::vector<int32_t> reverse_axes;
  int32_t split_axis = -1, split_index = -1, split_count = 0;   // slice `split_index` of `split_count` equal ones
  bool dynamic_alias_only = false;               // a view whose offset is set at run time

  // Evaluates static bounds, and removes inputs that have no effect. Called once, after inputs and lists are complete.
  void normalize_bounds();

  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  TensorSet shape_input_names() const override;
  SupportedUnits supported_target_units() const override;

  // Returns the range that the slice selects in the last dimension. Returns nullopt if it has another stride than 1, or
  // doesn't select all elements of the other dimensions.
  std::optional<QEF::slice_rules::elements> find_row_selection() const;

 protected:
  bool has_dynamic_bounds() const { return !dynamic_inputs().empty(); }
  bool is_dynamic() const;                       // its bounds are evaluated at run time
  bool is_by_size() const { return !size.empty(); }
  std::vector<std::string_view> dynamic_inputs() const;    // in the order in which kernels read them
  std::vector<axis_slice> slices() const;        // only if it isn't dynamic
  // The copy between the slice and the other tensor. `layout` and `offset` describe the slice as a view of the sliced
  // tensor.
  struct slice_copy { loop_nest<2> nest; view layout; ptrdiff_t offset; };
  virtual slice_copy plan() const = 0;
  velt_graph_slice_by_index_params index_record() const;
  velt_graph_slice_by_size_params size_record() const;

  // For classes that write an input to a slice of the output. `plan_update` plans this copy, `check_update_shape`
  // checks the input's shape, and `format_bounds` returns the bounds as text.
  slice_copy plan_update(std::string_view input_name) const;
  int check_update_shape(std::string_view input_name);
  std::string format_bounds() const;
};

// Copies the selected elements of "input".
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
  slice_copy plan() const override;

 private:
  slice* find_consuming_slice() const;
};

}  // namespace velt::graph_compiler::op
