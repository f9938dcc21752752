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
  const bool may_repeat = !context.memory->ready.empty() && !hooks.wants_every_operation && !deduce;
  const ReadyCall* const ready = may_repeat ? context.memory->ready.data() : nullptr;
  for (uint64_t i = begin; i < end; ++i) {
    if (ready && context.memory->is_current(ready[i])) {
      ready[i].run(ready[i].data[0], &ready[i].data[1], ready[i].n);
      continue;
    }
    const IR::SerializedOperationV3& op = context.operations[i];
    const OpCall call{context, op, scratch};
    const KernelRow* const row = find_kernel(op.kernel_id);
    if (row && row->join && !hooks.wants_every_operation && !deduce)
      if (const size_t done = row->join(call, context.operations.subspan(i + 1, end - i - 1))) {
        i += done - 1;
        continue;
      }
    hooks.begin(op);
    if (deduce) {
      if (const int result = deduce_op_shapes(context, op, true))
        return fail_operation(context, op, result, sent);
      if (!outputs_fit(context, op) && make_room(context, op) != 0)
        return log_graph_message(context, error,
                                 "VELT Graph Execute: a tensor has outgrown the memory that was planned for it", &op),
               -1;
    }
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
