#include "graph/runtime/workspace.h"

#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/lookup.h"
#include "graph/ir/memory_plan.h"
#include "graph/runtime/context.h"
#include "graph/runtime/context_state.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/memory_pool.h"
#include "graph/runtime/op_call.h"
#include "graph/runtime/shapes.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace velt {
namespace {

const char* get_callee_name(const GraphView& graph, const IR::SerializedOperationV3& call) {
  return op_params<call_params>(graph, call).name();
}

// Calls `visit_call` for each operation of a function that calls another function. Stops when `visit_call` returns a
// nonzero value, and returns that value. A graph with a single function contains no calls.
template <class Visit>
int for_each_function_call(const GraphView& graph, const IR::SerializedFunction& function, Visit&& visit_call) {
  if (graph.functions.size() < 2) return 0;
  const auto [begin, end] = get_function_op_range(graph, function);
  for (const IR::SerializedOperationV3& op : graph.operations.subspan(begin, end - begin)) {
    if (op.kernel_id != KERNEL_CALL) continue;
    if (const int result = visit_call(op)) return result;
  }
  return 0;
}

std::span<const IR::SerializedTensor> get_function_inputs(const GraphView& graph,
                                                          const IR::SerializedFunction& function) {
  return graph.tensors.subspan(function.first_tensor + function.output_count, function.input_count);
}

// Whether the current sizes of all inputs are known.
bool has_known_input_sizes(const GraphView& graph, const IR::SerializedFunction& function) {
  if (!function.has_dynamic_sizes()) return true;
  return std::ranges::none_of(get_function_inputs(graph, function),
                              [&](const IR::SerializedTensor& input) { return has_unknown_size(graph, input); });
}

// Whether the graph declares the sizes of all inputs.
bool has_static_input_sizes(const GraphView& graph, const IR::SerializedFunction& function) {
  if (!function.has_dynamic_sizes()) return true;
  return std::ranges::all_of(get_function_inputs(graph, function),
                             [&](const IR::SerializedTensor& input) { return has_static_sizes(graph, input); });
}

// A function that `CallTree` visits.
struct VisitedFunction {
  Callee callee;
  size_t depth;                // 0 for the function that the user calls, 1 for those that it calls, and so on
  // Whether the input sizes of the function are known before the execution. For called functions, only sizes that were
  // deduced from the caller's shapes count, not those of a call by the user or of an earlier execution.
  bool has_known_sizes;
};

// Traverses a function and all functions that it calls, depth first. A function may occur only once, since it has only
// one workspace.
class CallTree {
 public:
  // Calls `visit_function` for `callee` and for each function that it calls, directly or indirectly. Each call gets a
  // `VisitedFunction`, which also tells whether the input sizes of the function are known before the execution. Returns
  // 0. Stops with a nonzero value if a visit fails, a called function doesn't exist, or a function occurs twice, which
  // is logged: it has only one workspace.
  template <class Visit>
  int visit_functions(const Callee& callee, Visit&& visit_function, bool caller_has_known_sizes = true) {
    GraphInternal& context = *callee.context;
    const IR::SerializedFunction& function = *callee.function;
    if (std::ranges::find(visited_, callee) != visited_.end())
      return report_error(context, "VELT: Unsupported behavior: function %s referenced multiple times in graph.",
                          get_function_name(context, function));
    const bool is_outermost = depth_ == 0;
    // The current sizes of a called function only count if they were deduced from known sizes of its caller.
    const bool has_sizes_from_caller =
        caller_has_known_sizes && context.shape_sources[function.index] == shapes_from_calling_graph;
    const bool uses_current_sizes = is_outermost || has_sizes_from_caller;
    const bool has_known_sizes =
        uses_current_sizes ? has_known_input_sizes(context, function) : has_static_input_sizes(context, function);
    visited_.push_back(callee);
    const VisitedFunction visited = {.callee = callee, .depth = depth_, .has_known_sizes = has_known_sizes};
    if (visit_function(visited) != 0) return -1;

    ++depth_;
    const int result = for_each_function_call(context, function, [&](const IR::SerializedOperationV3& call) {
      const Callee next_callee = find_callee(context, call);
      if (!next_callee.function) return -1;
      return visit_functions(next_callee, visit_function, has_known_sizes);
    });
    --depth_;
    return result;
  }

