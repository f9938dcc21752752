// Binds the arguments of a call to the tensors of a function. After the execution, writes the shapes and addresses of
// the outputs back to the arguments. The outputs of a function come first, then its inputs.
#pragma once

#include "graph/runtime/tensors.h"

namespace velt {

// Who calls a function: the user, or an operation of a graph.
enum class Caller { user, graph };

// Binds the arguments of a call to the tensors of a function:
// - takes dynamic sizes from the arguments, and deduces all shapes again if a size has changed,
// - allocates memory for outputs without data.
//
// The arguments must have the type `settings.argument_type`. They stay bound until `bound_arguments` is cleared. The
// function can be executed afterwards if its entry in `shape_sources` isn't 0.
//
// Returns 0 on success, -1 after logging an error, or the negative result of the shape deduction.
int set_args(GraphInternal& context, std::span<velt_graph_argument_t> arguments,
             const IR::SerializedFunction& function, Caller caller = Caller::user);

// Allocates the outputs that a subgraph writes if the caller has passed no memory for them and their sizes are known.
// Uses the output allocator of the context. Returns 0 or -1.
int allocate_function_outputs(GraphInternal& context, uint32_t subgraph);

// Allocate new memory if the current size exceeds the planned memory: `ensure_capacity` for a tensor,
// `ensure_output_capacity` for all outputs of an operation. `ensure_capacity` does nothing for a view, which uses the
// memory of its target. Return 0 or -1.
int ensure_capacity(GraphInternal& context, const IR::SerializedTensor& tensor,
                    OldContent old_content = OldContent::discard);
int ensure_output_capacity(GraphInternal& context, const IR::SerializedOperationV3& op);

// Makes the result of a called function the value of a tensor in this context. A workspace tensor takes over the memory
// of the result. An output gets a copy, because the next call of the function may overwrite the result. Returns 0 or
// -1.
int adopt_callee_result(GraphInternal& context, const IR::SerializedTensor& tensor,
                        const velt_graph_argument_t& result);

// Writes the shapes and data pointers of the outputs into the caller's descriptors or tensors. Returns 0 or -1.
int update_output_arguments(GraphInternal& context, const IR::SerializedFunction& function);

}  // namespace velt
