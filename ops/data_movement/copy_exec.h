// Executors of operations that copy all elements of their input: as they are, converted, or arranged another way.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/arrange.h"

namespace velt {

// The common course: nothing to do for an output without elements, whatever the input is; -1 when data is missing, or
// when `plan(to, from)` finds that the shapes don't fit. It may change how it sees the input.
template <class Plan> int copy_input(const OpCall& call, bool single_thread, Plan&& plan) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output());
  view from = make_tensor_view(call.context, call.input());
  if (!to.data || !from.data) return -1;
  const std::optional<loop_nest<2>> nest = plan(to, from);
  return nest ? run_copy(*nest, single_thread, to.data, to.data_type, from.data, from.data_type) : -1;
}

int execute_copy_op(const OpCall& call);                 // casts too
int execute_copy_dynamic_op(const OpCall& call);
int execute_cast_dynamic_op(const OpCall& call);
int execute_transpose2d_op(const OpCall& call);
int execute_permute_dynamic_op(const OpCall& call);      // transposes too
int execute_reshape_dynamic_op(const OpCall& call);
int execute_flatten2d_dynamic_op(const OpCall& call);
int execute_reverse_op(const OpCall& call);
int execute_concat_dynamic_op(const OpCall& call);
int execute_stack_dynamic_op(const OpCall& call);
int execute_concat_and_slice_op(const OpCall& call);
int execute_sliding_windows_dynamic_op(const OpCall& call);
int execute_copy_interleave_dynamic_op(const OpCall& call);
int execute_reverse_sequence_op(const OpCall& call);
int execute_alias_op(const OpCall& call);                // the output is a view: nothing to do

}  // namespace velt