 private:
  small_vector<Callee, 16> visited_;
  size_t depth_ = 0;
};

// Returns how many bytes of workspace a function in a call tree needs before the execution starts. This is 0 for a
// called function whose shapes aren't known by then: the function gets its workspace when it is called. Returns
// `IR::none` if the shapes of the outermost function aren't known.
uint64_t initial_workspace_bytes(const VisitedFunction& visited) {
  if (visited.has_known_sizes) return get_function_workspace_bytes(*visited.callee.context, *visited.callee.function);
  const bool is_outermost = visited.depth == 0;
  return is_outermost ? IR::none : 0;
}

// Whether the last memory plan of a function can still be used if no size changes.
bool has_usable_plan(const GraphInternal& context, const IR::SerializedFunction& function) {
  return context.function_workspace_sizes[function.index] != IR::none &&
         context.workspace_address_states[function.index] != addresses_outside_workspace;
}

// Returns the size of a function's planned workspace in bytes, without its scratch buffer. Plans the workspace first if
// necessary. Returns `IR::none` if this isn't possible.
uint64_t plan_workspace_if_needed(GraphInternal& context, const IR::SerializedFunction& function) {
  if (!has_usable_plan(context, function)) {
    const bool can_deduce_shapes = !context.writable_tensors.empty();
    if (!can_deduce_shapes || deduce_function_shapes(context, function) < 0) return IR::none;
  }
  return context.function_workspace_sizes[function.index];
}

// Deduces the shapes of a function again to determine the size of its workspace, the memory for intermediate tensors.
// The last execution may have found the actual sizes of outputs, for which shape deduction only has estimates. These
// sizes are kept. Returns a negative value on failure.
int deduce_shapes_keeping_output_sizes(GraphInternal& context, const IR::SerializedFunction& function) {
  const bool was_executed = context.function_workspace_sizes[function.index] != IR::none;
  const auto outputs = context.tensors.subspan(function.first_tensor, was_executed ? function.output_count : 0);
  small_vector<std::array<int64_t, max_rank>, 8> previous_sizes(outputs.size());
  for (size_t i = 0; i < outputs.size(); ++i)
    std::copy_n(get_tensor_sizes(context, outputs[i]), outputs[i].rank, previous_sizes[i].begin());

  const int result = deduce_function_shapes(context, function);
  const bool has_estimated_sizes = result > 0;
  if (!has_estimated_sizes) return result;
  for (size_t i = 0; i < outputs.size(); ++i) {
    if (!context.state->estimated_tensors[get_storage_root(context, outputs[i].id).id.index()]) continue;
    SizeWriter sizes(context, outputs[i]);
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, previous_sizes[i][k]);
  }
  return result;
}

// Removes a block that `allocator` has allocated from the list, and returns its address. Returns null if there is none.
std::byte* take_spare_block(std::vector<SpareBlock>& spare_blocks, const Allocator& allocator) {
  const auto spare_block = std::ranges::find_if(
      spare_blocks, [&](const SpareBlock& candidate) { return is_same_allocator(candidate.allocator, allocator); });
  if (spare_block == spare_blocks.end()) return nullptr;
  std::byte* const address = spare_block->address;
  spare_blocks.erase(spare_block);
  return address;
}

// Reallocates a block with the context's workspace allocator. Reuses a spare block if the context had the same
// allocator before.
int reallocate_workspace(GraphInternal& context, MemoryBlock& block, uint64_t size) {
  const Allocator& allocator = context.settings.workspace_allocator;
  if (!block.address && size != 0) block.address = take_spare_block(context.state->spare_workspaces, allocator);
  return reallocate_block(allocator, block, size, page_size);
}

// Replaces the workspace of a function. Keeps the addresses of its tensors valid.
void set_workspace(GraphInternal& context, const IR::SerializedFunction& function, const WorkspaceBinding& workspace) {
  WorkspaceBinding& binding = get_workspace_binding(context, function);
  const auto previous_address = reinterpret_cast<uintptr_t>(binding.address);
  const auto address = reinterpret_cast<uintptr_t>(workspace.address);
  binding = workspace;
  if (address == previous_address) return;
  invalidate_addresses(context);
  // Some tensors store their address, not their offset in the workspace. Adjust these addresses to the new workspace.
  if (context.workspace_address_states[function.index] != unresolved_offsets)
    rebase_subgraph_tree_workspace(context, function.top_subgraph, address - previous_address);
}

