// The entry points that run a function.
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

// Arguments are the caller's: nothing may look at them after the call.
struct UnbindArguments {
  GraphInternal& context;
  ~UnbindArguments() { context.bound_arguments = {}; }
};

// A run takes its place in the signal however it ends, also for want of memory.
struct AdvanceStates {
  GraphInternal& context;
  bool is_streaming;
  ~AdvanceStates() {
    if (is_streaming) advance_streaming_states(context);
  }
};

// With as much help as has paid so far.
int run_and_measure(GraphInternal& context, const IR::SerializedFunction& function) {
  HelpChoice& choice = context.memory->help[function.index];
  if (!choice.is_open()) return GraphExecute(context, function.top_subgraph);
  const platform::helper_delay help(choice.is_alone() ? HelpChoice::short_run : std::chrono::microseconds(0));
  const auto begin = std::chrono::steady_clock::now();
  const int result = GraphExecute(context, function.top_subgraph);
  if (result == 0) choice.count(std::chrono::steady_clock::now() - begin, help.was_wanted());
  return result;
}

int execute(GraphInternal& context, const char* name, std::span<velt_graph_argument_t> arguments,
            uint64_t workspace_size, void* workspace) {
  if (context.weights_size_needed && !context.data_section.data())
    return refuse(
        context,
        "VELT: VELTGraphContextExecute called without supplying weights.Please use VELTGraphContextSetWeights first.");
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return refuse(context, "VELT Graph: set_args: function '%s' not found", name);

  const UnbindArguments unbind{context};
  if (const int result = set_args(context, arguments, *function)) return result;
  if (!context.shapes_supplied[function->index])
    return refuse(context, "VELT: VELTGraphContextExecute called before dynamic shapes have been supplied");
  if (const int result = bind_workspace(context, workspace_size, workspace, *function)) return result;
  const bool is_streaming = context.streaming_function == function;
  if (is_streaming && needs_streaming_advance_count(context))
    return refuse(context,
                  "VELT: VELTGraphContextExecute called before streaming advance size has been set through call to "
                  "VELTGraphContextSetStreamingAdvanceCount.");

  const AdvanceStates advance{context, is_streaming};
  if (const int result = run_and_measure(context, *function)) return result;
  return write_back_outputs(context, *function);
}

// Runs a function without a context, in a workspace for this run alone where the caller brings none.
int run(GraphInternal& context, const IR::SerializedFunction& function, std::span<velt_graph_argument_t> arguments,
        size_t workspace_size, void* workspace) {
  if (const int result = set_args(context, arguments, function)) return result;
  std::unique_ptr<void, decltype(&std::free)> own_workspace(nullptr, std::free);
  if (!workspace) {
    const int64_t size = get_function_workspace_size(context, get_function_name(context, function));
    if (size < 0) return -1;
    workspace_size = align_up(static_cast<uint64_t>(size), uint64_t{page_size});
    own_workspace.reset(workspace_size ? std::aligned_alloc(page_size, workspace_size) : nullptr);
    workspace = own_workspace.get();
    if (workspace_size && !workspace)
      return refuse(context, "VELT: no memory for a workspace of %zu bytes", workspace_size);
  }
  if (const int result = bind_workspace(context, workspace_size, workspace, function)) return result;
  return GraphExecute(context, function.top_subgraph);
}

// Why a function cannot run without a context; null when it can.
const char* needs_context(const GraphView& view, const IR::SerializedFunction& function) {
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

}  // namespace

int VELTGraphContextExecute_v2(velt_graph_context_t context, const char* function_name, size_t argument_count,
                               velt_graph_argument_t* arguments, size_t workspace_size, void* workspace) {
  return with_context(
      context, "VELTGraphContextExecute",
      [&](GraphInternal& held) {
        return execute(held, function_name, {arguments, argument_count}, workspace_size, workspace);
      },
      Reach::linked_contexts);
}

int VELTGraphExecute_v2(velt_graph_t graph, const char* function_name, size_t argument_count,
                        velt_graph_argument_t* arguments, size_t workspace_size, void* workspace) {
  return with_graph_view(graph, {"VELTGraphExecute"}, -1, [&](const GraphView& view) {
    if (view.status != ViewStatus::valid) return -1;
    BriefContext context(view);
    if (!view.hardware_supported)
      return refuse(context, "VELT: VELT IR contains operations unsupported by this device");
    if (view.weights_size_needed && !view.data_section.data())
      return refuse(context, "VELT: VELTGraphExecute called without valid weights in the IR");
    const IR::SerializedFunction* function = find_function(view, function_name);
    if (!function) return refuse(context, "VELT GraphGetArgPosition: Function '%s' not found", function_name);
    if (const char* reason = needs_context(view, *function)) return refuse(context, reason);
    // A called function needs a workspace of its own, and a view has room for one.
    if (const char* callee = get_called_function(view, *function))
      return refuse(context, "Dynamic input shapes were not set before calling %s", callee);
    return run(context, *function, {arguments, argument_count}, workspace_size, workspace);
  });
}
