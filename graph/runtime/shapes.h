// Shapes at run time. The graph declares sizes, some of them open; a context keeps the current ones in writable
// copies, and everything that changes them is here or goes through `OutputSizes`.
//
// Deductions answer a negative value for a failure, 0 when the shapes are final, and a positive one when values
// that are not known yet may still change them: then every operation is deduced again when it runs.
#pragma once

#include "graph/runtime/context_memory.h"
#include "graph/runtime/tensors.h"

namespace velt {

// Fills the context's copies from the graph, and unknown sizes from their default hints.
void copy_dynamic_shape_tables(GraphInternal& context);

// Takes the sizes of a function's inputs, deduces everything else and writes the sizes of the outputs back into
// their entries, 0 where one is not known. Negative after a message; the function has no shapes then.
int set_dynamic_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> shapes);
// The same for functions that leave only the first sizes open.
int set_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size);

// Sizes may be anything a caller writes. -1 after a message for an argument that no memory could hold, else 0.
int refuse_overflow(const GraphInternal& context, const IR::SerializedTensor& argument, size_t position);

// Sizes that were refused must not meet memory that was planned for others: the function is as in a new context.
void forget_shapes(GraphInternal& context, const IR::SerializedFunction& function);

// Deduces the shapes of a function, and plans its workspace.
int deduce_function_shapes(GraphInternal& context, const IR::SerializedFunction& function);
// `is_uncertain`: the run may give it other sizes, or never reach it. Then it doesn't fail, but leaves its own open.
int deduce_op_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, bool executing,
                     bool is_uncertain = false);

struct Deduction {
  int result = 0;
  bool is_open = false;                  // some operation can tell its shapes only when it runs
  uint64_t failed = 0;                   // the operation, and whether it ran to compute a size
  bool failed_running = false;
};
// Deduces the operations of a subgraph, and runs those that compute sizes. Blocks of conditionals and loops never fail:
// they may not run.
Deduction rededuce_subgraph_shapes(GraphInternal& context, uint32_t subgraph);
// The same before a subgraph is planned, along with the blocks in it: what they compute has no place yet.
Deduction deduce_ahead(GraphInternal& context, uint32_t subgraph);

// Whether some operation of a subgraph takes part in the deduction of shapes.
bool subgraph_finds_shapes(const GraphInternal& context, uint32_t subgraph);

OpShapes shapes_of_op(const GraphInternal& context, const IR::SerializedOperationV3& op);
inline bool op_has_dynamic_outputs(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return !context.memory->op_shapes.empty() && shapes_of_op(context, op).has_dynamic_outputs;
}

// Whether what a subgraph and those nested in it write may stay where the last planning put it, in the memory of
// `owner`. Otherwise that counts as empty until they are planned anew: if this fails, some places lie in no memory.
bool keep_last_plan(GraphInternal& context, uint32_t subgraph, uint32_t owner);

// The sizes that `destination` leaves open, from `source`.
void propagate_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& source,
                             const IR::SerializedTensor& destination);

}  // namespace velt
