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
  for (uint64_t i = begin; i < end; ++i)
    if (graph.operations[i].kernel_id == KERNEL_CALL)
      if (const int result = visit_call(graph.operations[i])) return result;
  return 0;
}

// Whether all input sizes of a function are known. Reads the current sizes if `use_current_sizes`, otherwise the
// declared ones.
bool has_known_input_sizes(const GraphView& graph, const IR::SerializedFunction& function,
                           bool use_current_sizes = true) {
  if (!function.has_dynamic_sizes()) return true;
  const uint64_t first_input = function.first_tensor + function.output_count;
  return std::ranges::none_of(
      graph.tensors.subspan(first_input, function.input_count), [&](const IR::SerializedTensor& input) {
        const int64_t* sizes =
            use_current_sizes ? get_tensor_sizes(graph, input) : get_tensor_declared_sizes(graph, input);
        return std::any_of(sizes, sizes + input.rank, [](int64_t size) { return size < 0; });
      });
}

// Traverses a function and all functions that it calls, depth first. A function may occur only once, since it has only
// one workspace.
class CallTree {
 public:
  // Calls visit_function(callee, is_outermost, has_known_sizes) for each function. `is_outermost` is true for the
  // function that the user calls. `has_known_sizes` is whether the input sizes of the function are known before the
  // execution. For called functions, only sizes that were deduced from the caller's shapes count, not those of a call
  // by the user or of an earlier execution.
  template <class Visit>
  int visit_functions(const Callee& callee, Visit&& visit_function, bool caller_has_known_sizes = true) {
    if (std::ranges::find(visited_, callee) != visited_.end())
      return report_error(*callee.context,
                          "VELT: Unsupported behavior: function %s referenced multiple times in graph.",
                          get_function_name(*callee.context, *callee.function));
    const bool is_outermost = visited_.empty();
    const bool has_sizes_from_caller =
        callee.context->shapes_supplied[callee.function->index] == shapes_from_calling_graph;
    const bool has_known_sizes = has_known_input_sizes(
        *callee.context, *callee.function, is_outermost || (caller_has_known_sizes && has_sizes_from_caller));
    visited_.push_back(callee);
    if (visit_function(callee, is_outermost, has_known_sizes) != 0) return -1;
    return for_each_function_call(*callee.context, *callee.function, [&](const IR::SerializedOperationV3& call) {
      const Callee next_callee = find_callee(*callee.context, call);
      return next_callee.function ? visit_functions(next_callee, visit_function, has_known_sizes) : -1;
    });
  }

 private:
  small_vector<Callee, 16> visited_;
};

// Returns how many bytes of workspace a function in a call tree needs before the execution starts. This is 0 for a
// called function whose shapes aren't known by then: the function gets its workspace when it is called.
uint64_t initial_workspace_bytes(const Callee& callee, bool is_outermost, bool has_known_sizes) {
  if (!has_known_sizes) return is_outermost ? IR::none : 0;
  return get_function_workspace_bytes(*callee.context, *callee.function);
}

uint64_t plan_workspace_if_needed(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t& size = context.function_workspace_sizes[function.index];
  const bool is_planned =
      size != IR::none && context.workspace_addresses_resolved[function.index] != addresses_outside_workspace;
  const bool can_deduce = !context.writable_tensors.empty();
  if (!is_planned && !(can_deduce && deduce_function_shapes(context, function) >= 0)) return IR::none;
  return size;
}

// Deduces the shapes of a function again to determine the size of its workspace. Keeps output sizes that were found by
// the last execution.
int deduce_shapes_keeping_output_sizes(GraphInternal& context, const IR::SerializedFunction& function) {
  const bool is_planned = context.function_workspace_sizes[function.index] != IR::none;
  const auto outputs = context.tensors.subspan(function.first_tensor, is_planned ? function.output_count : 0);
  small_vector<std::array<int64_t, max_rank>, 8> previous_sizes(outputs.size());
  for (size_t i = 0; i < outputs.size(); ++i)
    std::copy_n(get_tensor_sizes(context, outputs[i]), outputs[i].rank, previous_sizes[i].begin());
  const int result = deduce_function_shapes(context, function);
  for (size_t i = 0; i < outputs.size() && result > 0; ++i) {
    if (!context.state->estimated_tensors[get_storage_root(context, outputs[i].id).id.index()]) continue;
    SizeWriter sizes(context, outputs[i]);
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, previous_sizes[i][k]);
  }
  return result;
}

