// Executors of operations that copy all elements of their input: as they are, converted, or arranged another way.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/arrange.h"

namespace velt {

// How an input goes to the output: where it begins on both sides, in elements, and the copy from there.
struct input_copy {
  loop_nest<2> nest;
  VELTDataType to_type = 0, from_type = 0;
  ptrdiff_t to = 0, from = 0;
};

// Nothing when the shapes don't fit each other, as `plan_copy` says.
inline std::optional<input_copy> plan_input(const view& to, const view& from, ptrdiff_t from_first = 0,
                                            ptrdiff_t to_first = 0) {
  const std::optional<loop_nest<2>> nest = plan_copy(to, from);
  return nest ? std::optional(input_copy{*nest, to.data_type, from.data_type, to_first, from_first}) : std::nullopt;
}
// 0, or -1 when data is missing or types can't be converted.
inline int run_input(const OpCall& call, size_t input, const input_copy& copy, bool single_thread) {
  if (copy.nest.run_count() == 0) return 0;
  const auto begin_of = [&](const IR::SerializedTensor& tensor, ptrdiff_t first, VELTDataType type) -> std::byte* {
    void* const data = get_tensor_data(call.context, resolve_mutable_version(call.context, tensor));
    return data ? element_ptr(data, type, first) : nullptr;
  };
  std::byte* const to = begin_of(call.output(), copy.to, copy.to_type);
  const std::byte* const from = begin_of(call.input(input), copy.from, copy.from_type);
  return to && from ? run_copy(copy.nest, single_thread, to, copy.to_type, from, copy.from_type) : -1;
}

// Runs an operation that copies its only input. `plan(to, from)` gets both tensors as views without data, may change
// how the input is seen, and answers an `input_copy`, which serves again as long as the sizes stay the same. With
// `plans_always` it is asked in every run, since it depends on values as well. An output without elements needs no
// plan.
template <class Plan>
int copy_input(const OpCall& call, bool single_thread, Plan&& plan, bool plans_always = false) {
  const auto make = [&](input_copy& made) {
    if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input())) return false;
    const view to = make_tensor_shape_view(call.context, call.output());
    view from = make_tensor_shape_view(call.context, call.input());        // there may be more outputs in front of it
    made.nest.run_length = 0;
    const auto found = element_count(to) ? plan(to, from) : std::optional(made);
    return found && (made = *found, true);
  };
  if (input_copy made; plans_always) return make(made) ? run_input(call, 0, made, single_thread) : -1;
  const SizedPlan<input_copy> copy(call, make);
  return copy ? run_input(call, 0, *copy, single_thread) : -1;
}

int execute_copy_op(const OpCall& call);
int execute_copy_interleave_dynamic_op(const OpCall& call, const view& to, const view& from);      // for `with_views`

}  // namespace velt
