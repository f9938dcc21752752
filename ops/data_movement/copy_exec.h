// Executes operations that copy an input to the output. Such a copy can convert types and change strides.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/arrange.h"

namespace velt {

// How to copy an input to the output. `out_offset` and `in_offset` are the positions of the first copied elements,
// counted in elements from the start of each tensor.
struct input_copy {
  loop_nest<2> nest;
  VELTDataType out_type = 0, in_type = 0;
  ptrdiff_t out_offset = 0, in_offset = 0;
};

// The plan for an output without elements.
inline constexpr input_copy copy_of_no_elements = {.nest = {.run_length = 0}};

// Plans a copy from `in` to `out`. Returns nullopt if their shapes differ by more than dimensions of size 1.
inline std::optional<input_copy> plan_input_copy(const view& out, const view& in, ptrdiff_t in_offset = 0,
                                                 ptrdiff_t out_offset = 0) {
  const std::optional<loop_nest<2>> nest = plan_copy(out, in);
  if (!nest) return std::nullopt;
  return input_copy{.nest = *nest,
                    .out_type = out.data_type,
                    .in_type = in.data_type,
                    .out_offset = out_offset,
                    .in_offset = in_offset};
}

// Copies input number `input_index` to the output. Returns 0 on success, and -1 if an operand has no data or the types
// can't be converted.
inline int run_input_copy(const OpCall& call, size_t input_index, const input_copy& plan, bool single_thread) {
  if (plan.nest.run_count() == 0) return 0;
  void* const out = get_tensor_data(call.context, resolve_mutable_version(call.context, call.output()));
  const void* const in = get_tensor_data(call.context, resolve_mutable_version(call.context, call.input(input_index)));
  if (!out || !in) return -1;
  return run_copy(plan.nest, thread_limit(single_thread), element_ptr(out, plan.out_type, plan.out_offset),
                  plan.out_type, element_ptr(in, plan.in_type, plan.in_offset), plan.in_type);
}

// Executes an operation that copies its first input to the output, possibly in another order, such as a slice or a
// permutation. `make_copy_plan(out, in)` receives views without data pointers. It changes the view of the input so that
// its elements have the order of the output, and returns the plan of a plain copy, or nullopt after an error. It isn't
// called if the output has no elements.
//
// The plan is cached until the shapes change. If it `depends_on_values` of other inputs, it is made in each call.
template <class Plan>
int execute_input_copy(const OpCall& call, bool single_thread, Plan&& make_copy_plan,
                       bool depends_on_values = false) {
  constexpr size_t first_input = 0;
  const auto plan_current_shapes = [&](input_copy& plan) {
    if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input())) return false;
    const view out = make_tensor_shape_view(call.context, call.output());
    // `load_operand_shapes` can't be used here. It lists all outputs before the inputs, so its second view would be the
    // scratch tensor if the operation has one.
    view in = make_tensor_shape_view(call.context, call.input());
    const std::optional<input_copy> new_plan =
        element_count(out) == 0 ? copy_of_no_elements : make_copy_plan(out, in);
    if (!new_plan) return false;
    plan = *new_plan;
    return true;
  };
  if (depends_on_values) {
    input_copy plan;
    return plan_current_shapes(plan) ? run_input_copy(call, first_input, plan, single_thread) : -1;
  }
  const CachedPlan<input_copy> plan(call, plan_current_shapes);
  return plan ? run_input_copy(call, first_input, *plan, single_thread) : -1;
}

int execute_copy_op(const OpCall& call);
// Executes a copy from or to an interleaved layout, in which groups of elements are contiguous along a dimension. An
// example is [N, C / 8, H, W, 8], with groups of eight channels. `out` and `in` are views of the operation's first
// output and first input.
int execute_copy_interleave_dynamic_op(const OpCall& call, const view& out, const view& in);

}  // namespace velt