// Reallocates a block with the context's workspace allocator. Reuses a spare block if the context had the same
// allocator before.
int reallocate_workspace(GraphInternal& context, MemoryBlock& block, uint64_t size) {
  const Allocator& allocator = context.settings.workspace_allocator;
  if (!block.address && size != 0) {
    std::vector<SpareBlock>& spare_blocks = context.state->spare_workspaces;
    const auto spare_block = std::ranges::find_if(
        spare_blocks, [&](const SpareBlock& other) { return is_same_allocator(other.allocator, allocator); });
    if (spare_block != spare_blocks.end()) block.address = spare_block->address, spare_blocks.erase(spare_block);
  }
  return reallocate_block(allocator, block, size, page_size);
}

// Binds a block of memory to a function, as its workspace. If the block is null, allocates one with the context's
// workspace allocator.
int bind_function_workspace(GraphInternal& context, const IR::SerializedFunction& function, std::byte* block,
                            uint64_t size) {
  WorkspaceBinding& binding = get_workspace_binding(context, function);
  std::byte* const previous_address = binding.address;
  if (block) {
    binding = {block, size, binding.allocated_block};
  } else {
    MemoryBlock allocated = {binding.allocated_block, 0};
    const int result = reallocate_workspace(context, allocated, size);
    binding.allocated_block = allocated.address;
    if (result != 0) {
      // The plan may be for larger sizes than the current ones. So plan again, and retry if the workspace becomes
      // smaller.
      discard_workspace_plan(context, function);
      if (const uint64_t required_size = get_function_workspace_bytes(context, function); required_size < size)
        return bind_function_workspace(context, function, nullptr, required_size);
      return report_error(context, "VELT: no memory for a workspace of %zu bytes", size_t{size});
    }
    binding = {allocated.address, allocated.size, allocated.address};
  }
  if (binding.address != previous_address) invalidate_addresses(context);
  // Some tensors store their address, not their offset in the workspace. Adjust these addresses to the new workspace.
  if (context.workspace_addresses_resolved[function.index] && binding.address != previous_address)
    rebase_subgraph_tree_workspace(
        context, function.top_subgraph,
        reinterpret_cast<uintptr_t>(binding.address) - reinterpret_cast<uintptr_t>(previous_address));
  return 0;
}

}  // namespace

Callee find_callee(GraphInternal& context, const IR::SerializedOperationV3& call) {
  const char* name = get_callee_name(context, call);
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return {&context, nullptr};
  GraphInternal& other_context = *context.function_contexts[function->index];
  return {&other_context, &other_context == &context ? function : find_function(other_context, name)};
}

bool has_valid_call_tree(const Callee& callee) {
  return CallTree().visit_functions(callee, [](const Callee&, bool, bool) { return 0; }) == 0;
}

const char* get_first_callee_name(const GraphView& graph, const IR::SerializedFunction& function) {
  const char* name = nullptr;
  for_each_function_call(graph, function, [&](const IR::SerializedOperationV3& call) {
    return name = get_callee_name(graph, call), 1;
  });
  return name;
}

void reset_callee_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  for_each_function_call(context, function, [&](const IR::SerializedOperationV3& call) {
    const Callee callee = find_callee(context, call);
    if (!callee.function) return 0;
    uint8_t& shape_source = callee.context->shapes_supplied[callee.function->index];
    if (shape_source != shapes_from_calling_graph) return 0;
    shape_source = shapes_set;
    reset_shapes(*callee.context, *callee.function);
    return reset_callee_shapes(*callee.context, *callee.function), 0;
  });
}