// Allocates the workspace of a function, the memory for its intermediate tensors, with the allocator that the context
// has for workspaces. If the function has such a block already, the allocator enlarges or replaces it. Returns 0 or -1.
[[gnu::hot]] int allocate_function_workspace(GraphInternal& context, const IR::SerializedFunction& function,
                                             uint64_t size) {
  WorkspaceBinding& binding = get_workspace_binding(context, function);
  MemoryBlock block = {.address = binding.allocated_block, .size = 0};
  const int result = reallocate_workspace(context, block, size);
  binding.allocated_block = block.address;
  if (result == 0) {
    set_workspace(context, function,
                  {.address = block.address, .size = block.size, .allocated_block = block.address});
    return 0;
  }
  // The plan may be for larger sizes than the current ones. So plan again, and retry if the workspace becomes smaller.
  discard_workspace_plan(context, function);
  const uint64_t required_size = get_function_workspace_bytes(context, function);
  if (required_size < size) return allocate_function_workspace(context, function, required_size);
  return report_error(context, "VELT: no memory for a workspace of %zu bytes", size_t{size});
}

// Gives all functions that a function calls, directly or indirectly, memory of their context's allocator. Functions at
// the same depth of the call tree never run at the same time. So they share a workspace, unless they belong to another
// context than the outermost function.
//
// Asks the allocator for each workspace in each execution, even if the last one was large enough: the user's allocator
// may return other memory every time.
class CalleeWorkspaces {
 public:
  explicit CalleeWorkspaces(GraphInternal& context) : context_(context) {}

  // Returns 0 or -1. Not inlined, because this would slow down the execution of functions that call no others.
  [[gnu::noinline]] int allocate(const IR::SerializedFunction& outermost) {
    const auto allocate_unless_shared = [&](const VisitedFunction& visited) {
      const bool is_outermost = visited.depth == 0;
      return is_outermost ? 0 : allocate_unless_shared_workspace(visited);
    };
    if (CallTree().visit_functions({&context_, &outermost}, allocate_unless_shared) != 0) return -1;
    allocate_shared_workspaces();
    for (const SharingFunction& sharing_function : sharing_functions_)
      if (bind_to_shared_workspace(sharing_function) != 0) return -1;
    return 0;
  }

 private:
  struct SharingFunction {
    const IR::SerializedFunction* function;
    uint64_t needed_bytes;
    size_t workspace;              // index in `callee_workspaces`
  };

  // Adds a function that shares its workspace to `sharing_functions_`: how large this has to be is only known when all
  // functions have been visited. Gives any other function its workspace at once. Returns 0 or -1.
  int allocate_unless_shared_workspace(const VisitedFunction& visited) {
    GraphInternal& context = *visited.callee.context;
    const IR::SerializedFunction& function = *visited.callee.function;
    const uint64_t needed_bytes = initial_workspace_bytes(visited);
    if (needed_bytes == IR::none) return -1;
    const bool is_shared = needed_bytes != 0 && &context == &context_;
    if (!is_shared) return allocate_function_workspace(context, function, needed_bytes);

    const size_t workspace = visited.depth - 1;
    sharing_functions_.push_back({.function = &function, .needed_bytes = needed_bytes, .workspace = workspace});
    if (shared_bytes_.size() <= workspace) shared_bytes_.resize(workspace + 1);
    shared_bytes_[workspace] = std::max(shared_bytes_[workspace], needed_bytes);
    return 0;
  }

  // A workspace that can't be allocated gets the size 0.
  void allocate_shared_workspaces() {
    std::vector<MemoryBlock>& workspaces = context_.state->callee_workspaces;
    if (workspaces.size() < shared_bytes_.size()) workspaces.resize(shared_bytes_.size());
    for (size_t i = 0; i < shared_bytes_.size(); ++i) reallocate_workspace(context_, workspaces[i], shared_bytes_[i]);
  }

  // Returns 0 or -1.
  int bind_to_shared_workspace(const SharingFunction& sharing_function) {
    const auto& [function, needed_bytes, workspace] = sharing_function;
    const MemoryBlock& block = context_.state->callee_workspaces[workspace];
    // Without enough memory for the largest function, each one gets its own workspace, and may be planned again for it.
    if (block.size < needed_bytes) return allocate_function_workspace(context_, *function, needed_bytes);
    std::byte* const allocated_block = get_workspace_binding(context_, *function).allocated_block;
    set_workspace(context_, *function,
                  {.address = block.address, .size = block.size, .allocated_block = allocated_block});
    return 0;
  }

