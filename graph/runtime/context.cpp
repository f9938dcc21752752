#include "graph/runtime/context.h"

#include "foundation/config.h"
#include "foundation/default_fp_environment.h"
#include "foundation/report_exception.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/memory_plan.h"
#include "graph/ir/verify.h"
#include "graph/runtime/context_state.h"
#include "graph/runtime/memory_pool.h"
#include "graph/runtime/op_call.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/streaming.h"
#include "graph/runtime/workspace.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <optional>
#include <utility>

namespace velt {
namespace {

// Allocates arrays one after another in a block of memory. If the block is null, only computes the required size of the
// block.
class BumpAllocator {
 public:
  explicit BumpAllocator(std::byte* block) : block_(block) {}

  // Returns an array of `count` elements after the previous one, and adds its size to `used_bytes_`. If there is no
  // block of memory, because only the size is computed, or after an overflow, the array is empty.
  template <class T> std::span<T> allocate(uint64_t count, uint64_t alignment = alignof(T)) {
    const uintptr_t block_address = reinterpret_cast<uintptr_t>(block_);
    const uint64_t begin_offset = align_up(block_address + used_bytes_, alignment) - block_address;
    const std::optional<uint64_t> bytes = checked_mul(count, uint64_t{sizeof(T)});
    const std::optional<uint64_t> end_offset = checked_add(begin_offset, bytes.value_or(IR::none));
    if (!end_offset || *end_offset > PTRDIFF_MAX) {
      is_too_large_ = true;
      return {};
    }
    used_bytes_ = *end_offset;
    if (!block_ || count == 0) return {};
    return {reinterpret_cast<T*>(block_ + begin_offset), count};
  }
  uint64_t used_bytes() const { return is_too_large_ ? IR::none : used_bytes_; }

