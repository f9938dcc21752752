#include "graph/runtime/workspace.h"

#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/lookup.h"
#include "graph/ir/memory_plan.h"
#include "graph/runtime/context.h"
#include "graph/runtime/context_memory.h"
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

const char* name_of_callee(const GraphView& context, const IR::SerializedOperationV3& call) {
  return op_params<call_params>(context, call).name();
}

// The calls among a function's operations. Only a graph of several functions has any.
template <class Visit>
int for_each_call(const GraphView& context, const IR::SerializedFunction& function, Visit&& visit) {
  if (context.functions.size() < 2) return 0;
  const auto [begin, end] = get_function_op_range(context, function);
  for (uint64_t i = begin; i < end; ++i)
    if (context.operations[i].kernel_id == KERNEL_CALL)
      if (const int result = visit(context.operations[i])) return result;
  return 0;
}

// Whether the inputs of a function have sizes: the current ones where somebody has told it those of its next run.
bool inputs_are_known(const GraphView& context, const IR::SerializedFunction& function, bool are_told = true) {
  if (!function.has_dynamic_sizes()) return true;
  const uint64_t first = function.first_tensor + function.output_count;
  return std::ranges::none_of(
      context.tensors.subspan(first, function.input_count), [&](const IR::SerializedTensor& input) {
        const int64_t* sizes = are_told ? get_tensor_sizes(context, input) : get_tensor_declared_sizes(context, input);
        return std::any_of(sizes, sizes + input.rank, [](int64_t size) { return size < 0; });
      });
}

// Visits a function, then what it calls, depth first in the order of the calls. A function may stand only once in
// the whole tree, since it has only one workspace.
class CallTree {
 public:
  // Calls visit(callee, outermost, is_known); the last is whether the sizes of its inputs are known ahead. Those of a
  // call follow from its caller's: what a user or an earlier run has told the called function are others.
  template <class Visit> int walk(const Callee& callee, Visit&& visit, bool caller_is_known = true) {
    if (std::ranges::find(visited_, callee) != visited_.end())
      return refuse(*callee.context, "VELT: Unsupported behavior: function %s referenced multiple times in graph.",
                    get_function_name(*callee.context, *callee.function));
    const bool outermost = visited_.empty();
    const bool is_from_caller = callee.context->shapes_supplied[callee.function->index] == shapes_from_graph;
    const bool is_known = inputs_are_known(*callee.context, *callee.function,
                                           outermost || (caller_is_known && is_from_caller));
    visited_.push_back(callee);
    if (visit(callee, outermost, is_known) != 0) return -1;
    return for_each_call(*callee.context, *callee.function, [&](const IR::SerializedOperationV3& call) {
      const Callee next = find_callee(*callee.context, call);
      return next.function ? walk(next, visit, is_known) : -1;
    });
  }

 private:
  small_vector<Callee, 16> visited_;
};

// What a function in a call tree needs ahead of execution. A called function whose shapes will be known only when
// it is called gets its memory then.
uint64_t bytes_ahead(const Callee& callee, bool outermost, bool is_known) {
  if (!is_known) return outermost ? IR::none : 0;
  return get_function_workspace_bytes(*callee.context, *callee.function);
}

uint64_t planned_bytes(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t& size = context.function_workspace_sizes[function.index];
  const bool is_planned =
      size != IR::none && context.workspace_addresses_resolved[function.index] != addresses_moved;
  const bool can_deduce = !context.own_tensors.empty();
  if (!is_planned && !(can_deduce && deduce_function_shapes(context, function) >= 0)) return IR::none;
  return size;
}

// Results whose sizes only a run can tell keep those that the last one has found: to ask for the workspace doesn't
// change them.
int deduce_again(GraphInternal& context, const IR::SerializedFunction& function) {
  const bool is_planned = context.function_workspace_sizes[function.index] != IR::none;
  const auto results = context.tensors.subspan(function.first_tensor, is_planned ? function.output_count : 0);
  small_vector<std::array<int64_t, max_rank>, 8> found(results.size());
  for (size_t i = 0; i < results.size(); ++i)
    std::copy_n(get_tensor_sizes(context, results[i]), results[i].rank, found[i].begin());
  const int result = deduce_function_shapes(context, function);
  for (size_t i = 0; i < results.size() && result > 0; ++i) {
    if (!context.memory->estimates[get_storage_root(context, results[i].id).id.index()]) continue;
    OutputSizes sizes(context, results[i]);
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set(k, found[i][k]);
  }
  return result;
}

// Asks the context's allocator, which may have left a block behind when another one replaced it.
int reallocate_workspace(GraphInternal& context, MemoryBlock& block, uint64_t size) {
  const Allocator& allocator = context.settings.workspace_allocator;
  if (!block.address && size != 0) {
    std::vector<SpareBlock>& spare = context.memory->spare_workspaces;
    const auto own = std::ranges::find_if(
        spare, [&](const SpareBlock& other) { return same_memory(other.allocator, allocator); });
    if (own != spare.end()) block.address = own->address, spare.erase(own);
  }
  return reallocate(allocator, block, size, page_size);
}