// Whether the input sizes of `callee` are still those that the operation `call` has set. Another call may have changed
// them.
static bool matches_call_sizes(const GraphView& graph, const IR::SerializedOperationV3& call,
                               const IR::SerializedFunction& callee) {
  const auto arguments = get_op_operands(graph, call).subspan(callee.output_count, callee.input_count);
  const auto inputs = graph.tensors.subspan(callee.first_tensor + callee.output_count, callee.input_count);
  return std::ranges::equal(arguments, inputs, [&](IR::TensorId id, const IR::SerializedTensor& input) {
    return std::equal(get_tensor_sizes(graph, input), get_tensor_sizes(graph, input) + input.rank,
                      get_tensor_sizes(graph, get_tensor(graph, id)));
  });
}

bool needs_workspace_planning(GraphInternal& context, const IR::SerializedFunction& function) {
  if (context.function_workspace_sizes[function.index] == IR::none ||
      context.workspace_addresses_resolved[function.index] == addresses_outside_workspace)
    return true;
  const auto may_change_shapes = [&](const IR::SerializedFunction& executed_function) {
    const uint32_t top_subgraph = executed_function.top_subgraph;
    return context.subgraphs[top_subgraph].last_nested != top_subgraph || context.shape_deduction_needed[top_subgraph];
  };
  // Plan again if a called function may need a workspace of another size than in the last plan:
  // - Other callers, or an execution, may have changed its sizes.
  // - The function may have been replaced by a function of another context.
  return for_each_function_call(context, function, [&](const IR::SerializedOperationV3& call) {
    const Callee callee = find_callee(context, call);
    return callee.context != &context || !callee.function || may_change_shapes(function) ||
           may_change_shapes(*callee.function) ||
           context.shapes_supplied[callee.function->index] != shapes_from_calling_graph ||
           !matches_call_sizes(context, call, *callee.function) || needs_workspace_planning(context, *callee.function);
  });
}

uint64_t get_function_workspace_bytes(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t planned_size = plan_workspace_if_needed(context, function);
  if (planned_size == IR::none || function.scratch_size == 0) return planned_size;
  if (planned_size > PTRDIFF_MAX) return IR::none;
  return checked_add(align_up(planned_size, uint64_t{256}), function.scratch_size).value_or(IR::none);
}

int64_t get_function_workspace_size(GraphInternal& context, const char* name) {
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return report_error(context, "function provided not found in VELT-IR.");
  if (needs_workspace_planning(context, *function) && has_known_input_sizes(context, *function) &&
      deduce_shapes_keeping_output_sizes(context, *function) < 0)
    return -1;
  uint64_t total = 0;
  const int result = CallTree().visit_functions(
      {&context, function}, [&](const Callee& callee, bool is_outermost, bool has_known_sizes) {
        const uint64_t bytes = initial_workspace_bytes(callee, is_outermost, has_known_sizes);
        if (bytes > PTRDIFF_MAX || total > PTRDIFF_MAX - page_size) return -1;
        total = align_up(total, uint64_t{page_size}) + bytes;
        return 0;
      });
  return result == 0 && total <= PTRDIFF_MAX ? static_cast<int64_t>(total) : -1;
}

