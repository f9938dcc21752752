#include "graph/runtime/context.h"

#include "foundation/catch_exceptions.h"
#include "foundation/config.h"
#include "foundation/default_fp_environment.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/memory_plan.h"
#include "graph/runtime/context_memory.h"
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
#include <utility>

namespace velt {
namespace {

// Hands out pieces of a block, one after another. Without a block it only measures.
class Cursor {
 public:
  explicit Cursor(std::byte* block) : block_(block) {}

  template <class T> std::span<T> take(uint64_t count, uint64_t alignment = alignof(T)) {
    const uintptr_t base = reinterpret_cast<uintptr_t>(block_);
    const uint64_t begin = align_up(base + used_, alignment) - base;
    const auto bytes = checked_mul(count, uint64_t{sizeof(T)});
    const auto end = checked_add(begin, bytes.value_or(IR::none));
    too_large_ |= !end || *end > PTRDIFF_MAX;
    used_ = end.value_or(0);
    return block_ && count ? std::span(reinterpret_cast<T*>(block_ + begin), count) : std::span<T>();
  }
  uint64_t used() const { return too_large_ ? IR::none : used_; }

 private:
  std::byte* block_;
  uint64_t used_ = 0;
  bool too_large_ = false;
};

uint64_t persistent_bytes(const GraphView& graph) {
  uint64_t size = 0;
  for (const IR::SerializedFunction& function : graph.functions)
    size = align_up(size, uint64_t{256}) + function.persistent_size;
  return size;
}

// What every context has, by function and subgraph.
void lay_out_arrays(GraphInternal& context, Cursor& cursor) {
  const uint64_t functions = context.functions.size(), subgraphs = context.subgraphs.size();
  uint64_t most_outputs = 0;
  for (const IR::SerializedFunction& function : context.functions)
    most_outputs = std::max(most_outputs, function.output_count);

  context.function_workspace_sizes = cursor.take<uint64_t>(functions);
  context.shapes_supplied = cursor.take<uint8_t>(functions);
  context.shape_deduction_needed = cursor.take<uint8_t>(subgraphs);
  cursor.take<uint8_t>(functions);     // a byte per function that nothing uses any more
  context.workspace_addresses_resolved = cursor.take<uint8_t>(functions);
  context.outputs_to_allocate = cursor.take<uint8_t>(most_outputs);
  context.function_contexts = cursor.take<GraphInternal*>(functions);
  context.workspace_bindings = cursor.take<WorkspaceBinding>(functions);
  if (subgraphs > 1) context.subgraph_workspaces = cursor.take<MemoryBlock>(subgraphs);
  context.subgraph_outputs = cursor.take<MemoryBlock>(subgraphs);
}

// Points the head's arrays into the block and answers the bytes used. Callers see this number, and some keep
// blocks of their own by it: the order and the sizes stay as they are.
uint64_t lay_out(GraphInternal& context, std::byte* block) {
  Cursor cursor(block);
  cursor.take<GraphInternal>(1);
  lay_out_arrays(context, cursor);
  context.shape_workspace = cursor.take<std::byte>(context.shape_workspace_size, 8);
  if (any_function_has_dynamic_sizes(context)) {
    context.tensors = context.own_tensors = cursor.take<IR::SerializedTensor>(context.declared_tensors.size());
    context.shape_area = context.own_shape_area = cursor.take<std::byte>(context.declared_shape_area.size());
  }
  if (const uint64_t size = persistent_bytes(context)) {
    context.persistent_memory = cursor.take<std::byte>(size, 256).data();
    context.persistent_memory_size = size;
  }
  return cursor.used();
}

uint64_t block_size(const GraphView& view) {
  GraphInternal measured(view);
  return lay_out(measured, nullptr);
}

// Every operation that keeps something between executions begins afresh.
int init_persistent_memory(GraphInternal& context) {
  for (const IR::SerializedOperationV3& op : context.operations) {
    if (op.persistent_offset == IR::none) continue;
    const KernelRow* row = find_kernel(op.kernel_id);
    if (!row || !row->reset_state) {
      const text<256> message("VELT Graph Initialize Persistent Memory: Unsupported kernel id %u", op.kernel_id);
      return log_graph_message(context, unsupported, message.c_str()), -1;
    }
    if (const int result = row->reset_state(context, op)) return result;
  }
  return 0;
}

// Only functions with fixed shapes have been planned.
void make_tensor_capacities(GraphInternal& context) {
  std::vector<uint64_t>& capacities = context.memory->tensor_capacities;
  capacities.assign(context.tensors.size(), IR::none);
  context.tensor_capacities = capacities;
  for (const IR::SerializedFunction& function : context.functions)
    for (uint64_t i = function.first_tensor; !function.has_dynamic_sizes() && i < function.tensor_end; ++i)
      if (context.declared_tensors[i].id.storage() == IR::Storage::workspace)
        capacities[i] = static_cast<uint64_t>(get_tensor_byte_size(context, context.declared_tensors[i]));
}

// The compiler plans functions with fixed shapes as if each operation ran on its own. Where others leave out large
// results, the context plans them anew.
bool elides_results(const GraphInternal& context) {
  const auto leaves_out = [&](const IR::SerializedFunction& function) {
    const auto [begin, end] = get_function_op_range(context, function);
    for (uint64_t i = begin; i < end && !function.has_dynamic_sizes(); ++i)
      if (plan_fused_operations(context, context, context.operations.subspan(i, end - i)).operations != 0) return true;
    return false;
  };
  return std::ranges::any_of(context.functions, leaves_out);
}

// Where sizes are open, or memory is planned anew, tensors are the context's own.
void begin_tensors(GraphInternal& context) {
  ContextMemory& memory = *context.memory;
  const bool has_own = !context.own_tensors.empty();
  if (has_own) copy_dynamic_shape_tables(context);
  memory.elides_results = elides_results(context);
  if (memory.elides_results && !has_own) {
    memory.own_tensors.resize(context.declared_tensors.size());
    memory.own_shape_area.resize(context.declared_shape_area.size());
    context.tensors = context.own_tensors = memory.own_tensors;
    context.shape_area = context.own_shape_area = memory.own_shape_area;
    copy_dynamic_shape_tables(context);
  }
  if (!context.own_tensors.empty()) make_tensor_capacities(context);
  plan_large_results_again(context);
}

void begin_functions(GraphInternal& context) {
  for (const IR::SerializedFunction& function : context.functions) {
    context.function_workspace_sizes[function.index] = function.workspace_size;
    context.shapes_supplied[function.index] = function.workspace_size != IR::none ? shapes_set : shapes_missing;
    context.function_contexts[function.index] = &context;
  }
  context.memory->places.resize(context.operand_lists.size() / sizeof(IR::TensorId));
}

void fill(GraphInternal& context) {
  begin_functions(context);
  context.memory->plans.resize(context.operations.size());
  if (context.subgraphs.size() > context.functions.size()) context.memory->ready.resize(context.operations.size());
  context.memory->help.resize(context.functions.size());
  begin_tensors(context);
  context.settings.workspace_allocator = context.settings.output_allocator = pool_allocator(context.pool);
  // What keeps state without being able to begin afresh is reported, and fails when it runs.
  if (context.persistent_memory) init_persistent_memory(context);
}

// In a block of zeros.
GraphInternal* place_context(void* block, const GraphView& view) {
  auto memory = std::make_unique<ContextMemory>();
  GraphInternal* context = new (block) GraphInternal(view);
  context->memory = memory.get();
  lay_out(*context, static_cast<std::byte*>(block));
  fill(*context);
  memory.release();
  return context;
}

}  // namespace

BriefContext::BriefContext(const GraphView& view) : GraphInternal(view) {
  memory = &memory_;
  Cursor measured(nullptr);
  lay_out_arrays(*this, measured);
  arrays_.resize(measured.used() / sizeof(uint64_t) + 1);
  Cursor cursor(reinterpret_cast<std::byte*>(arrays_.data()));
  lay_out_arrays(*this, cursor);
  outputs_to_allocate = {};
  begin_functions(*this);
  begin_tensors(*this);
}

uint64_t context_size(const void* graph, size_t size) {
  const default_fp_environment arithmetic;
  const auto measure = [&] {
    GraphView view;
    init_graph_view(view, graph, size);
    return view.status == ViewStatus::valid ? block_size(view) : IR::none;
  };
  return catch_exceptions(measure);
}

int initialize_context(void* block, const void* graph, size_t size) {
  const default_fp_environment arithmetic;
  const auto initialize = [&] {
    GraphView view;
    init_graph_view(view, graph, size);
    if (view.status != ViewStatus::valid) return -1;
    const uint64_t bytes = block_size(view);
    if (bytes == IR::none) return -1;
    std::memset(block, 0, bytes);
    place_context(block, view);
    return 0;
  };
  return catch_exceptions(initialize);
}

// A graph can ask for more memory than it will ever touch: pages that nobody writes cost nothing.
GraphInternal* make_context(const GraphView& view, uint64_t* size) {
  *size = block_size(view);
  if (*size > uint64_t{UINT32_MAX} * page_size) return nullptr;
  const uint64_t pages = align_up(*size, uint64_t{page_size}) / page_size;
  void* mapped = mmap(nullptr, pages * page_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) return nullptr;
  const auto unmap = [&](void* block) { munmap(block, pages * page_size); };
  std::unique_ptr<void, decltype(unmap)> block(mapped, unmap);
  GraphInternal* context = place_context(mapped, view);
  context->block_pages = static_cast<uint32_t>(pages);
  block.release();
  return context;
}

void free_context(GraphInternal* context) noexcept {
  const size_t size = size_t{context->block_pages} * page_size;
  destroy_graph_view(*context);
  if (size) munmap(context, size);
}

bool gives_outputs(const GraphInternal& context, const Allocator& allocator) {
  const auto is_same = [&](const Allocator& other) { return same_memory(other, allocator); };
  return is_same(context.settings.output_allocator) ||
         std::ranges::any_of(context.memory->replaced_allocators, is_same, &ReplacedAllocator::allocator);
}

void destroy_graph_view(GraphInternal& context) noexcept {
  const auto release = [](const Allocator& allocator) {
    if (allocator.release) allocator.release(allocator.context, allocator.context_size);
  };
  if (!gives_outputs(context, context.settings.workspace_allocator)) release(context.settings.workspace_allocator);
  release(context.settings.output_allocator);
  std::ranges::for_each(context.memory->replaced_allocators, release, &ReplacedAllocator::allocator);
  delete std::exchange(context.memory, nullptr);
  release_streaming_states(context);
  release_pool(context.pool);
}

GraphInternal::operator WorkspacePlan() {
  return {*this, own_tensors, own_shape_area, tensor_capacities, settings, this, &memory->elides_results};
}

// --- Messages ---------------------------------------------------------------------------------------

static thread_local uint64_t sent_by_this_thread = 0;
uint64_t messages_sent() { return sent_by_this_thread; }

int fail_operation(const GraphInternal& context, const IR::SerializedOperationV3& op, int result, uint64_t sent) {
  if (sent != messages_sent()) return result;
  const KernelRow* const kernel = find_kernel(op.kernel_id);
  const text<256> message("%s can't work with the sizes or values that it got",
                          kernel && kernel->name ? kernel->name : "the operation");
  return log_graph_message(context, error, message.c_str(), &op), result;
}

void log_graph_message(const GraphInternal& context, uint32_t level, const char* message,
                       const IR::SerializedOperationV3* operation) {
  if (level & ContextSettings().message_mask) ++sent_by_this_thread;
  if (!operation) return context.settings.report(level, message);
  const uint64_t index = get_op_index(context, *operation);
  if (!context.debug_operations.empty())
    return context.settings.report(level, message, get_op_description(context, index));
  context.settings.report(level, message, text<32>("<operation %llu>", (unsigned long long)index).c_str());
}

void default_context_message_callback(uint32_t level, const char* message, const char* operation, void*) {
  const bool always = level == unsupported || level == error;
  if (!always && !((level == information || level == warning) && get_global_config().parameter_dumps)) return;
  text<256> line("VELT Graph Execute: %s", message);
  if (operation) line.append("; Op Info: %s", operation);
  platform::log(line.append("\n").c_str());
}

}  // namespace velt