  GraphInternal& context_;                           // that of the outermost function
  small_vector<SharingFunction, 16> sharing_functions_;
  small_vector<uint64_t, 8> shared_bytes_;           // the size that each workspace in `callee_workspaces` needs
};

// Gives a function that the user calls, and all functions that it calls, memory of their context's allocator. Returns 0
// or -1.
int allocate_workspaces(GraphInternal& context, const IR::SerializedFunction& function) {
  if (!has_known_input_sizes(context, function)) return -1;
  const uint64_t needed_bytes = get_function_workspace_bytes(context, function);
  if (needed_bytes == IR::none || allocate_function_workspace(context, function, needed_bytes) != 0) return -1;
  const bool calls_functions = get_first_callee_name(context, function) != nullptr;
  return calls_functions ? CalleeWorkspaces(context).allocate(function) : 0;
}

// Divides the caller's memory among the functions of a call tree. The workspace of each function begins at a page.
// `get_function_workspace_size` tells callers how much memory they must pass, so it must add up the same sizes in the
// same order.
class WorkspaceDivider {
 public:
  WorkspaceDivider(void* workspace, uint64_t size)
      : next_address_(static_cast<std::byte*>(workspace)), remaining_bytes_(size) {}

  // Gives a function of a call tree its workspace: the next part of the memory that the caller has passed. Each part
  // begins at a page. Allocates memory instead if the function needs more now than the library has told the caller.
  // Returns 0 or -1.
  int bind_function(const VisitedFunction& visited) {
    GraphInternal& context = *visited.callee.context;
    const IR::SerializedFunction& function = *visited.callee.function;
    const uint64_t needed_bytes = initial_workspace_bytes(visited);
    if (needed_bytes == IR::none) return -1;
    // The number of bytes up to the next page.
    const uint64_t padding = -reinterpret_cast<uintptr_t>(next_address_) % page_size;
    const bool is_too_small = remaining_bytes_ < needed_bytes + padding;
    if (is_too_small && may_exceed_reported_size(context, function))
      return allocate_function_workspace(context, function, needed_bytes);

    // A function that needs no memory also fits if the padding doesn't.
    remaining_bytes_ -= std::min(remaining_bytes_, padding);
    if (remaining_bytes_ < needed_bytes)
      return report_error(
          context, "VELTGraphExecute: Insufficient workspace supplied. workspace_size=%zu but required at least %zu",
          size_t{remaining_bytes_}, size_t{needed_bytes});
    std::byte* const address = next_address_ + padding;
    next_address_ = address + needed_bytes;
    remaining_bytes_ -= needed_bytes;
    std::byte* const allocated_block = get_workspace_binding(context, function).allocated_block;
    set_workspace(context, function, {.address = address, .size = needed_bytes, .allocated_block = allocated_block});
    return 0;
  }

 private:
  // Whether a function may need more workspace now than the caller was told. There are two cases:
  // - Settings that prevent fusion were changed after the query. Without fusion, more results need memory.
  // - The size was queried for larger inputs, for which fusion saves the memory of more results.
  static bool may_exceed_reported_size(const GraphInternal& context, const IR::SerializedFunction& function) {
    if (!context.state->elides_results) return false;
    return function.has_dynamic_sizes() || !allows_fusion(context, function.top_subgraph);
  }

  std::byte* next_address_;
  uint64_t remaining_bytes_;
};

}  // namespace

[[gnu::hot]] const IR::SerializedFunction* find_function(const GraphInternal& context, const char* name) {
  const auto& functions_by_name = context.state->functions_by_name;
  const bool has_name = name && *name;
  if (functions_by_name.empty() || !has_name) return find_function(static_cast<const GraphView&>(context), name);
  const auto found = functions_by_name.find(name);
  return found != functions_by_name.end() ? found->second : nullptr;
}