// A null block asks the context's allocator.
int bind_function_workspace(GraphInternal& context, const IR::SerializedFunction& function, std::byte* block,
                            uint64_t size) {
  WorkspaceBinding& binding = get_workspace_binding(context, function);
  std::byte* const before = binding.address;
  if (block) {
    binding = {block, size, binding.own};
  } else {
    MemoryBlock own = {binding.own, 0};
    const int result = reallocate_workspace(context, own, size);
    binding.own = own.address;
    if (result != 0) {
      // The plan may be that of larger sizes before.
      forget_workspace_plan(context, function);
      if (const uint64_t own_size = get_function_workspace_bytes(context, function); own_size < size)
        return bind_function_workspace(context, function, nullptr, own_size);
      return refuse(context, "VELT: no memory for a workspace of %zu bytes", size_t{size});
    }
    binding = {own.address, own.size, own.address};
  }
  if (binding.address != before) forget_places(context);
  // Tensors that hold addresses instead of offsets move along.
  if (context.workspace_addresses_resolved[function.index] && binding.address != before)
    rebase_subgraph_tree_workspace(context, function.top_subgraph,
                                   reinterpret_cast<uintptr_t>(binding.address) - reinterpret_cast<uintptr_t>(before));
  return 0;
}

}  // namespace

Callee find_callee(GraphInternal& context, const IR::SerializedOperationV3& call) {
  const char* name = name_of_callee(context, call);
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return {&context, nullptr};
  GraphInternal& other = *context.function_contexts[function->index];
  return {&other, &other == &context ? function : find_function(other, name)};
}

bool has_sound_calls(const Callee& callee) {
  return CallTree().walk(callee, [](const Callee&, bool, bool) { return 0; }) == 0;
}

const char* get_called_function(const GraphView& context, const IR::SerializedFunction& function) {
  const char* name = nullptr;
  for_each_call(context, function,
                [&](const IR::SerializedOperationV3& call) { return name = name_of_callee(context, call), 1; });
  return name;
}

void forget_called_shapes(GraphInternal& context, const IR::SerializedFunction& function) {
  for_each_call(context, function, [&](const IR::SerializedOperationV3& call) {
    const Callee callee = find_callee(context, call);
    if (!callee.function) return 0;
    uint8_t& from = callee.context->shapes_supplied[callee.function->index];
    if (from != shapes_from_graph) return 0;
    from = shapes_set;
    forget_shapes(*callee.context, *callee.function);
    return forget_called_shapes(*callee.context, *callee.function), 0;
  });
}

// Whether a function of the same context still has the sizes that a call gives it: others may call it, too.
static bool keeps_sizes(const GraphView& context, const IR::SerializedOperationV3& call,
                        const IR::SerializedFunction& callee) {
  const auto given = get_op_operands(context, call).subspan(callee.output_count, callee.input_count);
  const auto inputs = context.tensors.subspan(callee.first_tensor + callee.output_count, callee.input_count);
  return std::ranges::equal(given, inputs, [&](IR::TensorId id, const IR::SerializedTensor& input) {
    return std::equal(get_tensor_sizes(context, input), get_tensor_sizes(context, input) + input.rank,
                      get_tensor_sizes(context, get_tensor(context, id)));
  });
}

bool needs_planning(GraphInternal& context, const IR::SerializedFunction& function) {
  if (context.function_workspace_sizes[function.index] == IR::none ||
      context.workspace_addresses_resolved[function.index] == addresses_moved)
    return true;
  const auto finds_sizes = [&](const IR::SerializedFunction& runs) {
    const uint32_t all = runs.top_subgraph;
    return context.subgraphs[all].last_nested != all || context.shape_deduction_needed[all];
  };
  // What it calls may have got other sizes since, from somebody else or in its run, or may be another context's now.
  return for_each_call(context, function, [&](const IR::SerializedOperationV3& call) {
    const Callee callee = find_callee(context, call);
    return callee.context != &context || !callee.function || finds_sizes(function) || finds_sizes(*callee.function) ||
           context.shapes_supplied[callee.function->index] != shapes_from_graph ||
           !keeps_sizes(context, call, *callee.function) || needs_planning(context, *callee.function);
  });
}

uint64_t get_function_workspace_bytes(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t planned = planned_bytes(context, function);
  if (planned == IR::none || function.scratch_size == 0) return planned;
  if (planned > PTRDIFF_MAX) return IR::none;
  return checked_add(align_up(planned, uint64_t{256}), function.scratch_size).value_or(IR::none);
}

int64_t get_function_workspace_size(GraphInternal& context, const char* name) {
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return refuse(context, "function provided not found in VELT-IR.");
  if (needs_planning(context, *function) && inputs_are_known(context, *function) &&
      deduce_again(context, *function) < 0)
    return -1;
  uint64_t total = 0;
  const int result = CallTree().walk({&context, function}, [&](const Callee& callee, bool outermost, bool is_known) {
    const uint64_t bytes = bytes_ahead(callee, outermost, is_known);
    if (bytes > PTRDIFF_MAX || total > PTRDIFF_MAX - page_size) return -1;
    total = align_up(total, uint64_t{page_size}) + bytes;
    return 0;
  });
  return result == 0 && total <= PTRDIFF_MAX ? static_cast<int64_t>(total) : -1;
}

