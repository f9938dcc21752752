// Ties the caller's arguments to a function's tensors, and tells the caller about the outputs afterwards. A
// function's arguments are its outputs, then its inputs.
#pragma once

#include "graph/runtime/context.h"

namespace velt {

// Binds arguments of the context's argument type until `bound_arguments` is cleared: takes sizes that the graph
// leaves open from them, deduces all shapes anew where these changed, and provides memory for outputs without data.
// `shapes_supplied` tells whether the function can run. 0; -1 after a message; or the failure of the deduction.
// `from_caller`: not from a graph that calls the function.
int set_args(GraphInternal& context, std::span<velt_graph_argument_t> arguments,
             const IR::SerializedFunction& function, bool from_caller = true);

// Memory from the context's allocator for the outputs that a subgraph writes, the caller left without data, and whose
// size is known. 0 or -1.
int allocate_function_outputs(GraphInternal& context, uint32_t subgraph);

// Memory of its own for a tensor that has turned out larger than planned, and for all such outputs of an operation.
// `keeps`: what it holds, for one that grows step by step. A part of a tensor has room where that has it. 0 or -1.
int make_room(GraphInternal& context, const IR::SerializedTensor& tensor, bool keeps = false);
int make_room(GraphInternal& context, const IR::SerializedOperationV3& op);

// Gives a tensor of this context what a called function has left. An output gets a copy, for the function may soon
// write there again; a workspace tensor takes the memory. 0 or -1.
int adopt_result(GraphInternal& context, const IR::SerializedTensor& tensor, const velt_graph_argument_t& result);

// Writes shapes and data of the outputs into the caller's descriptors or tensors. 0 or -1.
int write_back_outputs(GraphInternal& context, const IR::SerializedFunction& function);

}  // namespace velt