void index_functions(GraphInternal& context) {
  auto& functions_by_name = context.state->functions_by_name;
  // The names are in the order of the functions.
  const IR::SerializedFunction* function = context.functions.data();
  for (const NameEntry& entry : function_names(context)) {
    functions_by_name.emplace(entry.name, function);
    ++function;
  }
  auto& called_functions = context.state->called_functions;
  called_functions.resize(context.operations.size());
  for (const IR::SerializedOperationV3& op : context.operations)
    if (op.kernel_id == KERNEL_CALL)
      called_functions[get_op_index(context, op)] = functions_by_name.at(get_callee_name(context, op));
}

Callee find_callee(GraphInternal& context, const IR::SerializedOperationV3& call) {
  const auto& called_functions = context.state->called_functions;
  const IR::SerializedFunction* function = called_functions.empty()
                                               ? find_function(context, get_callee_name(context, call))
                                               : called_functions[get_op_index(context, call)];
  if (!function) return {&context, nullptr};
  GraphInternal& callee_context = *context.function_contexts[function->index];
  const bool is_replaced = &callee_context != &context;
  return {&callee_context, is_replaced ? find_function(callee_context, get_callee_name(context, call)) : function};
}

bool has_valid_call_tree(const Callee& callee) {
  return CallTree().visit_functions(callee, [](const VisitedFunction&) { return 0; }) == 0;
}

bool uses_dynamic_sizes(GraphInternal& context, const IR::SerializedFunction& function) {
  bool has_dynamic_sizes = false;
  CallTree().visit_functions({&context, &function}, [&](const VisitedFunction& visited) {
    has_dynamic_sizes = visited.callee.function->has_dynamic_sizes();
    return has_dynamic_sizes ? 1 : 0;        // stops at the first one
  });
  return has_dynamic_sizes;
}

const char* get_first_callee_name(const GraphView& graph, const IR::SerializedFunction& function) {
  const char* name = nullptr;
  for_each_function_call(graph, function, [&](const IR::SerializedOperationV3& call) {
    name = get_callee_name(graph, call);
    return 1;        // stops at the first call
  });
  return name;
}

void reset_callee_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  for_each_function_call(context, function, [&](const IR::SerializedOperationV3& call) {
    const Callee callee = find_callee(context, call);
    if (!callee.function) return 0;
    uint8_t& shape_source = callee.context->shape_sources[callee.function->index];
    if (shape_source != shapes_from_calling_graph) return 0;
    shape_source = shapes_set;
    reset_shapes(*callee.context, *callee.function);
    reset_callee_shapes(*callee.context, *callee.function);
    return 0;
  });
}

// Whether the input sizes of `callee` are still those that the operation `call` has set. Another call may have changed
// them.
static bool matches_call_sizes(const GraphView& graph, const IR::SerializedOperationV3& call,
                               const IR::SerializedFunction& callee) {
  const auto arguments = get_op_operands(graph, call).subspan(callee.output_count, callee.input_count);
  const auto has_same_sizes = [&](IR::TensorId argument, const IR::SerializedTensor& input) {
    const int64_t* const sizes = get_tensor_sizes(graph, input);
    return std::equal(sizes, sizes + input.rank, get_tensor_sizes(graph, get_tensor(graph, argument)));
  };
  return std::ranges::equal(arguments, get_function_inputs(graph, callee), has_same_sizes);
}

// Whether the execution may change the shapes of a subgraph. It doesn't if all of them were known before.
static bool may_change_shapes(const GraphInternal& context, uint32_t subgraph) {
  const bool is_top_subgraph = context.subgraphs[subgraph].parent < 0;
  const bool is_planned_during_execution = !is_top_subgraph && !context.subgraphs[subgraph].is_control_flow_body;
  return is_planned_during_execution || context.shape_deduction_needed[subgraph];
}

// Whether the execution of a function may change its shapes, also those in branches and loop bodies.
static bool may_change_shapes(const GraphInternal& context, const IR::SerializedFunction& function) {
  if (!function.has_dynamic_sizes()) return false;
  const uint32_t top_subgraph = function.top_subgraph;
  for (uint32_t i = top_subgraph; i <= context.subgraphs[top_subgraph].last_nested; ++i)
    if (may_change_shapes(context, i)) return true;
  return false;
}

