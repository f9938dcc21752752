// Plans and allocates the workspaces of a function and of all functions that it calls. A workspace is the memory for
// intermediate tensors.
#pragma once

#include "graph/runtime/context_state.h"
#include "graph/runtime/tensors.h"

namespace velt {

// A called function, and the context that executes it. `context` is the context of the caller, unless the function was
// replaced by a function of another context.
struct Callee {
  GraphInternal* context;
  const IR::SerializedFunction* function;
  friend bool operator==(const Callee&, const Callee&) = default;
};
Callee find_callee(GraphInternal& context, const IR::SerializedOperationV3& call);
// Fills `functions_by_name` and `called_functions` of the context's state, so that executions needn't compare the names
// of hundreds of functions.
void index_functions(GraphInternal& context);
// As `find_function` for a `GraphView`, but in a time that doesn't depend on the number of functions.
const IR::SerializedFunction* find_function(const GraphInternal& context, const char* name);
// Returns true if a call of `callee` executes each function at most once. Otherwise, for example if a function calls
// itself, logs an error and returns false.
bool has_valid_call_tree(const Callee& callee);
// Whether the function, or a function that it calls, has dynamic sizes.
bool uses_dynamic_sizes(GraphInternal& context, const IR::SerializedFunction& function);
// Returns the name of the first function that `function` calls, or null.
const char* get_first_callee_name(const GraphView& graph, const IR::SerializedFunction& function);

// Resets the shapes of all called functions that got their sizes from a calling graph. Otherwise, their workspaces
// would be planned for the sizes of the last execution, and could exceed the workspace size that was reported to the
// user.
void reset_callee_shapes(GraphInternal& context, const IR::SerializedFunction& function);

// Whether the context plans the workspace of a function. If not, the plan that the compiler has stored in the graph is
// used.
inline bool is_planned_at_run_time(const GraphInternal& context, const IR::SerializedFunction& function) {
  return function.has_dynamic_sizes() || context.state->elides_results;
}
// Makes the context plan a function again, even if the next sizes would fit into the last plan.
inline void discard_workspace_plan(GraphInternal& context, const IR::SerializedFunction& function) {
  if (is_planned_at_run_time(context, function)) context.function_workspace_sizes[function.index] = IR::none;
}

// Whether the workspace of a function has to be planned again although its input sizes are unchanged.
bool needs_workspace_planning(GraphInternal& context, const IR::SerializedFunction& function);

// Returns the bytes of workspace that the caller has to supply for a function and all functions that it calls, with the
// current shapes. Returns -1 if the shapes aren't known, or on an error, which is logged.
int64_t get_function_workspace_size(GraphInternal& context, const char* function);

// Alignment of the scratch buffer in bytes. The buffer follows the planned tensors in the workspace of a function.
inline constexpr uint64_t scratch_alignment = 256;

// Returns how many bytes of workspace a function needs, with its scratch buffer, but without the functions that it
// calls. Returns `IR::none` if the function's shapes can't be deduced.
uint64_t get_function_workspace_bytes(GraphInternal& context, const IR::SerializedFunction& function);

// Makes the caller's memory the workspace of a function and of the functions that it calls. If `workspace` is null,
// allocates the memory with the context's allocator. Returns 0, or -1 after an error was logged.
int bind_workspace(GraphInternal& context, uint64_t size, void* workspace, const IR::SerializedFunction& function);

// Allocates a larger workspace if the function needs more than it has.
int grow_workspace(GraphInternal& context, const IR::SerializedFunction& function);

inline WorkspaceBinding& get_workspace_binding(GraphInternal& context, const IR::SerializedFunction& function) {
  return context.workspace_bindings[function.index];
}

// What the `data_offset` of a function's workspace tensors contains.
// - `unresolved_offsets`: offsets into the workspace.
// - `resolved_addresses`: pointers. The offsets are converted when a part of the function is planned during its
//   execution.
// - `addresses_outside_workspace`: pointers, some of them to memory outside of the workspace. So the function has to be
//   planned again before its next execution.
enum WorkspaceAddressState : uint8_t {
  unresolved_offsets = 0,
  resolved_addresses = 1,
  addresses_outside_workspace = 2
};
void resolve_workspace_addresses(GraphInternal& context, const IR::SerializedFunction& function);
// If fusion saves the memory of intermediate results, makes the context plan all functions again. Call this after a
// change of settings that allows or prevents fusion: without fusion, these results need memory. Current sizes are kept.
inline void replan_elided_results(GraphInternal& context) {
  context.state->last_final_shapes = {};
  if (context.state->elides_results)
    std::ranges::fill(context.workspace_address_states, addresses_outside_workspace);
}

// Moves a workspace tensor that has become too large into a block of its own. If the tensor keeps its content, the
// block has twice the necessary size, because such tensors grow step by step. Returns 0 or -1.
int reallocate_tensor(GraphInternal& context, const IR::SerializedTensor& tensor, OldContent old_content);
// Moves a workspace tensor to another block, without copying elements.
void set_tensor_memory(GraphInternal& context, const IR::SerializedTensor& tensor, const MemoryBlock& block);

// Allocates the workspace of a subgraph that was planned while its function is executed, and turns the offsets of its
// tensors into addresses.
int allocate_subgraph_workspace(GraphInternal& context, uint32_t subgraph, uint64_t size);

}  // namespace velt
