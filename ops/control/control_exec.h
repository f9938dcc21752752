// Functions that execute conditionals, loops, calls and partitions, and deduce their shapes. A partition is a subgraph
// whose memory is planned at run time.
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

// Copies the shapes of the called function's outputs to the outputs of the call operation. If the shapes aren't final,
// a size of 0 means that the size is only known after the execution.
void copy_callee_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, const Callee& callee,
                        bool are_shapes_final = true);

}  // namespace velt
