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

// The workspace of a function. It belongs to the caller or to the workspace allocator.
struct WorkspaceBinding {
  std::byte* address = nullptr;
  uint64_t size = 0;
  // The function's last block from the workspace allocator, which may move the block when it grows.
  std::byte* allocated_block = nullptr;
};

struct MemoryBlock { std::byte* address; uint64_t size; };

// The callbacks of a memory allocator: those that the caller has set, or those of the built-in allocator. `reallocate`
// may change the address that is passed to it. `release` frees all blocks of the allocator.
struct Allocator {
  VELTGraphReallocateCallback reallocate = nullptr;
  VELTGraphReleaseCallback release = nullptr;
  void* context = nullptr;
  size_t context_size = 0;
};

// Writes messages to the default log. Contexts use this callback until the caller sets another one.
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

// A state of a streaming function. `window` points to its current value, and moves through `buffer`, which is twice as
// large as the value.
struct StreamingState {
  std::byte *window, *buffer;
  uint64_t byte_size;
  // By how many bytes each execution moves the window. If this is `IR::dynamic_size`, `streaming_advance_count`
  // determines the distance.
  int64_t advance_bytes;
  VELTTensor tensor;
};

struct PerformanceRecord { uint64_t executions, nanoseconds; };

// The built-in allocator. Its blocks stay allocated until the context is destroyed.
struct MemoryPool { void* blocks; uint64_t count, capacity; };

// Where the current shapes of a function come from:
// - `shapes_missing`: some sizes are not known yet.
// - `shapes_set`: all sizes are static, or the user has set them for the next executions.
// - `shapes_from_arguments`: from the arguments of the last execution.
// - `shapes_from_calling_graph`: from a graph that has called the function.
enum ShapeSource : uint8_t { shapes_missing, shapes_set, shapes_from_arguments, shapes_from_calling_graph };

// A context: a view of a graph, with everything that is needed to execute its functions.
struct GraphInternal : GraphView {
  explicit GraphInternal(const GraphView& graph) : GraphView(graph) {}

  // Writable copies of the tensors and their shapes. A context only has them if it plans memory itself: if the graph
  // has dynamic sizes, or if fusion saves memory. Then `tensors` and `shape_area` refer to these copies.
  std::span<IR::SerializedTensor> writable_tensors;
  std::span<std::byte> writable_shape_area;
  ContextSettings settings;
  ContextState* state = nullptr;                  // the members that grow as needed, in a separate allocation
  uint32_t mapped_pages = 0;                      // size of the context's memory in pages, or 0 if the caller owns the
                                                  // memory
  // Set while shapes are deduced before the memory is planned: tensors of this subgraph and of all following ones have
  // no memory yet.
  uint32_t first_unplanned_subgraph = ~0u;
  uint8_t busy = 0;
  std::span<uint64_t> function_workspace_sizes;   // of each function, in bytes; `IR::none` if unknown
  std::span<uint8_t> shape_sources;               // a `ShapeSource` for each function
  // For each subgraph, whether the shapes of each operation are deduced when the operation is executed, because some
  // shapes aren't known before. The operations aren't fused in this case.
  std::span<uint8_t> shape_deduction_needed;
  std::span<uint8_t> workspace_address_states;    // a `WorkspaceAddressState` for each function
  // For each function, the context that executes the function when a graph calls it: this context, unless the function
  // was replaced.
  std::span<GraphInternal*> function_contexts;
  // Size of the memory of each tensor in bytes, or `IR::none` if it isn't planned. See `fits_capacity`.
  std::span<uint64_t> tensor_capacities;
  std::span<velt_graph_argument_t> bound_arguments;   // arguments of the current call, empty between calls
  std::span<WorkspaceBinding> workspace_bindings;     // for each function
  std::span<std::byte> shape_workspace;               // values that shape deduction computes
  std::byte* persistent_memory = nullptr;
  uint64_t persistent_memory_size = 0;
  std::span<PerformanceRecord> performance_data;  // for each operation, in memory of the caller; empty if not measured
  const IR::SerializedFunction* streaming_function = nullptr;
  std::span<StreamingState> streaming_states;     // of `streaming_function`, in the order of its inputs
  // For each output of the current function, 1 if the library has to allocate its memory. Entries after the last output
  // may be left over from another function. Empty in a temporary context.
  std::span<uint8_t> outputs_to_allocate;
  MemoryPool pool = {};
  // For each subgraph, its workspace if this is planned during the execution, and a block for the outputs that the
  // library allocates. `subgraph_workspaces` is empty if the graph has a single subgraph. A workspace of size 0 can
  // still have memory, but its last plan can't be used again.
  std::span<MemoryBlock> subgraph_workspaces, subgraph_outputs;
  uint8_t reserved[32] = {};                      // keeps `sizeof(GraphInternal)` constant, since callers rely on it

  operator WorkspacePlan();                       // converts the context to the arguments of the workspace planner
};
static_assert(sizeof(GraphInternal) == 848);

// --- Messages ---

// Passes a message to the context's message callback, with a description of `operation` if that isn't null.
void log_graph_message(const GraphInternal& context, uint32_t level, const char* text,
                       const IR::SerializedOperationV3* operation = nullptr);
// Logs an error and returns -1.
template <class... T> int report_error(const GraphInternal& context, format_for<T...> format, T... values) {
  return log_graph_message(context, error, format.to_text(values...).c_str()), -1;
}
// Returns how many messages this thread has logged, counting only levels that are logged by default. Compare the counts
// before and after a call to find out whether the call has logged its error.
uint64_t logged_message_count();
// Logs that an operation has failed, unless the operation has logged an error itself. `previous_message_count` is the
// value of `logged_message_count()` before the operation was executed. Returns `result`.
int report_failed_op(const GraphInternal& context, const IR::SerializedOperationV3& op, int result,
                     uint64_t previous_message_count);

// --- Creating and destroying contexts ---

inline constexpr size_t page_size = 4096;

// Returns the size in bytes of a context for this graph, or `IR::none` if the graph is invalid.
uint64_t context_size(const void* graph, size_t size);

// Creates a context in a block of `context_size` bytes, which the caller owns. Returns 0, or -1 if the graph is
// invalid.
int initialize_context(void* block, const void* graph, size_t size);

// Allocates a block, creates a context in it, and sets `*size` to the size of the context in bytes. Returns null if
// memory is exhausted.
GraphInternal* allocate_context(const GraphView& graph, uint64_t* size);

// Whether the allocator has allocated outputs that the caller may still read.
bool has_allocated_outputs(const GraphInternal& context, const Allocator& allocator);
// Destroys a context. A block that the caller owns isn't freed.
void free_context(GraphInternal* context) noexcept;

// Releases everything that a context owns, except its block.
void destroy_graph_view(GraphInternal& context) noexcept;

}  // namespace velt
