#include "ops/data_movement/slice/append_slice_op.h"

#include "graph/compiler/rewrite.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/fill/range_op.h"
#include "ops/data_movement/indexed/indexed_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/data_movement/slice/slice_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {

std::string KORV_append_slice::to_string() const {
  const auto [begins, ends, strides] = format_bounds();
  return output("output")->name() + " = KORV_append_slice(" + input("input")->name() +
         ", updates = " + input("updates")->name() + ", begin = [" + begins + "], end = [" + ends + "])";
}

int KORV_append_slice::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  return emit_call_with_bounds(builder, ir_tensors, KERNEL_COPY_APPEND_SLICE_KORV_V1, {"input", "updates"});
}

namespace {

// If an operation of type `Op` is the only producer of a tensor, returns this operation. Otherwise returns null.
template <class Op> const Op* find_producer(const Tensor* tensor) {
  const Subgraph* block = tensor->owner;
  return block ? dynamic_cast<const Op*>(block->find_sole_producer(tensor)) : nullptr;
}
// Returns the operation of type `Op` whose reshaped result `tensor` is, or null if there is none.
template <class Op> const Op* find_producer_before_reshape(const Tensor* tensor) {
  const auto* reshape_op = find_producer<reshape>(tensor);
  return reshape_op ? find_producer<Op>(reshape_op->input("input")) : nullptr;
}

// Whether a slice of a packed tensor with these sizes is contiguous. This requires that the slice selects a range of a
// single dimension, that it contains all elements of the dimensions after this one, and that the dimensions before it
// have size 1. For example, x[0:1, 2:5, 0:8] is contiguous in a tensor [1, 10, 8].
bool is_contiguous_slice(const slice_expression_base& slice_op, const size_list& sizes) {
  bool has_range_axis = false;                   // whether a dimension before k may be sliced
  for (size_t k = 0; k < sizes.size(); ++k) {
    const auto& [begin, end, stride] = slice_op.axes[k];
    if (stride != 1 || end.kind == slice_bound_kind::squeeze) return false;
    const bool is_from_start = begin.kind == slice_bound_kind::omitted || (begin.is_constant() && begin.value == 0);
    const bool is_to_end = end.kind == slice_bound_kind::omitted ||
                           (end.is_constant() && sizes[k] >= 0 && end.value == sizes[k]);
    const bool is_whole_axis = is_from_start && is_to_end;
    if (has_range_axis && !is_whole_axis) return false;
    if (sizes[k] != 1) has_range_axis = true;
  }
  return true;
}

// Whether the slice consists of the indices of a contiguous part of a state. This is the case if the sliced tensor
// holds the numbers 0, 1, 2, ... in the shape `state_shape`. Returns false if a size of the state is dynamic, because
// sizes might then differ at run time.
bool selects_contiguous_indices(const slice_expression& slice_op, const size_list& state_shape) {
  const Tensor* indices = slice_op.input("input");
  if (indices->shape != state_shape || count_dynamic_sizes(state_shape) != 0) return false;
  const auto* range_op = find_producer_before_reshape<range_1d>(indices);
  const auto equals = [](const std::optional<numeric_constant>& number, int32_t value) {
    return number && number->is_integer() && number->as_int32() == value;
  };
  const bool counts_from_zero = range_op && equals(range_op->start, 0) && equals(range_op->step, 1);
  return counts_from_zero && is_contiguous_slice(slice_op, state_shape);
}

// Returns the reshape that follows the scatter, if the only consumers of its output are a `stack` and a
// `slice_expression`. Otherwise returns null.
reshape* find_reshaped_result(const scatter& op) {
  auto* reshape_op = dynamic_cast<reshape*>(find_sole_user(op.output("output")));
  if (!reshape_op) return nullptr;
  const OperationList& consumers = op.owner->users_of(reshape_op->output("output"));
  const auto has_consumer_of_kind = [&](std::string_view kind) {
    return std::ranges::any_of(consumers, [&](const Operation* user) { return user->kind == kind; });
  };
  const bool has_expected_consumers =
      consumers.has_exactly(2) && has_consumer_of_kind("stack") && has_consumer_of_kind("slice_expression");
  return has_expected_consumers ? reshape_op : nullptr;
}

}  // namespace

// Matches a model that writes new rows to a state, a slice of a function input, with a scatter:
//
//   state = copy(slice(function input))
//   indices = slice_expression(the numbers 0, 1, 2, ... in the shape of the state)
//   result = reshape(scatter(reshape(state), reshape(indices), reshape(slice(...))))
//
// Only the optimizations for the model KORV include this.
bool can_become_append_slice(const scatter& op) {
  const uint32_t optimization = op.owner->options()->get_predefined_optimizations();
  if (optimization != PredefinedOptimization::KORV && optimization != PredefinedOptimization::KORV_noint4) return false;
  if (op.mode != VELTScatterModeUpdate || op.input("input")->rank() != 1) return false;
  const reshape* result = find_reshaped_result(op);
  if (!result) return false;
  // The state is a slice of a function input.
  const auto* state_copy = find_producer_before_reshape<copy>(op.input("input"));
  if (!state_copy) return false;
  const auto* state_slice = find_producer<slice>(state_copy->input("input"));
  if (!state_slice || !storage_root(state_slice->input("input"))->is_function_input) return false;
  const size_list& state_shape = state_copy->output("output")->shape;
  if (result->output("output")->shape != state_shape) return false;

  const auto* index_slice = find_producer_before_reshape<slice_expression>(op.input("indices"));
  if (!index_slice || !selects_contiguous_indices(*index_slice, state_shape)) return false;
  return find_producer_before_reshape<slice>(op.input("updates")) != nullptr;
}

bool replace_by_append_slice(scatter& op) {
  const auto* index_slice = find_producer_before_reshape<slice_expression>(op.input("indices"));
  auto append_op = make_internal_op<KORV_append_slice>("korv_append_slice", op.location);
  append_op->axes = index_slice->axes;
  append_op->set_input("updates", find_producer<reshape>(op.input("updates"))->input("input"));
  append_op->set_input("input", find_producer<reshape>(op.input("input"))->input("input"));
  for (const auto& [name, tensor] : index_slice->inputs())
    if (name != "input") append_op->set_input(name, tensor);
  replace_producer(std::move(append_op), "output", find_reshaped_result(op)->output("output"));
  return true;
}

}  // namespace velt::graph_compiler::op
