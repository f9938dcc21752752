// Execution of the operations of a subgraph, in order.
#pragma once

#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"

#include <string_view>

namespace velt {

// Executes a subgraph. Returns 0, or the result of the first operation that failed, after which no other is executed.
// If debug settings of the context are on, also prints and checks the results of the operations; the output then
// contains `name`, to distinguish nested executions.
int GraphExecute(GraphInternal& context, uint32_t subgraph, std::string_view name = {});

// Executors get a const context, but those of control flow have to change it.
inline GraphInternal& writable_context(const OpCall& call) { return const_cast<GraphInternal&>(call.context); }

// Whether consecutive operations of a subgraph are executed as one where they support this. They are not if shapes are
// deduced during the execution, or if every result is inspected or timed.
bool fuses_operations(const GraphInternal& context, uint32_t subgraph);

// `row` is the kernel row of the operation, or null if its kernel id is unknown.
int execute_op(const OpCall& call, const KernelRow* row);

}  // namespace velt
