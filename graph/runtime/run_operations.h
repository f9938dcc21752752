// The loop that executes the operations of a subgraph, with hooks for measuring and debugging.
#pragma once

#include "graph/ir/control_flow.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"

namespace velt {

// Sets `scratch` to the scratch buffer of a function, which follows the planned tensors in its workspace. If the
// workspace is too small, logs an error and returns false.
bool get_function_scratch(GraphInternal& context, const IR::SerializedFunction& function,
                          std::span<std::byte>& scratch);

// Allocates new memory for outputs of an operation that don't fit into their planned memory. This happens if the memory
// was planned for other sizes, or for a fusion that doesn't write these outputs. With `deduces_shapes`, deduces the
// output sizes first.
//
// Returns 0 on success. On failure, logs an error, unless a message was logged since `logged_message_count()` was
// `previous_message_count`.
int prepare_outputs(GraphInternal& context, const IR::SerializedOperationV3& op, bool deduces_shapes,
                    uint64_t previous_message_count);

// Executes the operations of a subgraph in order. For each operation, calls three functions of `hooks`:
// - `before_operation`,
// - `before_execution`, or `on_skipped` if shape deduction has already executed the operation,
// - `after_operation`.
//
// Operations are only fused if `Hooks::wants_every_operation` is false.
template <class Hooks>
int run_operations(GraphInternal& context, uint32_t subgraph, Hooks&& hooks) {
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  std::span<std::byte> scratch;
  if (!get_function_scratch(context, function, scratch)) return -1;
  // Shape deduction has already executed the operations that compute sizes. Only execute them again if this loop
  // deduces the shapes.
  const bool deduces_shapes = context.shape_deduction_needed[subgraph];
  const bool skips_shape_operations = !deduces_shapes && function.has_dynamic_sizes();

  const uint64_t previous_message_count = logged_message_count();
  auto [begin, end] = context.subgraphs[subgraph].operations();
  // The last operation in the body of a loop does nothing, so don't execute it.
  if (begin < end && context.operations[end - 1].kernel_id == KERNEL_SUBGRAPH_OUTPUTS_SINK &&
      !hooks.wants_every_operation)
    --end;
  const bool executes_one_by_one = deduces_shapes || hooks.wants_every_operation;
  const CachedCall* const cached_calls =
      executes_one_by_one || context.state->call_cache.empty() ? nullptr : context.state->call_cache.data();
  for (uint64_t i = begin; i < end; ++i) {
    if (cached_calls && context.state->is_current(cached_calls[i])) {
      cached_calls[i].run(cached_calls[i].operand_data[0], &cached_calls[i].operand_data[1], cached_calls[i].n);
      continue;
    }
    const IR::SerializedOperationV3& op = context.operations[i];
    const OpCall call{context, op, scratch};
    const KernelInfo* const kernel = find_kernel(op.kernel_id);
    if (!executes_one_by_one && kernel && kernel->run_fused)
      if (const size_t fused_count = kernel->run_fused(call, context.operations.subspan(i + 1, end - i - 1))) {
        i += fused_count - 1;
        continue;
      }
    hooks.before_operation(op);
    if (deduces_shapes || context.state->elides_results)
      if (const int result = prepare_outputs(context, op, deduces_shapes, previous_message_count)) return result;
    if (skips_shape_operations && op.shape_pass) {
      hooks.on_skipped(op);
    } else {
      hooks.before_execution(op);
      if (const int result = execute_op(call, kernel))
        return report_failed_op(context, op, result, previous_message_count);
    }
    hooks.after_operation(op);
  }
  return 0;
}

}  // namespace velt
