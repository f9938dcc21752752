// The operation `slice`, which selects ranges of elements along each dimension, and the base class of similar
// operations.
#pragma once

#include "graph/compiler/operation.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/records.h"
#include "qef/slice_rules.h"

namespace velt::graph_compiler::op {

// Base class of operations that select a slice of "input". Each list of bounds has one element per dimension, which is
// `QEF::unknown_value` if it is only known at run time. The inputs "begin", "end", "stride", "begin_mask", "end_mask"
// and "size" are optional and replace the lists of the same name. Their elements are int8, int16, int32 or bool.
class slice_base : public Operation {
 public:
  using int_list = std::vector<int64_t>;
  int_list begin, end, stride;                   // positive strides if all bounds are static
  // These lists have an element for each dimension k. A 1 in `begin_mask` or `end_mask` means that begin[k] or end[k]
  // is ignored. A 1 in `squeeze_mask` means that the output doesn't have the dimension.
  int_list begin_mask, end_mask, squeeze_mask;
  // For slices that are described by begin and size instead of begin and end: the number of elements to select in each
  // dimension. -1 selects all elements up to the end. For all other slices, the list is empty.
  int_list size;
  // Dimensions in which the slice has a negative stride. The slice copies their elements in ascending order, so a
  // `reverse` operation has to follow.
  std::vector<int32_t> reverse_axes;
  // A slice can also be one of `split_count` equal parts along the dimension `split_axis`: part number `split_index`.
  // `split_count` is 0 for all other slices.
  int32_t split_axis = -1, split_index = -1, split_count = 0;
  // If true, nothing is copied: "output" becomes a view of "input" at run time, once shapes are known.
  bool dynamic_alias_only = false;

  // Replaces static bounds by their final values: no negative indices, masks or negative strides. Also removes inputs
  // that have no effect. Must be called once, after all inputs and lists are set.
  void normalize_bounds();

  int validate() override;
  bool forwards_elements() const override { return true; }
  bool can_use_view(const Tensor&, const Tensor&) const override { return true; }
  TensorSet shape_input_names() const override;
  SupportedUnits supported_target_units() const override;

  // Returns the range that the slice selects in the last dimension. Returns nullopt if the stride isn't 1, or if the
  // slice doesn't contain all elements of every other dimension.
  std::optional<QEF::slice_rules::selected_elements> find_last_axis_range() const;

 protected:
  bool has_dynamic_bounds() const { return !dynamic_bound_names().empty(); }
  bool is_dynamic() const;                       // whether a bound or a shape is only known at run time
  bool is_by_size() const { return !size.empty(); }
  // Names of the inputs that supply bounds, in the order in which kernels read them.
  std::vector<std::string_view> dynamic_bound_names() const;
  std::vector<axis_slice> make_axis_slices() const;  // returns the range that a static slice selects in each dimension
  // How to copy between a slice and another tensor. `nest` is the loop nest of the copy. `layout` and `offset` describe
  // where the slice lies in the larger tensor that it is a part of. The offset is in elements.
  struct slice_copy { loop_nest<2> nest; view layout; ptrdiff_t offset; };
  virtual slice_copy plan_slice() const = 0;
  velt_graph_slice_by_index_params make_by_index_params() const;
  velt_graph_slice_by_size_params make_by_size_params() const;

  // For derived classes that write an input to a slice of the output:
  //
  // - `plan_write_to_slice` plans the copy of the input `input_name` to the slice.
  // - `check_update_shape` checks that this input has the shape of the slice.
  // - `format_bounds` returns the bounds as text.
  slice_copy plan_write_to_slice(std::string_view input_name) const;
  int check_update_shape(std::string_view input_name);
  std::string format_bounds() const;

 private:
  // The steps of `normalize_bounds`.
  void remove_ineffective_inputs();
  void find_reverse_axes();                      // for slices that are dynamic
  void resolve_static_bounds();

  // Returns the elements that static bounds select in dimension `axis`, or nullopt if the bounds are invalid.
  std::optional<QEF::slice_rules::selected_elements> select_elements(size_t axis) const;
  // Whether static bounds select all elements of dimension `axis`, in order.
  bool selects_whole_axis(size_t axis) const;
};

// Copies the slice of "input" that the bounds select to "output".
class slice : public slice_base {
 public:
  std::string to_string() const override;
  int validate() override;
  bool find_fusion() override;
  bool apply_fusion() override;

  AliasDirection alias_direction() const override;
  std::unique_ptr<TensorView> make_alias_view(Tensor* tensor, Tensor* target) override;
  void commit_alias(Tensor* tensor, Tensor* target, TensorView* view) override;

  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 protected:
  slice_copy plan_slice() const override;

 private:
  bool can_be_view_up_to_dynamic_end() const;
  slice* find_mergeable_consumer() const;
  void merge_consumer(slice* consumer);
  int generate_static_copy(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) const;
};

}  // namespace velt::graph_compiler::op
