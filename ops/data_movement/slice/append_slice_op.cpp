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
  const auto [begins, ends, strides] = describe_bounds();
  return output("output")->name() + " = KORV_append_slice(" + input("input")->name() +
         ", updates = " + input("updates")->name() + ", begin = [" + begins + "], end = [" + ends + "])";
}

int KORV_append_slice::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  return generate_bounded(builder, tensors, KERNEL_COPY_APPEND_SLICE_KORV_V1, {"input", "updates"});
}

namespace {

// The operation of a class that alone makes a tensor; null for others.
template <class Op> const Op* made_by(const Tensor* tensor) {
  const Subgraph* block = tensor->owner;
  return block ? dynamic_cast<const Op*>(block->sole_producer_of(tensor)) : nullptr;
}
// The same behind a reshape.
template <class Op> const Op* reshaped_from(const Tensor* tensor) {
  const auto* reshaped = made_by<reshape>(tensor);
  return reshaped ? made_by<Op>(reshaped->input("input")) : nullptr;
}

// Whether bounds take one run of a packed tensor: a part of one dimension, all of those inside it, and what is outside
// has size 1.
bool takes_one_run(const bounded_by_expressions& places, const size_list& sizes) {
  bool inside = false;
  for (size_t k = 0; k < sizes.size(); ++k) {
    const auto& [begin, end, stride] = places.axes[k];
    const bool from_start = begin.kind == slice_bound_kind::whole || (begin.is_constant() && begin.value == 0);
    const bool whole = from_start && (end.kind == slice_bound_kind::whole ||
                                      (end.is_constant() && sizes[k] >= 0 && end.value == sizes[k]));
    if (stride != 1 || end.kind == slice_bound_kind::squeeze || (inside && !whole)) return false;
    inside |= sizes[k] != 1;
  }
  return true;
}

// Numbers 0, 1, 2, ... in the shape of the state name its elements; the places are a part of them. Sizes that only the
// run tells may turn out to be others.
bool names_elements(const slice_expression& places, const size_list& state) {
  const Tensor* numbers = places.input("input");
  const auto* counted = reshaped_from<range_1d>(numbers);
  const auto is = [](const std::optional<model_number>& number, int32_t value) {
    return number && number->is_whole() && number->as_int32() == value;
  };
  return counted && is(counted->start, 0) && is(counted->step, 1) && numbers->shape == state &&
         count_open(state) == 0 && takes_one_run(places, state);
}

// The one reshape of the result, which a stack and a slice expression read.
reshape* reshaped_state(const scatter& op) {
  auto* reshaped = dynamic_cast<reshape*>(sole_user(op.output("output")));
  if (!reshaped) return nullptr;
  const OperationList& users = op.owner->users_of(reshaped->output("output"));
  const auto is = [&](std::string_view kind) {
    return std::ranges::any_of(users, [&](const Operation* user) { return user->kind == kind; });
  };
  return users.has(2) && is("stack") && is("slice_expression") ? reshaped : nullptr;
}

}  // namespace

bool append_slice_applies(const scatter& op) {
  const uint32_t wanted = op.owner->options()->get_predefined_optimizations();
  if ((wanted != PredefinedOptimization::KORV && wanted != PredefinedOptimization::KORV_noint4) ||
      op.mode != VELTScatterModeUpdate || op.input("input")->rank() != 1 || !reshaped_state(op))
    return false;
  const auto* places = reshaped_from<slice_expression>(op.input("indices"));
  const auto* state = reshaped_from<copy>(op.input("input"));
  const auto* part = state ? made_by<slice>(state->input("input")) : nullptr;
  return places && part && names_elements(*places, state->output("output")->shape) &&
         reshaped_state(op)->output("output")->shape == state->output("output")->shape &&
         storage_root(part->input("input"))->is_function_input && reshaped_from<slice>(op.input("updates"));
}

bool append_slice(scatter& op) {
  const auto* places = reshaped_from<slice_expression>(op.input("indices"));
  auto made = make_internal<KORV_append_slice>("korv_append_slice", op.location);
  made->axes = places->axes;
  made->set_input("updates", made_by<reshape>(op.input("updates"))->input("input"));
  made->set_input("input", made_by<reshape>(op.input("input"))->input("input"));
  for (const auto& [name, tensor] : places->inputs())
    if (name != "input") made->set_input(name, tensor);
  replace(std::move(made), "output", reshaped_state(op)->output("output"));
  return true;
}

}  // namespace velt::graph_compiler::op