// Whether a called function may need a workspace of another size than in the last plan of its caller.
static bool may_need_other_workspace(GraphInternal& context, const IR::SerializedOperationV3& call) {
  const Callee callee = find_callee(context, call);
  const bool is_replaced = callee.context != &context || !callee.function;
  if (is_replaced || may_change_shapes(context, *callee.function)) return true;
  // Other callers may have changed the sizes.
  const bool has_sizes_from_call = context.shape_sources[callee.function->index] == shapes_from_calling_graph &&
                                   matches_call_sizes(context, call, *callee.function);
  return !has_sizes_from_call || needs_workspace_planning(context, *callee.function);
}

// Whether any function that `function` calls may need a workspace of another size than in the last plan. Not inlined,
// because this would slow down the execution of graphs with a single function, which never gets here.
[[gnu::noinline]] static bool may_callees_need_other_workspaces(GraphInternal& context,
                                                                const IR::SerializedFunction& function) {
  const uint32_t top_subgraph = function.top_subgraph;
  // The execution may change the arguments of calls in subgraphs up to this one. Nested subgraphs have the next indices.
  int64_t last_changeable = -1;
  for (uint32_t i = top_subgraph; i <= context.subgraphs[top_subgraph].last_nested; ++i) {
    if (function.has_dynamic_sizes() && may_change_shapes(context, i))
      last_changeable = std::max<int64_t>(last_changeable, context.subgraphs[i].last_nested);
    const bool may_change_arguments = i <= last_changeable;
    for (const IR::SerializedOperationV3& op : get_subgraph_operations(context, i))
      if (op.kernel_id == KERNEL_CALL && (may_change_arguments || may_need_other_workspace(context, op))) return true;
  }
  return false;
}

[[gnu::hot]] bool needs_workspace_planning(GraphInternal& context, const IR::SerializedFunction& function) {
  if (!has_usable_plan(context, function)) return true;
  const bool may_call_functions = context.functions.size() > 1;
  return may_call_functions && may_callees_need_other_workspaces(context, function);
}

[[gnu::hot]] uint64_t get_function_workspace_bytes(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t planned_size = plan_workspace_if_needed(context, function);
  if (planned_size == IR::none || function.scratch_size == 0) return planned_size;
  if (planned_size > PTRDIFF_MAX) return IR::none;
  return checked_add(align_up(planned_size, scratch_alignment), function.scratch_size).value_or(IR::none);
}

// Returns how many bytes of workspace, the memory for intermediate tensors, the caller has to supply for a function and
// for all functions that it calls. Each workspace begins at a page. Returns -1 if the shapes aren't known, or after an
// error was logged.
int64_t get_function_workspace_size(GraphInternal& context, const char* name) {
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return report_error(context, "function provided not found in VELT-IR.");
  const bool can_plan_again = needs_workspace_planning(context, *function) && has_known_input_sizes(context, *function);
  if (can_plan_again && deduce_shapes_keeping_output_sizes(context, *function) < 0) return -1;

  uint64_t total_bytes = 0;
  const auto add_workspace = [&](const VisitedFunction& visited) {
    const uint64_t bytes = initial_workspace_bytes(visited);
    if (bytes > PTRDIFF_MAX || total_bytes > PTRDIFF_MAX - page_size) return -1;
    total_bytes = align_up(total_bytes, uint64_t{page_size}) + bytes;
    return 0;
  };
  if (CallTree().visit_functions({&context, function}, add_workspace) != 0) return -1;
  return total_bytes <= PTRDIFF_MAX ? static_cast<int64_t>(total_bytes) : -1;
}

[[gnu::hot]] int bind_workspace(GraphInternal& context, uint64_t size, void* workspace,
                                const IR::SerializedFunction& function) {
  if (reinterpret_cast<uintptr_t>(workspace) % page_size)
    return report_error(context, "VELT: Provided workspace is not page-aligned.");
  if (!workspace) return allocate_workspaces(context, function);
  WorkspaceDivider divider(workspace, size);
  return CallTree().visit_functions({&context, &function},
                                    [&](const VisitedFunction& visited) { return divider.bind_function(visited); });
}

int grow_workspace(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t needed_bytes = get_function_workspace_bytes(context, function);
  if (needed_bytes == IR::none) return -1;
  if (needed_bytes <= get_workspace_binding(context, function).size) return 0;
  return allocate_function_workspace(context, function, needed_bytes);
}

