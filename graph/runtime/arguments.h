// Binds the caller's arguments to the tensors of a function, and describes the outputs to the caller afterwards. The
// arguments of a function are its outputs, then its inputs.
#pragma once

#include "graph/runtime/context.h"

namespace velt {

// Binds arguments, whose type is `settings.argument_type`, until `bound_arguments` is cleared. Takes the dynamic sizes
// of the graph from the arguments, deduces all shapes again if a size changed, and allocates outputs that have no data.
// Afterwards, the function can be executed if its entry in `shapes_supplied` isn't 0.
//
// Returns 0 on success. Returns -1 after a message, or the negative result of the shape deduction. `called_by_user` is
// false if an operation of a graph calls the function.
int set_args(GraphInternal& context, std::span<velt_graph_argument_t> arguments,
             const IR::SerializedFunction& function, bool called_by_user = true);

// Allocates the outputs that a subgraph writes, with the context's allocator, if the caller passed no data for them and
// their sizes are known. Returns 0 or -1.
int allocate_function_outputs(GraphInternal& context, uint32_t subgraph);

// Allocate memory for a tensor that has become larger than its planned memory, or for all such outputs of an operation.
// With `keep_content`, the old elements are copied, for tensors that grow step by step. A view has the capacity of its
// target. Return 0 or -1.
int ensure_capacity(GraphInternal& context, const IR::SerializedTensor& tensor, bool keep_content = false);
int ensure_output_capacity(GraphInternal& context, const IR::SerializedOperationV3& op);

// Passes the result of a called function on to a tensor of this context. A workspace tensor takes over the memory of
// the result. An output gets a copy, because the function may soon overwrite the result. Returns 0 or -1.
int adopt_result(GraphInternal& context, const IR::SerializedTensor& tensor, const velt_graph_argument_t& result);

// Writes the shapes and data pointers of the outputs into the caller's descriptors or tensors. Returns 0 or -1.
int write_back_outputs(GraphInternal& context, const IR::SerializedFunction& function);

}  // namespace velt
