// Executes the operations of a subgraph in order.
#pragma once

#include "graph/ir/kernel_info.h"
#include "graph/runtime/op_call.h"

#include <string_view>

namespace velt {

// Executes a subgraph. Returns 0, or stops at the first operation that fails and returns the result of that operation.
// If debug settings of the context are on, also prints and checks the results of the operations. `name` then
// distinguishes nested executions in the output.
int GraphExecute(GraphInternal& context, uint32_t subgraph, std::string_view name = {});

// Returns the context of an operation as a non-const reference. The functions that execute operations get a const
// context, but those of branches, loops and function calls have to change it.
inline GraphInternal& writable_context(const OpCall& call) { return const_cast<GraphInternal&>(call.context); }

// Whether operations of a subgraph may be fused. They may not if shapes are deduced during the execution, or if the
// result of each operation is inspected or timed.
bool allows_fusion(const GraphInternal& context, uint32_t subgraph);

// Executes an operation. `kernel` is its entry in the kernel table, or null if the kernel id is unknown, which is an
// error.
int execute_op(const OpCall& call, const KernelInfo* kernel);

}  // namespace velt
