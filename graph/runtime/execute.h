// Running the operations of a subgraph, one after another.
#pragma once

#include "graph/ir/kernel_row.h"
#include "graph/runtime/op_call.h"

#include <string_view>

namespace velt {

// 0, or the result of the operation that failed; later ones do not run. Debug settings of the context choose the
// loop that also prints and checks what the operations compute; `name` tells nested runs apart in what it prints.
int GraphExecute(GraphInternal& context, uint32_t subgraph, std::string_view name = {});

// Executors only read the context they run in; those of control flow also change it.
inline GraphInternal& writable_context(const OpCall& call) { return const_cast<GraphInternal&>(call.context); }

// Whether a run of the subgraph computes neighbours as one where it can: unless sizes are found on the way, or somebody
// wants to see every result.
bool joins_operations(const GraphInternal& context, uint32_t subgraph);

// `row`: that of the operation's kernel, if there is one.
int execute_op(const OpCall& call, const KernelRow* row);

}  // namespace velt