int bind_workspace(GraphInternal& context, uint64_t size, void* workspace, const IR::SerializedFunction& function) {
  auto* next_address = static_cast<std::byte*>(workspace);
  if (reinterpret_cast<uintptr_t>(workspace) % page_size)
    return report_error(context, "VELT: Provided workspace is not page-aligned.");
  return CallTree().visit_functions({&context, &function}, [&](const Callee& callee, bool is_outermost,
                                                               bool has_known_sizes) {
    const uint64_t needed_bytes = initial_workspace_bytes(callee, is_outermost, has_known_sizes);
    if (needed_bytes == IR::none) return -1;
    const uint64_t padding = -reinterpret_cast<uintptr_t>(next_address) % page_size;
    // The caller may have been told a smaller size than the function needs now, in two cases:
    // - Settings that prevent fusion were changed after the query. Without fusion, more results need memory.
    // - The size was queried for larger inputs, for which fusion saves the memory of more results.
    //
    // Then the context allocates the workspace itself.
    const bool was_size_underreported = size < needed_bytes + padding && callee.context->state->elides_results &&
                                        (callee.function->has_dynamic_sizes() ||
                                         !allows_fusion(*callee.context, callee.function->top_subgraph));
    if (!next_address || was_size_underreported)
      return bind_function_workspace(*callee.context, *callee.function, nullptr, needed_bytes);
    size -= std::min(size, padding);
    if (size < needed_bytes)
      return report_error(
          *callee.context,
          "VELTGraphExecute: Insufficient workspace supplied. workspace_size=%zu but required at least %zu",
          size_t{size}, size_t{needed_bytes});
    std::byte* const function_workspace = next_address + padding;
    next_address = function_workspace + needed_bytes;
    size -= needed_bytes;
    return bind_function_workspace(*callee.context, *callee.function, function_workspace, needed_bytes);
  });
}

int grow_workspace(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t needed_bytes = get_function_workspace_bytes(context, function);
  if (needed_bytes == IR::none) return -1;
  if (needed_bytes <= get_workspace_binding(context, function).size) return 0;
  return bind_function_workspace(context, function, nullptr, needed_bytes);
}

void resolve_workspace_addresses(GraphInternal& context, const IR::SerializedFunction& function) {
  uint8_t& address_state = context.workspace_addresses_resolved[function.index];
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
  context.workspace_addresses_resolved[function.index] = addresses_outside_workspace;
}

int reallocate_tensor(GraphInternal& context, const IR::SerializedTensor& tensor, bool keep_content) {
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  const uint64_t capacity = context.tensor_capacities[tensor.id.index()],
                 bytes_to_copy = keep_content ? capacity & ~outgrown_flag : 0;
  // In invalid graphs, some tensors are not part of any memory plan. They must not get a pointer, because the next plan
  // would treat the pointer as an offset, and add the address of the workspace.
  if (bytes < 0 || bytes > PTRDIFF_MAX / 2 || capacity == IR::none) return -1;
  resolve_workspace_addresses(context, get_subgraph_function(context, tensor.subgraph));
  // Reallocating a block may lose its content. So the elements are copied to a second block, and the tensor alternates
  // between the two blocks.
  const void* const previous_data = bytes_to_copy ? reinterpret_cast<const void*>(tensor.data_offset) : nullptr;
  std::vector<TensorBlock>& tensor_blocks = context.state->tensor_blocks;
  auto tensor_block = std::ranges::find_if(tensor_blocks, [&](const TensorBlock& candidate) {
    return candidate.tensor == tensor.id.index() && (!previous_data || candidate.block.address != previous_data);
  });
  if (tensor_block == tensor_blocks.end()) tensor_block = tensor_blocks.insert(tensor_block, {tensor.id.index(), {}});
  const uint64_t size = std::max<uint64_t>(static_cast<uint64_t>(bytes) * (keep_content ? 2 : 1), 1);
  // Reuse the tensor's block of an earlier execution if it is large enough. The tensor may use the whole block.
  if (tensor_block->block.size < size && reallocate_workspace(context, tensor_block->block, size) != 0)
    return report_error(context, "VELT: no memory for a tensor of %zu bytes", size_t{size});
  if (previous_data) std::memcpy(tensor_block->block.address, previous_data, bytes_to_copy);
  set_tensor_memory(context, tensor, tensor_block->block);
  return 0;
}

int allocate_subgraph_workspace(GraphInternal& context, uint32_t subgraph, uint64_t size) {
  MemoryBlock& block = context.subgraph_workspaces[subgraph];
  if (reallocate_workspace(context, block, size) != 0)
    return report_error(context, "Failed to allocate workspace of size %zu for subgraph %u\n", size_t{size}, subgraph);
  rebase_subgraph_tree_workspace(context, subgraph, reinterpret_cast<uintptr_t>(block.address));
  invalidate_addresses(context);
  return 0;
}

}  // namespace velt
