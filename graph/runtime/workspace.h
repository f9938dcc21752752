// Memory for the workspaces of a function and of all the functions that it calls.
#pragma once

#include "graph/runtime/context_memory.h"

namespace velt {

// A function as it is called: another context may run it.
struct Callee {
  GraphInternal* context;
  const IR::SerializedFunction* function;
  friend bool operator==(const Callee&, const Callee&) = default;
};
Callee find_callee(GraphInternal& context, const IR::SerializedOperationV3& call);
// Whether none of the functions that one calls stands twice among them, as in a circle; else after a message.
bool has_sound_calls(const Callee& callee);
// The first function that a function calls, or null.
const char* get_called_function(const GraphView& context, const IR::SerializedFunction& function);

// Calls find the sizes of their functions anew: those of the last run would ask for memory that nobody was told of.
void forget_called_shapes(GraphInternal& context, const IR::SerializedFunction& function);

// Whether the context plans a function, not only the compiler.
inline bool plans_function(const GraphInternal& context, const IR::SerializedFunction& function) {
  return function.has_dynamic_sizes() || context.memory->elides_results;
}
// The next sizes get a plan of their own, also where they would fit into the last one.
inline void forget_workspace_plan(GraphInternal& context, const IR::SerializedFunction& function) {
  if (plans_function(context, function)) context.function_workspace_sizes[function.index] = IR::none;
}

// Whether a run plans a function again, though its inputs have the sizes that they had.
bool needs_planning(GraphInternal& context, const IR::SerializedFunction& function);

// Bytes to supply for a function and all it calls, with the current shapes; -1, after a message where there is
// something to tell, while they are not known.
int64_t get_function_workspace_size(GraphInternal& context, const char* function);

// Bytes of one function alone, scratch memory included; `IR::none` when its shapes cannot be deduced.
uint64_t get_function_workspace_bytes(GraphInternal& context, const IR::SerializedFunction& function);

// Binds the caller's block, or, for null, blocks of the context's allocator. 0, or -1 after a message.
int bind_workspace(GraphInternal& context, uint64_t size, void* workspace, const IR::SerializedFunction& function);

// Binds a block of the allocator when a function has grown beyond the one it has.
int grow_workspace(GraphInternal& context, const IR::SerializedFunction& function);

inline WorkspaceBinding& get_workspace_binding(GraphInternal& context, const IR::SerializedFunction& function) {
  return context.workspace_bindings[function.index];
}

// Workspace tensors hold offsets until some part of the function is planned while it runs; then all of them hold
// addresses. `addresses_moved`: some lie elsewhere, and the function has to be planned again before it next runs.
enum : uint8_t { offsets = 0, addresses = 1, addresses_moved = 2 };     // `workspace_addresses_resolved`
void resolve_workspace_addresses(GraphInternal& context, const IR::SerializedFunction& function);
// Operations that run one by one need places for what they leave out as one. The sizes that a run has found stay.
inline void plan_large_results_again(GraphInternal& context) {
  if (context.memory->elides_results) std::ranges::fill(context.workspace_addresses_resolved, addresses_moved);
}

// A block of its own for a workspace tensor that has outgrown its place. One that grows step by step keeps its first
// bytes, and gets room for further steps. 0 or -1.
int move_tensor(GraphInternal& context, const IR::SerializedTensor& tensor, bool keeps);
// Puts such a tensor into a block.
void place_tensor(GraphInternal& context, const IR::SerializedTensor& tensor, const MemoryBlock& block);

// Memory for a subgraph that has been planned on its own while the function runs: its tensors move there from offsets.
int allocate_subgraph_workspace(GraphInternal& context, uint32_t subgraph, uint64_t size);

}  // namespace velt
