// The execution context: one block that begins with `GraphInternal` and continues with its arrays. It points
// into itself and is never moved.
#pragma once

#include "foundation/message.h"
#include "graph/ir/graph_view.h"
#include "graph/ir/messages.h"

#include <velt/context.h>

namespace velt {

struct ContextMemory;
struct WorkspacePlan;

// The block in use, the caller's or the context's own.
struct WorkspaceBinding {
  std::byte* address = nullptr;
  uint64_t size = 0;
  std::byte* own = nullptr;    // what the workspace allocator gave last, and may move
};

struct MemoryBlock { std::byte* address; uint64_t size; };

// Caller's or built-in memory: `reallocate` may move *address; `release` frees all that the allocator gave.
struct Allocator {
  VELTGraphReallocateCallback reallocate = nullptr;
  VELTGraphReleaseCallback release = nullptr;
  void* context = nullptr;
  size_t context_size = 0;
};

// Where messages go when nobody installed a callback: the default log.
void default_context_message_callback(uint32_t level, const char* text, const char* operation, void* user_data);

struct ContextSettings : MessageReceiver {
  ContextSettings() : MessageReceiver{.message_callback = default_context_message_callback} {}

  uint8_t signposts = 0;
  uint8_t nan_inf_checks = 0;
  const VELTDebugIntermediateValueMap* debug_intermediates = nullptr;
  uint32_t argument_type = 0;
  Allocator workspace_allocator, output_allocator;
  uint32_t workspace_planning_mode = 2;
  uint64_t streaming_advance_count = 0;
  uint8_t advanced_workspace_reuse = 0;
  uint32_t internal_validation = 0;
};

// One state of a streaming function: a window that moves through memory of twice its size.
struct StreamingState {
  std::byte *window, *memory;
  uint64_t size;
  int64_t advance;             // bytes an execution; `IR::dynamic_size`: the context's advance count
  VELTTensor tensor;
};

struct PerformanceRecord { uint64_t executions, nanoseconds; };

// The built-in allocator: blocks that live until the context goes.
struct MemoryPool { void* blocks; uint64_t count, capacity; };

// Who told the sizes that a function has: nobody yet, a user who sets them, arguments, or a graph that calls it.
enum ShapesFrom : uint8_t { shapes_missing, shapes_set, shapes_from_arguments, shapes_from_graph };

// A view that has grown into a context: its functions can run.
struct GraphInternal : GraphView {
  explicit GraphInternal(const GraphView& view) : GraphView(view) {}

  // What `tensors` and `shape_area` lead to where sizes are open: only these are written. Else empty.
  std::span<IR::SerializedTensor> own_tensors;
  std::span<std::byte> own_shape_area;
  ContextSettings settings;
  ContextMemory* memory = nullptr;                // what a context keeps beside its block
  uint32_t block_pages = 0;                       // mapped for the context; 0: its block is the caller's
  uint32_t unplanned_from = ~0u;                  // while shapes are deduced ahead: workspaces from this subgraph on
                                                  // have no place yet, and their tensors no data
  uint8_t busy = 0;
  std::span<uint64_t> function_workspace_sizes;   // ~0: not known yet
  std::span<uint8_t> shapes_supplied;             // `ShapesFrom`, by function
  std::span<uint8_t> shape_deduction_needed, workspace_addresses_resolved;
  std::span<GraphInternal*> function_contexts;
  std::span<uint64_t> tensor_capacities;          // bytes that tensors have got; ~0: no place. See `has_room`
  std::span<velt_graph_argument_t> bound_arguments;   // empty between executions: arguments have no data then
  std::span<WorkspaceBinding> workspace_bindings;
  std::span<std::byte> shape_workspace;
  std::byte* persistent_memory = nullptr;
  uint64_t persistent_memory_size = 0;
  std::span<PerformanceRecord> performance_data;
  const IR::SerializedFunction* streaming_function = nullptr;
  std::span<StreamingState> streaming_states;
  std::span<uint8_t> outputs_to_allocate;
  MemoryPool pool = {};
  std::span<MemoryBlock> subgraph_workspaces, subgraph_outputs;
  uint8_t reserved[32] = {};                      // callers know the size of a context: the head keeps its own

  operator WorkspacePlan();                       // for plans of its workspaces
};
static_assert(sizeof(GraphInternal) == 848);

// --- Messages ---

// Sends a message to the callback of whoever runs the graph; `operation` adds its description.
void log_graph_message(const GraphInternal& context, uint32_t level, const char* text,
                       const IR::SerializedOperationV3* operation = nullptr);
// Sends an error and answers -1.
template <class... T> int refuse(const GraphInternal& context, format_for<T...> format, T... values) {
  return log_graph_message(context, error, format.with(values...).c_str()), -1;
}
// How many messages of the usual levels this thread has sent. Whoever fails compares, so that no failure is silent.
uint64_t messages_sent();
// For an operation that failed with `result`: names it, unless somebody has told why since `sent`.
int fail_operation(const GraphInternal& context, const IR::SerializedOperationV3& op, int result, uint64_t sent);

// --- Making and ending ---

inline constexpr size_t page_size = 4096;

// Bytes of the block that a context of this graph needs; `IR::none` for a graph that cannot be opened.
uint64_t context_size(const void* graph, size_t size);

// Lays out a context in a block of that size. 0, or -1 for a graph that cannot be opened.
int initialize_context(void* block, const void* graph, size_t size);

// A context in memory of its own, and its size; null when there is none to be had.
GraphInternal* make_context(const GraphView& view, uint64_t* size);

// Whether the allocator gave outputs that the caller may still read.
bool gives_outputs(const GraphInternal& context, const Allocator& allocator);
// Leaves the block when it is the caller's.
void free_context(GraphInternal* context) noexcept;

// Releases what a context owns beside its block.
void destroy_graph_view(GraphInternal& context) noexcept;

}  // namespace velt
