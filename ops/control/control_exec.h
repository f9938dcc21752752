// Executors and shape routines of the operations that run other subgraphs or functions.
#pragma once

#include "graph/runtime/op_call.h"
#include "graph/runtime/workspace.h"

namespace velt {

int execute_subgraph_in_order_op(const OpCall& call);
int execute_subgraph_cond_op(const OpCall& call);
int execute_subgraph_while_op(const OpCall& call);
int execute_subgraph_dynamic_planning_op(const OpCall& call);
int execute_call_op(const OpCall& call);

int deduce_cond_shapes(const ShapeCall& call);
int deduce_while_shapes(const ShapeCall& call);
int deduce_call_shapes(const ShapeCall& call);

// The sizes that a called function gave its outputs, for the outputs of the call. Before they are final, 0 is one that
// only the run can tell.
void take_callee_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, const Callee& callee,
                        bool are_final = true);

}  // namespace velt
