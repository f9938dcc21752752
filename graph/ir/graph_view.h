// A verified view of a serialized graph, and the context that grows around it. Whatever runs, queries or
// prints a graph reads it through this head and the accessors of access.h.
#pragma once

#include "foundation/message.h"
#include "graph/ir/format.h"
#include "graph/ir/message_level.h"

#include <velt/context.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <variant>

namespace velt {

class GraphOptionsInternal;
struct GraphInternal;
struct ContextMemory;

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

struct ContextSettings {
  uint8_t signposts = 0;
  uint8_t nan_inf_checks = 0;
  const VELTDebugIntermediateValueMap* debug_intermediates = nullptr;
  uint32_t argument_type = 0;
  Allocator workspace_allocator, output_allocator;
  uint32_t message_mask = unsupported | warning | error;
  VELTGraphMessageCallback message_callback = default_context_message_callback;
  void* message_user_data = nullptr;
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

enum class ViewStatus : int32_t { valid = 1, invalid = 2, unsupported_version = 3 };

// Sections point into the caller's graph. `tensors` and `shape_area` lead to writable copies inside the
// context when the graph has dynamic sizes: they hold the current shapes, the declared_ ones what was compiled.
struct GraphInternal {
  uint32_t ir_version;
  ViewStatus status;
  uint64_t subgraph_count, function_count, operation_count, tensor_count, shape_hint_count, shape_workspace_size;
  const std::byte* graph;
  uint64_t graph_size;
  std::span<const IR::SerializedSubgraph> subgraphs;
  std::span<const IR::SerializedFunction> functions;
  std::span<const uint32_t> function_attributes;
  std::span<const std::byte> function_names, argument_names;
  std::span<const IR::SerializedOperationV3> operations;
  std::span<const std::byte> operand_lists;
  std::span<IR::SerializedTensor> tensors;   // like `shape_area`
  std::span<const IR::SerializedShapeHint> shape_hints;
  std::span<std::byte> shape_area;           // written only where it is a copy, or inside the compiler
  std::span<const std::byte> operation_params, layout_info, data_section, user_data;
  std::span<const std::byte> debug_operations, debug_tensor_names, debug_strings;
  std::span<const IR::SerializedTensor> declared_tensors;
  std::span<const std::byte> declared_shape_area;

  std::span<uint64_t> function_workspace_sizes;   // ~0: not known yet
  int32_t reserved;
  uint32_t block_pages;                           // mapped for the context; 0: its block is the caller's
  // A context has settings of its own; a graph that the compiler runs on constants takes the compile options.
  std::variant<ContextSettings, const GraphOptionsInternal*> settings;
  std::span<uint8_t> shapes_supplied;             // `ShapesFrom`, by function
  uint64_t weights_size_needed;                   // where the last constant ends in the data section
  ContextMemory* memory;                          // what a context keeps beside its block, or null
  std::span<uint8_t> shape_deduction_needed, workspace_addresses_resolved;
  std::span<GraphInternal*> function_contexts;
  uint8_t streaming, hardware_supported, shape_bounding, busy;
  uint32_t unplanned_from = ~0u;                  // while shapes are deduced ahead: workspaces from this subgraph on
                                                  // have no place yet, and their tensors no data
  std::span<uint64_t> tensor_capacities;          // bytes the planner gave each workspace tensor; ~0: no place
  std::span<velt_graph_argument_t> bound_arguments;   // empty between executions: arguments have no data then
  WorkspaceBinding single_workspace;
  std::span<WorkspaceBinding> workspace_bindings;
  std::span<std::byte> shape_workspace;
  std::byte* persistent_memory;
  uint64_t persistent_memory_size;
  std::span<PerformanceRecord> performance_data;
  const IR::SerializedFunction* streaming_function;
  std::span<StreamingState> streaming_states;
  std::span<uint8_t> outputs_to_allocate;
  MemoryPool pool;
  std::span<MemoryBlock> subgraph_workspaces, subgraph_outputs;
};
static_assert(sizeof(GraphInternal) == 848);

// Fills `view` from a graph that may come from anybody. One linear pass over the records makes every later
// access safe; tensor data is not touched. `status` tells the outcome. The compiler also opens images that
// are not sealed yet. A view owns nothing; what a context owns is released by graph/runtime.
void init_graph_view(GraphInternal& view, const void* graph, size_t size, bool unsealed = false);

// The same for a caller that only asks for functions and their arguments: nothing else is checked.
void init_argument_view(GraphInternal& view, const void* graph, size_t size);

// The same without the pass over the records: for a caller that reads one record and checks it itself.
void init_graph_sections(GraphInternal& view, const void* graph, size_t size, bool unsealed = false);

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
// For messages that take work to write.
bool is_message_level_enabled(const GraphInternal& context, uint32_t level);

}  // namespace velt
