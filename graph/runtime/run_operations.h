// The loop over a subgraph's operations, with hooks for what is measured or printed around them.
#pragma once

#include "graph/ir/control_flow.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"

namespace velt {

// The function's scratch memory, behind its planned workspace. False, after a message, when that has no room.
bool find_scratch(GraphInternal& context, const IR::SerializedFunction& function, std::span<std::byte>& scratch);

// Makes room for the outputs of an operation: memory may be planned for others that leave them out, or for other sizes,
// which a run that has to `deduce` tells. 0, or a failure that is told unless somebody has since `sent`.
int prepare_outputs(GraphInternal& context, const IR::SerializedOperationV3& op, bool deduce, uint64_t sent);

// `hooks` has begin(op), run(op), skip(op), end(op): `run` and `skip` tell what happens between `begin` and `end`.
// Unless it wants every operation, some may run as one.
template <class Hooks>
int run_operations(GraphInternal& context, uint32_t subgraph, Hooks&& hooks) {
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  std::span<std::byte> scratch;
  if (!find_scratch(context, function, scratch)) return -1;
  // What the deduction of shapes has run already is not run again, unless shapes are deduced on the way.
  const bool deduce = context.shape_deduction_needed[subgraph];
  const bool skip_shape_pass = !deduce && function.has_dynamic_sizes();

  const uint64_t sent = messages_sent();
  auto [begin, end] = context.subgraphs[subgraph].operations();
  // What closes a block of a loop does nothing.
  if (begin < end && context.operations[end - 1].kernel_id == KERNEL_SUBGRAPH_OUTPUTS_SINK &&
      !hooks.wants_every_operation)
    --end;
  const bool one_by_one = deduce || hooks.wants_every_operation;
  const ReadyCall* const ready = one_by_one || context.memory->ready.empty() ? nullptr : context.memory->ready.data();
  for (uint64_t i = begin; i < end; ++i) {
    if (ready && context.memory->is_current(ready[i])) {
      ready[i].run(ready[i].data[0], &ready[i].data[1], ready[i].n);
      continue;
    }
    const IR::SerializedOperationV3& op = context.operations[i];
    const OpCall call{context, op, scratch};
    const KernelRow* const row = find_kernel(op.kernel_id);
    if (!one_by_one && row && row->run_fused)
      if (const size_t done = row->run_fused(call, context.operations.subspan(i + 1, end - i - 1))) {
        i += done - 1;
        continue;
      }
    hooks.begin(op);
    if (deduce || context.memory->elides_results)
      if (const int result = prepare_outputs(context, op, deduce, sent)) return result;
    if (skip_shape_pass && op.shape_pass) {
      hooks.skip(op);
    } else {
      hooks.run(op);
      if (const int result = execute_op(call, row))
        return fail_operation(context, op, result, sent);
    }
    hooks.end(op);
  }
  return 0;
}

}  // namespace velt
