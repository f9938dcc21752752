// The functions of the C interface that execute graphs.
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/lookup.h"
#include "graph/ir/version_check.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/entry.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/streaming.h"
#include "graph/runtime/workspace.h"
#include "platform/parallel.h"

#include <chrono>
#include <cstdlib>
#include <memory>

using namespace velt;

namespace {

// Removes the arguments from the context at the end of a call, because the caller owns them.
struct ArgumentUnbinder {
  GraphInternal& context;
  ~ArgumentUnbinder() { context.bound_arguments = {}; }
};

// Advances the states of a streaming function after each execution, even if it failed or threw an exception.
struct StateAdvancer {
  GraphInternal& context;
  bool is_streaming;
  ~StateAdvancer() {
    if (is_streaming) advance_streaming_states(context);
  }
};

// Executes a function, and measures how long it takes. For short executions, waking other threads can cost more time
// than they save. So a `HelperThreadChoice` chooses whether the next execution uses one thread or several, and compares
// their times.
int execute_and_measure(GraphInternal& context, const IR::SerializedFunction& function) {
  const HelperThreadChoice& helper_thread_choice = context.state->get_helper_thread_choice(function);
  if (!helper_thread_choice.is_measuring()) return GraphExecute(context, function.top_subgraph);
  // An execution with a single thread only wakes other threads if it takes longer than this.
  const std::chrono::microseconds time_without_helpers =
      helper_thread_choice.is_single_threaded() ? HelperThreadChoice::max_duration_for_trials
                                                : std::chrono::microseconds(0);
  const platform::helper_delay delay(time_without_helpers);
  const auto begin = std::chrono::steady_clock::now();
  const int result = GraphExecute(context, function.top_subgraph);
  const auto duration = std::chrono::steady_clock::now() - begin;
  // The execution may have changed shapes.
  if (result == 0)
    context.state->get_helper_thread_choice(function).record_execution(duration, delay.has_requested_helpers());
  return result;
}

// Executes a function of the context's graph for the user. Binds the arguments, gives the function its workspace
// (memory for intermediate tensors), executes it, and writes the shapes and addresses of the outputs back to the
// arguments. If `workspace` is null, the context allocates it. Returns 0 on success.
[[gnu::hot]] int execute_function(GraphInternal& context, const char* name, std::span<velt_graph_argument_t> arguments,
                                  uint64_t workspace_size, void* workspace) {
  if (context.weights_size_needed && !context.data_section.data())
    return report_error(
        context,
        "VELT: VELTGraphContextExecute called without supplying weights.Please use VELTGraphContextSetWeights first.");
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return report_error(context, "VELT Graph: set_args: function '%s' not found", name);

  const ArgumentUnbinder argument_unbinder{context};
  if (const int result = set_args(context, arguments, *function)) return result;
  if (!context.shape_sources[function->index])
    return report_error(context, "VELT: VELTGraphContextExecute called before dynamic shapes have been supplied");
  if (const int result = bind_workspace(context, workspace_size, workspace, *function)) return result;
  const bool is_streaming = context.streaming_function == function;
  if (is_streaming && needs_streaming_advance_count(context))
    return report_error(
        context,
        "VELT: VELTGraphContextExecute called before streaming advance size has been set through call to "
        "VELTGraphContextSetStreamingAdvanceCount.");

  const StateAdvancer state_advancer{.context = context, .is_streaming = is_streaming};
  if (const int result = execute_and_measure(context, *function)) return result;
  return update_output_arguments(context, *function);
}

// Executes a function for a caller without a context, in one that only exists during this call. `workspace` is the
// memory for intermediate tensors. If it is null, allocates it for this call. Returns 0 on success.
int execute_in_temporary_context(GraphInternal& context, const IR::SerializedFunction& function,
                                 std::span<velt_graph_argument_t> arguments, size_t workspace_size, void* workspace) {
  if (const int result = set_args(context, arguments, function)) return result;
  std::unique_ptr<void, decltype(&std::free)> allocated_workspace(nullptr, std::free);
  if (!workspace) {
    const int64_t needed_bytes = get_function_workspace_size(context, get_function_name(context, function));
    if (needed_bytes < 0) return -1;
    workspace_size = align_up(static_cast<uint64_t>(needed_bytes), uint64_t{page_size});
    if (workspace_size != 0) {
      allocated_workspace.reset(std::aligned_alloc(page_size, workspace_size));
      if (!allocated_workspace)
        return report_error(context, "VELT: no memory for a workspace of %zu bytes", workspace_size);
    }
    workspace = allocated_workspace.get();
  }
  if (const int result = bind_workspace(context, workspace_size, workspace, function)) return result;
  return GraphExecute(context, function.top_subgraph);
}

// Returns an error message if the function can only be executed with a context, and null otherwise.
const char* find_context_requirement(const GraphView& view, const IR::SerializedFunction& function) {
  if (function.has_dynamic_sizes())
    return "VELT IR describes a graph with dynamic sizes, VELTGraphContextExecute() must be used instead of "
           "VELTGraphExecute().";
  if (function.persistent_size)
    return "VELT IR describes a graph with persistent memory requirement, VELTGraphContextExecute() must be used  "
           "instead of VELTGraphExecute().";
  if (view.streaming)
    return "VELT IR describes a graph with streaming configuration, VELTGraphContextExecute() must be used  instead of "
           "VELTGraphExecute().";
  return nullptr;
}

// Executes a function for a caller without a context. This is only possible for functions that have static shapes, keep
// no state between executions, and call no other functions. `workspace` is the memory for intermediate tensors, or
// null. Returns 0 on success. Callers may compare the error messages, so these stay as they are, even if they name
// another function or another reason.
int execute_without_context(const GraphView& view, const char* function_name,
                            std::span<velt_graph_argument_t> arguments, size_t workspace_size, void* workspace) {
  if (view.status != ViewStatus::valid) return -1;
  TemporaryContext context(view);
  if (!view.hardware_supported)
    return report_error(context, "VELT: VELT IR contains operations unsupported by this device");
  if (view.weights_size_needed && !view.data_section.data())
    return report_error(context, "VELT: VELTGraphExecute called without valid weights in the IR");
  const IR::SerializedFunction* function = find_function(view, function_name);
  if (!function) return report_error(context, "VELT GraphGetArgPosition: Function '%s' not found", function_name);
  if (const char* reason = find_context_requirement(view, *function)) return report_error(context, reason);
  // A function that calls others can't be executed here: each called function would need a workspace of its own.
  if (const char* callee = get_first_callee_name(view, *function))
    return report_error(context, "Dynamic input shapes were not set before calling %s", callee);
  return execute_in_temporary_context(context, *function, arguments, workspace_size, workspace);
}

}  // namespace

[[gnu::hot]] int VELTGraphContextExecute_v2(velt_graph_context_t context, const char* function_name,
                                            size_t argument_count, velt_graph_argument_t* arguments,
                                            size_t workspace_size, void* workspace) {
  return with_locked_context(
      context, "VELTGraphContextExecute",
      [&](GraphInternal& locked_context) {
        return execute_function(locked_context, function_name, {arguments, argument_count}, workspace_size, workspace);
      },
      LockScope::linked_contexts);
}

int VELTGraphExecute_v2(velt_graph_t graph, const char* function_name, size_t argument_count,
                        velt_graph_argument_t* arguments, size_t workspace_size, void* workspace) {
  constexpr int error_result = -1;
  return with_graph_view(graph, {"VELTGraphExecute"}, error_result, [&](const GraphView& view) {
    return execute_without_context(view, function_name, {arguments, argument_count}, workspace_size, workspace);
  });
}