void resolve_workspace_addresses(GraphInternal& context, const IR::SerializedFunction& function) {
  uint8_t& address_state = context.workspace_address_states[function.index];
  if (address_state != unresolved_offsets) return;
  rebase_subgraph_tree_workspace(context, function.top_subgraph,
                                 reinterpret_cast<uintptr_t>(get_workspace_binding(context, function).address));
  address_state = resolved_addresses;
}

void set_tensor_memory(GraphInternal& context, const IR::SerializedTensor& tensor, const MemoryBlock& block) {
  const IR::SerializedFunction& function = get_subgraph_function(context, tensor.subgraph);
  resolve_workspace_addresses(context, function);
  context.writable_tensors[tensor.id.index()].data_offset = reinterpret_cast<uintptr_t>(block.address);
  invalidate_addresses(context);
  context.tensor_capacities[tensor.id.index()] = block.size;
  context.workspace_address_states[function.index] = addresses_outside_workspace;
}

// Returns a block of a tensor that doesn't contain `used_data`, which may be null. Appends an empty block if there is
// none.
static MemoryBlock& get_unused_tensor_block(std::vector<TensorBlock>& tensor_blocks, uint64_t tensor_index,
                                            const void* used_data) {
  for (TensorBlock& candidate : tensor_blocks) {
    const bool is_in_use = used_data && candidate.block.address == used_data;
    if (candidate.tensor == tensor_index && !is_in_use) return candidate.block;
  }
  tensor_blocks.push_back({.tensor = tensor_index, .block = {}});
  return tensor_blocks.back().block;
}

// Moves a workspace tensor that has become too large for its memory to a block of its own. `tensor_capacities` has the
// number of bytes that each tensor has, and its highest bit, `outgrown_flag`, is set if these are too few. The
// `data_offset` of the tensor becomes a pointer. Returns 0 or -1.
int reallocate_tensor(GraphInternal& context, const IR::SerializedTensor& tensor, OldContent old_content) {
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  const uint64_t capacity = context.tensor_capacities[tensor.id.index()];
  // In invalid graphs, some tensors are not part of any memory plan. They must not get a pointer, because the next plan
  // would treat the pointer as an offset, and add the address of the workspace.
  const bool is_planned = capacity != IR::none;
  if (bytes < 0 || bytes > PTRDIFF_MAX / 2 || !is_planned) return -1;
  // Let all tensors of the function store pointers instead of offsets in the workspace, since this one will.
  resolve_workspace_addresses(context, get_subgraph_function(context, tensor.subgraph));

  const bool keeps_content = old_content == OldContent::keep;
  const uint64_t planned_bytes = capacity & ~outgrown_flag;  // this flag is a bit of the capacity
  const uint64_t old_bytes = keeps_content ? planned_bytes : 0;
  const void* const old_data = old_bytes != 0 ? reinterpret_cast<const void*>(tensor.data_offset) : nullptr;
  // Tensors that keep their content grow step by step, so allocate twice the size.
  const uint64_t new_bytes = static_cast<uint64_t>(bytes) * (keeps_content ? 2 : 1);
  const uint64_t size = std::max<uint64_t>(new_bytes, 1);
  // Reallocating a block may lose its content. So the elements are copied to a second block, and the tensor alternates
  // between the two blocks.
  MemoryBlock& block = get_unused_tensor_block(context.state->tensor_blocks, tensor.id.index(), old_data);
  // Reuse the tensor's block of an earlier execution if it is large enough. The tensor may use the whole block.
  if (block.size < size && reallocate_workspace(context, block, size) != 0)
    return report_error(context, "VELT: no memory for a tensor of %zu bytes", size_t{size});
  if (old_data) std::memcpy(block.address, old_data, old_bytes);
  set_tensor_memory(context, tensor, block);
  return 0;
}

int allocate_subgraph_workspace(GraphInternal& context, uint32_t subgraph, uint64_t size) {
  const bool has_tensors = size != 0;          // each of them has at least one byte
  if (!has_tensors) return 0;
  MemoryBlock& block = context.subgraph_workspaces[subgraph];
  if (reallocate_workspace(context, block, size) != 0)
    return report_error(context, "Failed to allocate workspace of size %zu for subgraph %u\n", size_t{size}, subgraph);
  rebase_subgraph_tree_workspace(context, subgraph, reinterpret_cast<uintptr_t>(block.address));
  invalidate_addresses(context);
  return 0;
}

}  // namespace velt
