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

// Plans a copy from `in` to `out`. Returns nullopt if their shapes differ by more than dimensions of size 1.
inline std::optional<input_copy> plan_input_copy(const view& out, const view& in, ptrdiff_t in_offset = 0,
                                                 ptrdiff_t out_offset = 0) {
  const std::optional<loop_nest<2>> nest = plan_copy(out, in);
  return nest ? std::optional(input_copy{*nest, out.data_type, in.data_type, out_offset, in_offset}) : std::nullopt;
}
// Copies input number `input_index` to the output. Returns 0 on success, and -1 if an operand has no data or the types
// can't be converted.
inline int run_input_copy(const OpCall& call, size_t input_index, const input_copy& plan, bool single_thread) {
  if (plan.nest.run_count() == 0) return 0;
  const auto find_first_element = [&](const IR::SerializedTensor& tensor, ptrdiff_t offset,
                                      VELTDataType type) -> std::byte* {
    void* const data = get_tensor_data(call.context, resolve_mutable_version(call.context, tensor));
    return data ? element_ptr(data, type, offset) : nullptr;
  };
  std::byte* const out = find_first_element(call.output(), plan.out_offset, plan.out_type);
  const std::byte* const in = find_first_element(call.input(input_index), plan.in_offset, plan.in_type);
  return out && in ? run_copy(plan.nest, single_thread, out, plan.out_type, in, plan.in_type) : -1;
}

// Executes an operation that copies its first input to the output, possibly in another order. `make_copy_plan(out, in)`
// receives views without data pointers, may change the view of the input, and returns an optional `input_copy`. It
// isn't called if the output has no elements. The plan is cached until the shapes change. If the plan
// `depends_on_values` of other inputs, it is made in each call.
template <class Plan>
int execute_input_copy(const OpCall& call, bool single_thread, Plan&& make_copy_plan,
                       bool depends_on_values = false) {
  const auto plan_if_sizes_known = [&](input_copy& plan) {
    if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input())) return false;
    const view out = make_tensor_shape_view(call.context, call.output());
    // `load_operand_shapes` can't be used here. It lists all outputs before the inputs, so its second view would be the
    // scratch tensor if the operation has one.
    view in = make_tensor_shape_view(call.context, call.input());
    plan.nest.run_length = 0;
    const auto new_plan = element_count(out) ? make_copy_plan(out, in) : std::optional(plan);
    return new_plan && (plan = *new_plan, true);
  };
  if (input_copy plan; depends_on_values)
    return plan_if_sizes_known(plan) ? run_input_copy(call, 0, plan, single_thread) : -1;
  const CachedPlan<input_copy> plan(call, plan_if_sizes_known);
  return plan ? run_input_copy(call, 0, *plan, single_thread) : -1;
}

int execute_copy_op(const OpCall& call);
// Executes a copy from or to an interleaved layout, in which groups of elements are contiguous along a dimension. An
// example is [N, C / 8, H, W, 8], with groups of eight channels. `out` and `in` are views of the operation's first
// output and first input.
int execute_copy_interleave_dynamic_op(const OpCall& call, const view& out, const view& in);

}  // namespace velt