 private:
  std::byte* block_;
  uint64_t used_bytes_ = 0;
  bool is_too_large_ = false;
};

uint64_t persistent_memory_size(const GraphView& graph) {
  uint64_t size = 0;
  for (const IR::SerializedFunction& function : graph.functions)
    size = align_up(size, persistent_alignment) + function.persistent_size;
  return size;
}

// Allocates the arrays that have one element for each function or subgraph, and that every context has. A subgraph
// contains the operations of a function, branch or loop body.
void lay_out_function_arrays(GraphInternal& context, BumpAllocator& allocator) {
  const uint64_t function_count = context.functions.size();
  const uint64_t subgraph_count = context.subgraphs.size();
  uint64_t max_outputs = 0;
  for (const IR::SerializedFunction& function : context.functions)
    max_outputs = std::max(max_outputs, function.output_count);

  context.function_workspace_sizes = allocator.allocate<uint64_t>(function_count);
  context.shape_sources = allocator.allocate<uint8_t>(function_count);
  context.shape_deduction_needed = allocator.allocate<uint8_t>(subgraph_count);
  allocator.allocate<uint8_t>(function_count);  // an array that is no longer used; it keeps the offsets of the
                                                // following arrays unchanged
  context.workspace_address_states = allocator.allocate<uint8_t>(function_count);
  context.outputs_to_allocate = allocator.allocate<uint8_t>(max_outputs);
  context.function_contexts = allocator.allocate<GraphInternal*>(function_count);
  context.workspace_bindings = allocator.allocate<WorkspaceBinding>(function_count);
  if (subgraph_count > 1) context.subgraph_workspaces = allocator.allocate<MemoryBlock>(subgraph_count);
  context.subgraph_outputs = allocator.allocate<MemoryBlock>(subgraph_count);
}

// Places the arrays of a context one after another in `block`, and sets the pointers of the context to them. Returns
// the required size of the block in bytes. If `block` is null, only computes the size. Callers can query this size and
// allocate the block themselves, so the order and the sizes of the arrays must not change.
uint64_t lay_out_context(GraphInternal& context, std::byte* block) {
  BumpAllocator allocator(block);
  allocator.allocate<GraphInternal>(1);            // the context itself
  lay_out_function_arrays(context, allocator);
  constexpr uint64_t shape_workspace_alignment = 8;
  context.shape_workspace = allocator.allocate<std::byte>(context.shape_workspace_size, shape_workspace_alignment);
  // Dynamic sizes need copies of the tensors and shapes, in which the current sizes are written.
  if (any_function_has_dynamic_sizes(context)) {
    context.writable_tensors = allocator.allocate<IR::SerializedTensor>(context.declared_tensors.size());
    context.writable_shape_area = allocator.allocate<std::byte>(context.declared_shape_area.size());
    context.tensors = context.writable_tensors;
    context.shape_area = context.writable_shape_area;
  }
  const uint64_t persistent_size = persistent_memory_size(context);
  if (persistent_size != 0) {
    context.persistent_memory = allocator.allocate<std::byte>(persistent_size, persistent_alignment).data();
    context.persistent_memory_size = persistent_size;
  }
  return allocator.used_bytes();
}

uint64_t context_block_size(const GraphView& graph) {
  GraphInternal measured(graph);
  return lay_out_context(measured, nullptr);
}

// Initializes the memory in which operations keep a state between executions. `persistent_offset` is `none` for all
// other operations. Returns 0, or a nonzero value if this fails for an operation.
int init_persistent_memory(GraphInternal& context) {
  for (const IR::SerializedOperationV3& op : context.operations) {
    if (op.persistent_offset == IR::none) continue;
    const KernelInfo* kernel = find_kernel(op.kernel_id);
    if (!kernel || !kernel->reset_state) {
      const text<256> message("VELT Graph Initialize Persistent Memory: Unsupported kernel id %u", op.kernel_id);
      log_graph_message(context, unsupported, message.c_str());
      return -1;
    }
    if (const int result = kernel->reset_state(context, op)) return result;
  }
  return 0;
}

// Sets `tensor_capacities`, the bytes of memory that each tensor has. If all shapes of a function are static, the
// compiler has planned its workspace (the memory for intermediate tensors), and a tensor has exactly as much as it
// needs. For functions with dynamic shapes, the capacities are unknown until memory is planned for their actual sizes.
void init_tensor_capacities(GraphInternal& context) {
  std::vector<uint64_t>& capacities = context.state->tensor_capacities;
  capacities.assign(context.tensors.size(), IR::none);
  context.tensor_capacities = capacities;
  for (const IR::SerializedFunction& function : context.functions) {
    if (function.has_dynamic_sizes()) continue;
    for (uint64_t i = function.first_tensor; i < function.tensor_end; ++i) {
      const IR::SerializedTensor& tensor = context.declared_tensors[i];
      if (tensor.id.storage() == IR::Storage::workspace)
        capacities[i] = static_cast<uint64_t>(get_tensor_byte_size(context, tensor));
    }
  }
}

// Whether fusion saves memory in a function.
bool function_elides_results(const GraphInternal& context, const IR::SerializedFunction& function) {
  const auto [begin, end] = get_function_op_range(context, function);
  for (uint64_t i = begin; i < end; ++i) {
    const FusedMemory fused = plan_fused_memory(context, context, context.operations.subspan(i, end - i));
    if (fused.operation_count != 0) return true;
  }
  return false;
}

// Whether fusion saves the memory of large intermediate results in functions with static shapes. The compiler has
// planned memory for these results, so the context plans such functions again.
bool can_elide_results(const GraphInternal& context) {
  return std::ranges::any_of(context.functions, [&](const IR::SerializedFunction& function) {
    return !function.has_dynamic_sizes() && function_elides_results(context, function);
  });
}

// Creates writable copies of the graph's tensors and shapes if the context has to plan memory itself. This is necessary
// if the graph has dynamic sizes, or if fusion elides results: operations that are executed together needn't write the
// intermediate results between them.
void init_tensors(GraphInternal& context) {
  ContextState& state = *context.state;
  const bool has_writable_tensors = !context.writable_tensors.empty();
  if (has_writable_tensors) copy_dynamic_shape_tables(context);
  state.elides_results = can_elide_results(context);
  if (state.elides_results && !has_writable_tensors) {
    state.tensor_storage.resize(context.declared_tensors.size());
    state.shape_area_storage.resize(context.declared_shape_area.size());
    context.writable_tensors = state.tensor_storage;
    context.writable_shape_area = state.shape_area_storage;
    context.tensors = context.writable_tensors;
    context.shape_area = context.writable_shape_area;
    copy_dynamic_shape_tables(context);
  }
  if (!context.writable_tensors.empty()) init_tensor_capacities(context);
  replan_elided_results(context);
}

void init_functions(GraphInternal& context) {
  for (const IR::SerializedFunction& function : context.functions) {
    context.function_workspace_sizes[function.index] = function.workspace_size;
    context.shape_sources[function.index] = function.workspace_size != IR::none ? shapes_set : shapes_missing;
    context.function_contexts[function.index] = &context;
  }
  context.state->address_cache.resize(context.operand_lists.size() / sizeof(IR::TensorId));
}

// Initializes the caches, allocators and tensors of a new context, and the memory of operations that keep a state
// between executions.
void init_context_arrays(GraphInternal& context) {
  init_functions(context);
  ContextState& state = *context.state;
  state.plan_cache.resize(context.operations.size());
  if (context.functions.size() > 1) index_functions(context);
  const bool has_branches_or_loops = context.subgraphs.size() > context.functions.size();
  if (has_branches_or_loops) state.call_cache.resize(context.operations.size());
  state.helper_thread_choices.resize(context.functions.size());
  init_tensors(context);
  context.settings.workspace_allocator = pool_allocator(context.pool);
  context.settings.output_allocator = pool_allocator(context.pool);
  // Ignore a failure. If an operation has no function to initialize its state, an error is logged, and the operation
  // fails when it is executed.
  if (context.persistent_memory) init_persistent_memory(context);
}

// Creates a context in a block that is filled with zeros.
GraphInternal* construct_context(void* block, const GraphView& graph) {
  auto new_state = std::make_unique<ContextState>();
  GraphInternal* context = new (block) GraphInternal(graph);
  context->state = new_state.get();
  lay_out_context(*context, static_cast<std::byte*>(block));
  init_context_arrays(*context);
  new_state.release();
  return context;
}

}  // namespace

TemporaryContext::TemporaryContext(const GraphView& graph) : GraphInternal(graph) {
  state = &state_;
  BumpAllocator measuring_allocator(nullptr);
  lay_out_function_arrays(*this, measuring_allocator);
  const uint64_t needed_words = measuring_allocator.used_bytes() / sizeof(uint64_t) + 1;
  arrays_.resize(needed_words);
  BumpAllocator allocator(reinterpret_cast<std::byte*>(arrays_.data()));
  lay_out_function_arrays(*this, allocator);
  outputs_to_allocate = {};            // this context doesn't allocate outputs
  init_functions(*this);
  init_tensors(*this);
}

uint64_t context_size(const void* graph, size_t size) {
  const default_fp_environment fp_environment;
  GraphView view;
  init_graph_view(view, graph, size);
  return view.status == ViewStatus::valid ? context_block_size(view) : IR::none;
}

// Creates a context in a block of memory that the caller owns. `graph` is a serialized graph, which isn't trusted.
// Returns 0, or -1 if it is invalid.
int initialize_context(void* block, const void* graph, size_t size) {
  const default_fp_environment fp_environment;
  GraphView view;
  init_graph_view(view, graph, size);
  if (view.status != ViewStatus::valid) return -1;
  const uint64_t bytes = context_block_size(view);
  if (bytes == IR::none) return -1;
  std::memset(block, 0, bytes);
  construct_context(block, view);
  return 0;
}

// Allocates and initializes a context for a graph, and sets `*size` to its size in bytes. Returns null if there isn't
// enough memory. The memory comes from mmap, because a context may have large arrays of which only a part is ever
// written. Pages that are never written use no physical memory.
GraphInternal* allocate_context(const GraphView& graph, uint64_t* size) {
  *size = context_block_size(graph);
  constexpr uint64_t max_bytes = uint64_t{UINT32_MAX} * page_size;        // `mapped_pages` has 32 bits
  if (*size > max_bytes) return nullptr;
  const uint64_t mapped_bytes = align_up(*size, uint64_t{page_size});
  void* const block = mmap(nullptr, mapped_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (block == MAP_FAILED) return nullptr;
  // Unmaps the block if an exception is thrown.
  const auto unmap = [&](void* address) { munmap(address, mapped_bytes); };
  std::unique_ptr<void, decltype(unmap)> mapping(block, unmap);
  GraphInternal* context = construct_context(block, graph);
  context->mapped_pages = static_cast<uint32_t>(mapped_bytes / page_size);
  mapping.release();
  return context;
}

void free_context(GraphInternal* context) noexcept {
  const size_t size = size_t{context->mapped_pages} * page_size;
  destroy_graph_view(*context);
  if (size) munmap(context, size);
}

bool has_allocated_outputs(const GraphInternal& context, const Allocator& allocator) {
  const auto is_same = [&](const Allocator& other) { return is_same_allocator(other, allocator); };
  return is_same(context.settings.output_allocator) ||
         std::ranges::any_of(context.state->replaced_allocators, is_same, &ReplacedAllocator::allocator);
}

// Releases everything that a context owns, except its own block of memory: the workspaces and outputs that its
// allocators have allocated, including those of allocators that the caller has replaced by others, and the states of a
// streaming function.
void destroy_graph_view(GraphInternal& context) noexcept {
  // If a callback throws an exception, everything else is released all the same.
  const auto release_allocator = [](const Allocator& allocator) {
    try {
      if (allocator.release) allocator.release(allocator.context, allocator.context_size);
    } catch (const std::exception& exception) { report_exception(exception); }
  };
  // Release each allocator once, even if it has allocated both workspaces and outputs.
  const ContextSettings& settings = context.settings;
  if (!has_allocated_outputs(context, settings.workspace_allocator)) release_allocator(settings.workspace_allocator);
  release_allocator(settings.output_allocator);
  for (const ReplacedAllocator& replaced : context.state->replaced_allocators) release_allocator(replaced.allocator);
  delete std::exchange(context.state, nullptr);
  release_streaming_states(context);
  destroy_pool(context.pool);
}

GraphInternal::operator WorkspacePlan() {
  return {.graph = *this,
          .tensors = writable_tensors,
          .shape_area = writable_shape_area,
          .capacities = tensor_capacities,
          .messages = settings,
          .context = this,
          .elides_results = &state->elides_results};
}

// --- Messages ---------------------------------------------------------------------------------------

static thread_local uint64_t thread_message_count = 0;
uint64_t logged_message_count() { return thread_message_count; }

// Appends the sizes of an operation's inputs to `message`, such as ": [2, 3], [4]".
static void append_input_sizes(text<256>& message, const GraphInternal& context,
                               const IR::SerializedOperationV3& op) {
  const char* separator = ": [";
  for (const IR::TensorId input : get_op_inputs(context, op)) {
    const IR::SerializedTensor& tensor = get_tensor(context, input);
    const int64_t* sizes = get_tensor_sizes(context, tensor);
    message.append("%s", separator);
    for (size_t k = 0; k < tensor.rank; ++k)
      message.append("%s%lld", k == 0 ? "" : ", ", static_cast<long long>(sizes[k]));
    message.append("]");
    separator = ", [";
  }
}

// Whether an operation reads constants, but the context has no weights yet.
static bool lacks_weights(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  if (context.weights_size_needed == 0 || context.data_section.data()) return false;
  return std::ranges::any_of(get_op_inputs(context, op), [&](IR::TensorId input) {
    return get_storage_root(context, input).id.storage() == IR::Storage::constant;
  });
}

int report_failed_op(const GraphInternal& context, const IR::SerializedOperationV3& op, int result,
                     uint64_t previous_message_count) {
  const bool has_logged_error = logged_message_count() != previous_message_count;
  const bool needs_weights = lacks_weights(context, op);
  // Operations that compute sizes only log that a pointer is null if their weights are missing.
  const bool has_logged_reason = has_logged_error && !(needs_weights && op.shape_pass);
  if (has_logged_reason) return result;
  const KernelInfo* const kernel = find_kernel(op.kernel_id);
  const char* const name = kernel && kernel->name ? kernel->name : "the operation";
  text<256> message("%s ", name);
  if (needs_weights) {
    message.append("needs the weights: call VELTGraphContextSetWeights first");
  } else {
    message.append(result == index_out_of_range ? "got an index that is out of range"
                                                : "can't work with the sizes or values that it got");
    append_input_sizes(message, context, op);
  }
  log_graph_message(context, error, message.c_str(), &op);
  return result;
}

void log_graph_message(const GraphInternal& context, uint32_t level, const char* message,
                       const IR::SerializedOperationV3* operation) {
  const bool is_logged_by_default = level & ContextSettings().message_mask;
  if (is_logged_by_default) ++thread_message_count;
  if (!operation) return context.settings.report(level, message);
  const uint64_t index = get_op_index(context, *operation);
  if (!context.debug_operations.empty())
    return context.settings.report(level, message, get_op_description(context, index));
  const text<32> description("<operation %llu>", static_cast<unsigned long long>(index));
  context.settings.report(level, message, description.c_str());
}

void default_context_message_callback(uint32_t level, const char* message, const char* operation, void*) {
  const bool is_always_logged = level == unsupported || level == error;
  const bool is_logged_if_verbose = level == information || level == warning;
  const bool is_logged = is_always_logged || (is_logged_if_verbose && get_global_config().verbose);
  if (!is_logged) return;
  text<256> line("VELT Graph Execute: %s", message);
  if (operation) line.append("; Op Info: %s", operation);
  line.append("\n");
  platform::log(line.c_str());
}

}  // namespace velt
