// Shapes at run time. The graph declares static and dynamic sizes. A context has the current sizes in writable copies,
// which are only changed by these functions and by `SizeWriter`.
//
// Shape deduction returns a negative value on failure, and 0 if the shapes are final. A positive value means that
// shapes depend on values that are not known yet. Then shapes are deduced again for each operation when it is executed.
#pragma once

#include "graph/runtime/context_state.h"
#include "graph/runtime/tensors.h"

namespace velt {

// Copies the declared shapes into the context's writable copies, with default hints for dynamic sizes.
void copy_dynamic_shape_tables(GraphInternal& context);

// Sets the sizes of a function's inputs to those in `shapes`, deduces all other shapes, and writes the sizes of the
// outputs into their entries of `shapes`, 0 if unknown. On failure, logs an error, resets the function's shapes, and
// returns a negative value.
int set_dynamic_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> shapes);
// Does the same for functions whose only dynamic sizes are first ones, and sets all of these to `batch_size`.
int set_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size);

// Callers can pass any size. Logs an error and returns -1 if an argument is too large to be addressed. Returns 0
// otherwise.
int check_argument_size(const GraphInternal& context, const IR::SerializedTensor& argument, size_t position);

// Resets the shapes of a function to those in a new context, after invalid sizes were set. They must not be used with a
// workspace that was planned for other sizes.
void reset_shapes(GraphInternal& context, const IR::SerializedFunction& function);

// Deduces all shapes of a function, and plans its workspace.
int deduce_function_shapes(GraphInternal& context, const IR::SerializedFunction& function);
// `is_uncertain` means that the operation may be executed with other sizes, or not at all. Then deduction doesn't fail,
// but marks the sizes of the outputs as unknown.
int deduce_op_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, bool is_executing,
                     bool is_uncertain = false);

struct DeductionResult {
  int result = 0;
  bool is_incomplete = false;            // an operation's shapes can't be known until it is executed
  uint64_t failed_op = 0;                // index of the operation that failed, and whether it failed while it was
                                         // executed to compute sizes
  bool failed_in_execution = false;
};
// Deduces the shapes of all operations of a subgraph, and executes operations that compute sizes. Operations in
// branches and loops never fail, since they may not be executed.
DeductionResult rededuce_subgraph_shapes(GraphInternal& context, uint32_t subgraph);
// Deduces the shapes of a subgraph and its nested blocks before their memory is planned. Until then, the results of
// their operations have no addresses.
DeductionResult deduce_before_planning(GraphInternal& context, uint32_t subgraph);

// Whether shape deduction has to process any operation of a subgraph.
bool subgraph_deduces_shapes(const GraphInternal& context, uint32_t subgraph);

OpShapeTraits get_op_shape_traits(const GraphInternal& context, const IR::SerializedOperationV3& op);
inline bool op_has_dynamic_outputs(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return !context.state->op_shape_traits.empty() && get_op_shape_traits(context, op).has_dynamic_outputs;
}

// Whether all results of a subgraph and its nested blocks still fit into the memory that was planned last, which
// `owner` has. If not, that memory counts as empty until the subgraph is planned again: should planning fail, some
// tensors would have invalid addresses.
bool reuse_last_plan(GraphInternal& context, uint32_t subgraph, uint32_t owner);

// Sets the dynamic sizes of `destination` to those of `source`.
void propagate_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& source,
                             const IR::SerializedTensor& destination);

}  // namespace velt