int bind_workspace(GraphInternal& context, uint64_t size, void* workspace, const IR::SerializedFunction& function) {
  auto* next = static_cast<std::byte*>(workspace);
  if (reinterpret_cast<uintptr_t>(workspace) % page_size)
    return refuse(context, "VELT: Provided workspace is not page-aligned.");
  return CallTree().walk({&context, &function}, [&](const Callee& callee, bool outermost, bool is_known) {
    const uint64_t needed = bytes_ahead(callee, outermost, is_known);
    if (needed == IR::none) return -1;
    const uint64_t skipped = -reinterpret_cast<uintptr_t>(next) % page_size;
    // Whoever has asked for the size before somebody wanted to see every result was told less. So were those who asked
    // for larger inputs, if only the results of smaller ones have places.
    const bool was_told_less = size < needed + skipped && callee.context->memory->elides_results &&
                               (callee.function->has_dynamic_sizes() ||
                                !joins_operations(*callee.context, callee.function->top_subgraph));
    if (!next || was_told_less) return bind_function_workspace(*callee.context, *callee.function, nullptr, needed);
    size -= std::min(size, skipped);
    if (size < needed)
      return refuse(*callee.context,
                    "VELTGraphExecute: Insufficient workspace supplied. workspace_size=%zu but required at least %zu",
                    size_t{size}, size_t{needed});
    std::byte* const block = next + skipped;
    next = block + needed;
    size -= needed;
    return bind_function_workspace(*callee.context, *callee.function, block, needed);
  });
}

int grow_workspace(GraphInternal& context, const IR::SerializedFunction& function) {
  const uint64_t needed = get_function_workspace_bytes(context, function);
  if (needed == IR::none) return -1;
  if (needed <= get_workspace_binding(context, function).size) return 0;
  return bind_function_workspace(context, function, nullptr, needed);
}

void resolve_workspace_addresses(GraphInternal& context, const IR::SerializedFunction& function) {
  uint8_t& state = context.workspace_addresses_resolved[function.index];
  if (state != offsets) return;
  rebase_subgraph_tree_workspace(context, function.top_subgraph,
                                 reinterpret_cast<uintptr_t>(get_workspace_binding(context, function).address));
  state = addresses;
}

void place_tensor(GraphInternal& context, const IR::SerializedTensor& tensor, const MemoryBlock& block) {
  const IR::SerializedFunction& function = get_subgraph_function(context, tensor.subgraph);
  resolve_workspace_addresses(context, function);
  context.own_tensors[tensor.id.index()].data_offset = reinterpret_cast<uintptr_t>(block.address);
  forget_places(context);
  context.tensor_capacities[tensor.id.index()] = block.size;
  context.workspace_addresses_resolved[function.index] = addresses_moved;
}

int move_tensor(GraphInternal& context, const IR::SerializedTensor& tensor, bool keeps) {
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  const uint64_t capacity = context.tensor_capacities[tensor.id.index()], kept = keeps ? capacity & ~outgrown_flag : 0;
  // In damaged graphs, some tensors are in no plan. The next one would move them nonetheless.
  if (bytes < 0 || bytes > PTRDIFF_MAX / 2 || capacity == IR::none) return -1;
  resolve_workspace_addresses(context, get_subgraph_function(context, tensor.subgraph));
  // Blocks lose their content when they grow: what is kept goes to and fro between two.
  const void* const before = kept ? reinterpret_cast<const void*>(tensor.data_offset) : nullptr;
  std::vector<GrownBlock>& known = context.memory->outgrown_tensors;
  auto own = std::ranges::find_if(known, [&](const GrownBlock& other) {
    return other.tensor == tensor.id.index() && (!before || other.block.address != before);
  });
  if (own == known.end()) own = known.insert(own, {tensor.id.index(), {}});
  const uint64_t size = std::max<uint64_t>(static_cast<uint64_t>(bytes) * (keeps ? 2 : 1), 1);
  // The block of an earlier run is mostly large enough, and then the tensor grows into all of it.
  if (own->block.size < size && reallocate_workspace(context, own->block, size) != 0)
    return refuse(context, "VELT: no memory for a tensor of %zu bytes", size_t{size});
  if (before) std::memcpy(own->block.address, before, kept);
  place_tensor(context, tensor, own->block);
  return 0;
}

int allocate_subgraph_workspace(GraphInternal& context, uint32_t subgraph, uint64_t size) {
  MemoryBlock& block = context.subgraph_workspaces[subgraph];
  if (reallocate_workspace(context, block, size) != 0)
    return refuse(context, "Failed to allocate workspace of size %zu for subgraph %u\n", size_t{size}, subgraph);
  rebase_subgraph_tree_workspace(context, subgraph, reinterpret_cast<uintptr_t>(block.address));
  forget_places(context);
  return 0;
}

}  // namespace velt
