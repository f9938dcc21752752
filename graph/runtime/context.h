// The execution context: one block of memory that begins with a `GraphInternal`, followed by the arrays of the context.
// The block contains pointers into itself, so it is never moved.
#pragma once

#include "foundation/message.h"
#include "graph/ir/graph_view.h"
#include "graph/ir/messages.h"

#include <velt/context.h>

namespace velt {

struct ContextState;
struct WorkspacePlan;

// The workspace that a function uses: memory of the caller, or of the workspace allocator.
struct WorkspaceBinding {
  std::byte* address = nullptr;
  uint64_t size = 0;
  std::byte* allocated = nullptr;  // last block of the workspace allocator, which it may move
};

struct MemoryBlock { std::byte* address; uint64_t size; };

// An allocator of the caller or the built-in one. `reallocate` may move *address. `release` frees all blocks of the
// allocator.
struct Allocator {
  VELTGraphReallocateCallback reallocate = nullptr;
  VELTGraphReleaseCallback release = nullptr;
  void* context = nullptr;
  size_t context_size = 0;
};

// The message callback of contexts without a callback of their own: writes to the default log.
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

// A state of a streaming function: a window that moves through a buffer of twice its size.
struct StreamingState {
  std::byte *window, *memory;
  uint64_t size;
  int64_t advance_bytes;       // per execution; `IR::dynamic_size`: see `streaming_advance_count`
  VELTTensor tensor;
};

struct PerformanceRecord { uint64_t executions, nanoseconds; };

// The built-in allocator. Its blocks stay allocated until the context is destroyed.
struct MemoryPool { void* blocks; uint64_t count, capacity; };

// Where the current shapes of a function come from: from nobody yet, from static sizes or a call that set them, from
// the arguments of an execution, or from a graph that calls the function.
enum ShapeSource : uint8_t { shapes_missing, shapes_set, shapes_from_arguments, shapes_from_calling_graph };

// A context: a view of a graph, with everything that is needed to execute its functions.
struct GraphInternal : GraphView {
  explicit GraphInternal(const GraphView& view) : GraphView(view) {}

  // Writable copies, to which `tensors` and `shape_area` point if the graph has dynamic sizes or its memory is planned
  // again. Otherwise empty.
  std::span<IR::SerializedTensor> writable_tensors;
  std::span<std::byte> writable_shape_area;
  ContextSettings settings;
  ContextState* state = nullptr;                  // what doesn't fit into the block, whose size is fixed
  uint32_t mapped_pages = 0;                      // pages of the block; 0 if the caller owns the block
  uint32_t first_unplanned_subgraph = ~0u;        // While shapes are deduced before planning: the workspaces of this
                                                  // subgraph and those after it have no addresses yet, and their
                                                  // tensors no data.
  uint8_t busy = 0;
  std::span<uint64_t> function_workspace_sizes;   // in bytes; ~0: unknown
  std::span<uint8_t> shapes_supplied;             // a `ShapeSource` for each function
  std::span<uint8_t> shape_deduction_needed, workspace_addresses_resolved;
  std::span<GraphInternal*> function_contexts;
  std::span<uint64_t> tensor_capacities;          // bytes of memory of each tensor; ~0: not planned. See
                                                  // `fits_capacity`
  std::span<velt_graph_argument_t> bound_arguments;   // empty between executions, when arguments have no data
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
  uint8_t reserved[32] = {};                      // keeps the size constant, since callers know it

  operator WorkspacePlan();                       // for planning the context's workspaces
};
static_assert(sizeof(GraphInternal) == 848);

// --- Messages ---

// Passes a message to the context's message callback, with a description of `operation` if that isn't null.
void log_graph_message(const GraphInternal& context, uint32_t level, const char* text,
                       const IR::SerializedOperationV3* operation = nullptr);
// Logs an error and returns -1.
template <class... T> int refuse(const GraphInternal& context, format_for<T...> format, T... values) {
  return log_graph_message(context, error, format.with(values...).c_str()), -1;
}
// Returns how many messages this thread has logged, of the levels that are on by default. Code that fails compares two
// of these counts, to log an error only if no other code has.
uint64_t logged_message_count();
// Logs that an operation failed, unless messages were logged since the count was `messages_before`. Returns `result`.
int report_failed_op(const GraphInternal& context, const IR::SerializedOperationV3& op, int result,
                     uint64_t messages_before);

// --- Creating and destroying contexts ---

inline constexpr size_t page_size = 4096;

// Returns the size in bytes of a context for this graph, or `IR::none` if the graph is invalid.
uint64_t context_size(const void* graph, size_t size);

// Creates a context in a caller's block of that size. Returns 0, or -1 if the graph is invalid.
int initialize_context(void* block, const void* graph, size_t size);

// Allocates and creates a context, and sets its size in bytes. Returns null if memory is exhausted.
GraphInternal* make_context(const GraphView& view, uint64_t* size);

// Whether outputs that the caller may still read are in memory of this allocator.
bool owns_outputs(const GraphInternal& context, const Allocator& allocator);
// Destroys a context. A block that the caller owns isn't freed.
void free_context(GraphInternal* context) noexcept;

// Releases everything that a context owns, except its block.
void destroy_graph_view(GraphInternal& context) noexcept;

}  // namespace velt
