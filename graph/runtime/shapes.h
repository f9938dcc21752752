// Shapes at run time. The graph declares static and dynamic sizes. A context has the current sizes in writable copies,
// which are only changed by these functions and by `SizeWriter`.
//
// Shape deduction returns a negative value on failure, and 0 if the shapes are final. A positive value means that
// shapes depend on values that are not known yet. Then shapes are deduced again for each operation when it is executed.
#pragma once

#include "graph/runtime/context_state.h"
#include "graph/runtime/tensors.h"

namespace velt {

struct ShapeCall;

// Copies the declared shapes into the context's writable copies. Dynamic sizes are set to the default sizes of the
// model, if it has any.
void copy_dynamic_shape_tables(GraphInternal& context);

// Sets the sizes of a function's inputs to those in `shapes`, deduces all other shapes, and writes the sizes of the
// outputs into their entries of `shapes`, 0 if unknown. On failure, logs an error, resets the function's shapes, and
// returns a negative value.
int set_dynamic_shapes(GraphInternal& context, const IR::SerializedFunction& function,
                       std::span<velt_graph_shape_t> shapes);
// Sets the first size of all arguments to `batch_size`, unless it is static, and deduces all other shapes. Fails if any
// other size of an argument is dynamic.
int set_batch_size(GraphInternal& context, const IR::SerializedFunction& function, uint64_t batch_size);

// Checks a size that the caller has set. Returns 0, or logs an error and returns -1 if the argument is too large to be
// addressed.
int check_argument_size(const GraphInternal& context, const IR::SerializedTensor& argument, size_t argument_index);

// Resets the shapes of a function to those in a new context. Call this after an error, when only some sizes may have
// been set: they must not be used with a workspace that was planned for other sizes.
void reset_shapes(GraphInternal& context, const IR::SerializedFunction& function);

// Deduces all shapes of a function, and plans its workspace.
int deduce_function_shapes(GraphInternal& context, const IR::SerializedFunction& function);
// Deduces the output shapes of an operation. If `call.is_speculative`, the function doesn't fail if the deduction isn't
// possible. Instead, it marks the output sizes as unknown and returns `shapes_incomplete`.
int deduce_op_shapes(const ShapeCall& call);

struct DeductionResult {
  int result = 0;
  bool is_incomplete = false;            // whether some shapes are only known when their operation is executed
  // Index of the operation that failed. `failed_in_execution` is true if shape deduction executed this operation, and
  // false if it only deduced its shapes.
  uint64_t failed_op = 0;
  bool failed_in_execution = false;
};
// Deduces the shapes of all operations of a subgraph, and executes operations that compute sizes. Operations in
// branches and loops never fail, since they may not be executed.
DeductionResult rededuce_subgraph_shapes(GraphInternal& context, uint32_t subgraph);
// Deduces the shapes of a subgraph and its nested subgraphs before their memory is planned, while their tensors have no
// addresses.
DeductionResult deduce_shapes_before_planning(GraphInternal& context, uint32_t subgraph);

// Whether a subgraph contains an operation whose shapes must be deduced at run time, or that computes sizes.
bool needs_shape_deduction(const GraphInternal& context, uint32_t subgraph);

OpShapeTraits get_op_shape_traits(const GraphInternal& context, const IR::SerializedOperationV3& op);
inline bool op_has_dynamic_outputs(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return !context.state->op_shape_traits.empty() && get_op_shape_traits(context, op).has_dynamic_outputs;
}

// Whether all results of a subgraph and its nested subgraphs still fit into the memory that was planned last. This
// memory belongs to the subgraph `workspace_owner`. If the results don't fit, sets the size of this memory to 0 until
// the subgraph is planned again. Otherwise, tensors would have invalid addresses if planning failed.
bool try_reuse_last_plan(GraphInternal& context, uint32_t subgraph, uint32_t workspace_owner);

// Sets the dynamic sizes of `destination` to those of `source`.
void propagate_dynamic_sizes(GraphInternal& context, const IR::SerializedTensor& source,
                             const IR::SerializedTensor& destination);

}  // namespace velt
