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

// How `run_operations` executes the operations of a subgraph.
struct ExecutionMode {
  bool deduces_shapes;                 // whether to deduce the shapes of each operation when it is executed
  bool skips_shape_operations;         // whether to skip operations that shape deduction has already executed
  uint64_t previous_message_count;     // value of `logged_message_count()` before the first operation
};

// Executes an operation by itself, without fusing it with others. Calls the functions of `hooks`, which measure or
// print operations. `mode` tells whether to deduce the output shapes first, because they were unknown until now, and
// whether to skip operations that shape deduction has already executed. Returns 0 on success.
template <class Hooks>
int run_single_operation(GraphInternal& context, const OpCall& call, const KernelInfo* kernel,
                         const ExecutionMode& mode, Hooks&& hooks) {
  const IR::SerializedOperationV3& op = call.op;
  hooks.before_operation(op);
  // Outputs may have too little memory, because it was planned for other sizes, or for a fusion that doesn't write
  // them.
  if (mode.deduces_shapes || context.state->elides_results)
    if (const int result = prepare_outputs(context, op, mode.deduces_shapes, mode.previous_message_count))
      return result;
  if (mode.skips_shape_operations && op.shape_pass) {
    hooks.on_skipped(op);
  } else {
    hooks.before_execution(op);
    if (const int result = execute_op(call, kernel))
      return report_failed_op(context, op, result, mode.previous_message_count);
  }
  hooks.after_operation(op);
  return 0;
}

// Executes the operations of a subgraph in order. For each operation, calls three functions of `hooks`, which measure
// or print operations:
// - `before_operation`,
// - `before_execution`, or `on_skipped` if shape deduction has already executed the operation,
// - `after_operation`.
//
// There are two shortcuts, unless shapes are still deduced. If `hooks.allows_fusion` returns true, an operation can be
// fused with the following ones, and executed together with them. `before_operation` is then called for the first one,
// and `after_operation` for all, beginning with the last one, which computes the result. Unless
// `Hooks::wants_every_operation` is set, an operation in a loop can have a cached call, a function call that does the
// same as executing the operation again.
//
// The function isn't inlined: with several of these loops in one function, the compiler would keep variables of the
// loops in memory instead of registers.
template <class Hooks>
[[gnu::noinline, gnu::hot]] int run_operations(GraphInternal& context, uint32_t subgraph, Hooks&& hooks) {
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  std::span<std::byte> scratch;
  if (!get_function_scratch(context, function, scratch)) return -1;
  // Shape deduction has already executed the operations that compute sizes. Only execute them again if this loop
  // deduces the shapes.
  const bool deduces_shapes = context.shape_deduction_needed[subgraph];
  const ExecutionMode mode = {.deduces_shapes = deduces_shapes,
                              .skips_shape_operations = !deduces_shapes && function.has_dynamic_sizes(),
                              .previous_message_count = logged_message_count()};
  auto [begin, end] = context.subgraphs[subgraph].operations();
  // The last operation in the body of a loop does nothing, so don't execute it.
  const bool is_loop_body = begin < end && context.operations[end - 1].kernel_id == KERNEL_SUBGRAPH_OUTPUTS_SINK;
  if (is_loop_body && !hooks.wants_every_operation) --end;

  const bool uses_cached_calls =
      !deduces_shapes && !hooks.wants_every_operation && !context.state->call_cache.empty();
  const CachedCall* const cached_calls = uses_cached_calls ? context.state->call_cache.data() : nullptr;
  for (uint64_t i = begin; i < end; ++i) {
    // A cached call is current if no address and no size has changed since it was stored.
    if (cached_calls && context.state->is_current(cached_calls[i])) {
      cached_calls[i].repeat();
      continue;
    }
    const IR::SerializedOperationV3& op = context.operations[i];
    const OpCall call{.context = context, .op = op, .scratch = scratch};
    const KernelInfo* const kernel = find_kernel(op.kernel_id);
    if (!deduces_shapes && kernel && kernel->run_fused && hooks.allows_fusion(*kernel)) {
      // Try to execute this operation together with the following ones.
      const auto next_operations = context.operations.subspan(i + 1, end - i - 1);
      hooks.before_operation(op);
      const size_t fused_count = kernel->run_fused(call, next_operations);
      if (fused_count != 0) {
        for (size_t k = fused_count; k-- > 0;) hooks.after_operation(context.operations[i + k]);
        i += fused_count - 1;
        continue;
      }
    }
    if (const int result = run_single_operation(context, call, kernel, mode, hooks)) return result;
  }
  return 0;
}

}  // namespace velt
