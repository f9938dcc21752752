// The entry points that make, configure and destroy contexts.
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/handle.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/context_memory.h"
#include "graph/runtime/entry.h"
#include "graph/runtime/memory_pool.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/streaming.h"
#include "graph/runtime/workspace.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

using namespace velt;

namespace {

constexpr velt_graph_context_t no_context = {nullptr, 0};

// --- Making ------------------------------------------------------------------------------------------------

// How the functions that make contexts name themselves in messages.
struct Maker {
  const char* entry_point;
  const char* subject;
  bool decimal;                      // versions in messages
};

// A context that `prepare(context)` answers with 0. `report(message)` tells why there is none.
template <class Report, class Prepare>
velt_graph_context_t make(velt_graph_t graph, const Maker& maker, Report&& report, Prepare&& prepare) {
  const default_fp_environment arithmetic;
  const auto fail = [&](const char* format, uint32_t version = 0) {
    report(text<256>("%s ", maker.subject).append(format, version).c_str());
    return no_context;
  };
  const auto without_memory = [&] { return fail("failed to allocate memory"); };
  const auto work = [&] {
    const uint32_t version = get_format_version(graph, maker.entry_point);
    if (version == 0) return fail("passed invalid graph");
    if (version != IR::version)
      return fail(maker.decimal ? "passed graph with unsupported ir_version %u"
                                : "passed graph with unsupported ir_version %x", version);
    GraphView view;
    init_graph_view(view, graph.data, graph.size);
    if (view.status != ViewStatus::valid) return fail("failed to initialize context");
    uint64_t size;
    std::unique_ptr<GraphInternal, decltype(&free_context)> context(make_context(view, &size), free_context);
    if (!context) return without_memory();
    return prepare(*context) == 0 ? velt_graph_context_t{context.release(), size} : no_context;
  };
  return catch_exceptions(work, without_memory);
}

int refuse_other_hardware(const GraphInternal& context) {
  return context.hardware_supported ? 0
                                    : refuse(context, "VELT: VELT IR contains operations unsupported by this hardware");
}

template <class Value>
int set_option(velt_graph_context_t context, const char* name, Value ContextSettings::*field, Value value) {
  return with_context(context, name, [&](GraphInternal& held) { return held.settings.*field = value, 0; });
}

// The same for one that decides whether operations run one by one.
template <class Value>
int set_way_to_run(velt_graph_context_t context, const char* name, Value ContextSettings::*field, Value value) {
  return with_context(context, name, [&](GraphInternal& held) {
    held.settings.*field = value;
    return plan_large_results_again(held), 0;
  });
}

// --- Allocators --------------------------------------------------------------------------------------------

// Blocks of an allocator must not come back to the next one. Outputs that the caller may still read stay, and with them
// the workspaces of their allocator: these wait for its return.
void give_up_workspaces(GraphInternal& context, const Allocator& old) {
  const bool is_pool = old.context == &context.pool, stays = !is_pool && gives_outputs(context, old);
  std::vector<SpareBlock>& spare = context.memory->spare_workspaces;
  std::vector<GrownBlock>& outgrown = context.memory->outgrown_tensors;
  if (stays)
    spare.reserve(spare.size() + context.workspace_bindings.size() + context.subgraph_workspaces.size() +
                  outgrown.size());
  const auto give_up = [&](std::byte*& block) {
    if (block && stays) spare.push_back({old, block});
    release_block(context.pool, std::exchange(block, nullptr));
  };
  // The address in use stays: tensors with resolved addresses are moved by its difference to the next one.
  for (WorkspaceBinding& binding : context.workspace_bindings) give_up(binding.own);
  for (MemoryBlock& block : context.subgraph_workspaces) give_up(block.address), block = {};
  for (GrownBlock& own : outgrown) give_up(own.block.address);
  outgrown.clear();
  if (!is_pool && !stays) old.release(old.context, old.context_size);
}

void replace_workspace_allocator(GraphInternal& context, const Allocator& allocator) {
  Allocator& current = context.settings.workspace_allocator;
  if (!same_memory(current, allocator)) give_up_workspaces(context, current);
  current = allocator;
}

// Outputs that the caller may still read stay until the context goes.
void replace_output_allocator(GraphInternal& context, const Allocator& allocator) {
  Allocator& current = context.settings.output_allocator;
  if (!same_memory(current, allocator)) {
    std::vector<ReplacedAllocator>& replaced = context.memory->replaced_allocators;
    const auto is_next = [&](const ReplacedAllocator& old) { return same_memory(old.allocator, allocator); };
    auto other = std::ranges::find_if(replaced, is_next);
    if (other == replaced.end())
      other = replaced.insert(other, {{}, std::vector<MemoryBlock>(context.subgraph_outputs.size()), {}});
    // The two change places.
    other->allocator = current;
    std::ranges::swap_ranges(context.subgraph_outputs, other->outputs);
    other->more_outputs.swap(context.memory->more_outputs);
  }
  current = allocator;
}

// --- Replaced functions ------------------------------------------------------------------------------------

// Whether f(call) holds for all calls of a function.
template <class F> bool holds_for_calls(const GraphView& graph, const IR::SerializedFunction& function, F&& f) {
  const std::string_view name = get_function_name(graph, function);
  return std::ranges::all_of(graph.operations, [&](const IR::SerializedOperationV3& op) {
    return op.kernel_id != KERNEL_CALL || op_params<call_params>(graph, op).name() != name || f(op);
  });
}

// Whether elements lie in the same order. Strides that follow from an open size fit any.
bool lie_alike(const TensorShape& a, const TensorShape& b) {
  const auto fits = [](int64_t x, int64_t y) { return x == y || std::min(x, y) < 0; };
  const auto fit = [&](const auto* x, const auto* y) { return x && y ? std::equal(x, x + a.rank, y, fits) : x == y; };
  return fit(a.strides, b.strides) && fit(a.interleave_factors, b.interleave_factors) &&
         a.stripe_width == b.stripe_width && a.stripe_alignment == b.stripe_alignment && a.interleave == b.interleave;
}

// Whether g can run in place of f. Where no call needs to know the size of a result, only one of the two may know it.
// What f only reads may be a constant: g must not change it.
bool same_signature(const GraphView& a, const IR::SerializedFunction& f, const GraphView& b,
                    const IR::SerializedFunction& g) {
  if (f.output_count != g.output_count || f.input_count != g.input_count) return false;
  const bool is_called = !holds_for_calls(a, f, [](const auto&) { return false; });
  for (uint64_t i = 0; i < f.output_count + f.input_count; ++i) {
    const IR::SerializedTensor &of_f = a.declared_tensors[f.first_tensor + i],
                               &of_g = b.declared_tensors[g.first_tensor + i];
    const TensorShape x = get_tensor_declared_shape(a, of_f), y = get_tensor_declared_shape(b, of_g);
    if (x.data_type != y.data_type || x.rank != y.rank) return false;
    const bool changes = of_g.id.storage() == IR::Storage::user_in_out &&
                         of_f.id.storage() != IR::Storage::user_in_out;
    if (is_called && (changes || !lie_alike(x, y))) return false;
    const auto may_differ = [&](size_t k) {
      return i < f.output_count && std::min(x.sizes[k], y.sizes[k]) < 0 && holds_for_calls(a, f, [&](const auto& op) {
        return get_tensor_declared_sizes(a, get_op_tensor(a, op, i))[k] < 0;
      });
    };
    for (size_t k = 0; k < x.rank; ++k)
      if (x.sizes[k] != y.sizes[k] && !may_differ(k)) return false;
  }
  return true;
}

int replace_function(GraphInternal& context, const char* name, GraphInternal& other) {
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return 0;
  const IR::SerializedFunction* replacement = find_function(other, name);
  if (!replacement || !same_signature(context, *function, other, *replacement))
    return refuse(
        context, "VELT: VELTGraphContextReplaceFunctions: tried to link %s but function signatures don't match", name);
  // Contexts that run each other's functions may form a circle.
  GraphInternal*& runner = context.function_contexts[function->index];
  const auto is_sound = [&] {
    const Restored before(runner, &other);
    return has_sound_calls({&other, replacement});
  };
  if (!is_sound()) return -1;
  runner = &other;
  // What calls the function may get results of other sizes now.
  ++changed_contexts;
  for (const IR::SerializedFunction& caller : context.functions)
    if (get_called_function(context, caller)) forget_workspace_plan(context, caller);
  return 0;
}

// --- Performance data --------------------------------------------------------------------------------------

int64_t read_performance(velt_graph_context_t context, const char* name, const char* not_enabled, uint64_t operation,
                         uint64_t PerformanceRecord::*field) {
  return with_context<int64_t>(
      context, name,
      [&](GraphInternal& held) -> int64_t {
        const auto fail = [&](const char* reason) { return refuse(held, "%s%s", name, reason); };
        if (held.performance_data.empty()) return fail(not_enabled);
        if (operation >= held.operations.size()) return fail(" called on invalid op_id");
        return static_cast<int64_t>(held.performance_data[operation].*field);
      },
      Reach::context, -1);
}

}  // namespace

velt_graph_context_t VELTGraphContextMakeWithLogging(velt_graph_t graph, VELTGraphMessageCallback callback,
                                                     void* user_data) {
  const auto report = [&](const char* message) {
    if (callback) callback(8, message, nullptr, user_data);
  };
  return make(graph, {__func__, "VELT: VELTGraphContextMakeWithLogging", false}, report, [&](GraphInternal& context) {
    set_message_callback(context, callback, user_data);
    return refuse_other_hardware(context);
  });
}

velt_graph_context_t VELTGraphContextMake(velt_graph_t graph) {
  return VELTGraphContextMakeWithLogging(graph, default_context_message_callback, nullptr);
}

velt_graph_context_t VELTGraphContextMakeExperimentalStateSupport(velt_graph_t graph) {
  return VELTGraphContextMake(graph);
}

velt_graph_context_t VELTGraphContextMakeStreaming(velt_graph_t graph, const char* function_name,
                                                   size_t initial_state_count, const VELTTensor* initial_states) {
  const auto report = [](const char* message) { platform::log(message); };
  return make(graph, {__func__, "VELT VELTGraphContextMake", true}, report, [&](GraphInternal& context) {
    if (!context.streaming)
      return refuse(context, "VELTGraphContextMakeStreaming: graph was not compiled with support for streaming");
    if (const int result = refuse_other_hardware(context)) return result;
    const IR::SerializedFunction* function = find_function(context, function_name);
    if (!function) return refuse(context, "VELTGraphContextMakeStreaming: failed to find function");
    return make_streaming_states(context, *function, {initial_states, initial_state_count});
  });
}

void VELTGraphContextDestroy_v2(velt_graph_context_t context) {
  if (!context.data) return;
  if (context.size < sizeof(GraphInternal))
    return platform::log("VELTGraphContextDestroy: Attempted to destroy a context with size too small.");
  auto* held = static_cast<GraphInternal*>(context.data);
  ContextLease lease(*held, Reach::context);
  if (!lease) return;
  lease.keep();
  free_context(held);
}

int VELTGraphContextSetMessageLogCallback(velt_graph_context_t context, VELTGraphMessageCallback callback,
                                          void* user_data) {
  return with_context(context, __func__,
                      [&](GraphInternal& held) { return set_message_callback(held, callback, user_data), 0; });
}

int VELTGraphContextSetMessageLogMask(velt_graph_context_t context, int mask) {
  return with_context(context, __func__,
                      [&](GraphInternal& held) { return set_message_mask(held, static_cast<uint32_t>(mask)), 0; });
}

int VELTGraphContextEnableSignposts(velt_graph_context_t context, int enable) {
  return set_way_to_run(context, __func__, &ContextSettings::signposts, uint8_t(enable != 0));
}

int VELTGraphContextSetDebugIntermediates_v3(velt_graph_context_t context,
                                             const VELTDebugIntermediateValueMap* values) {
  return set_way_to_run(context, "VELTGraphContextSetDebugIntermediates", &ContextSettings::debug_intermediates,
                        values);
}

void VELTGraphContextEnableNanAndInfChecks(velt_graph_context_t context, int enable) {
  set_way_to_run(context, __func__, &ContextSettings::nan_inf_checks, uint8_t(enable != 0));
}

int VELTGraphContextSetArgumentType(velt_graph_context_t context, VELTGraphArgumentType type) {
  return set_option(context, __func__, &ContextSettings::argument_type, static_cast<uint32_t>(type));
}

int VELTGraphContextSetInternalValidation(velt_graph_context_t context, int value) {
  return set_option(context, __func__, &ContextSettings::internal_validation, static_cast<uint32_t>(value));
}

int VELTGraphContextSetWeights(velt_graph_context_t context, const void* weights, size_t weights_size) {
  return with_context(context, __func__, [&](GraphInternal& held) {
    if (weights && weights_size < held.weights_size_needed)
      return refuse(held, "VELTGraphContextSetWeights: weights size (%zu) is too small, requires at least %zu bytes",
                    weights_size, size_t{held.weights_size_needed});
    held.data_section = {static_cast<const std::byte*>(weights), weights_size};
    // Sizes may follow from constants.
    ++changed_contexts;
    for (const IR::SerializedFunction& function : held.functions) forget_workspace_plan(held, function);
    return 0;
  });
}

int VELTGraphContextSetStreamingAdvanceCount(velt_graph_context_t context, uint64_t count) {
  // What kind of context this is never changes, so it is told without waiting for one's turn.
  GraphInternal* checked = check_context(context, __func__);
  if (!checked) return -1;
  if (!checked->streaming_function)
    return refuse(*checked, "VELTGraphContextSetStreamingAdvanceCount may only be used with context created using "
                            "VELTGraphContextMakeStreaming");
  return set_option(context, __func__, &ContextSettings::streaming_advance_count, count);
}

int VELTGraphContextSetAdvancedWorkspaceReuse(velt_graph_context_t context, int enable) {
  return set_option(context, __func__, &ContextSettings::advanced_workspace_reuse, uint8_t(enable != 0));
}

int VELTGraphContextSetWorkspaceAllocationCallback_v2(velt_graph_context_t context,
                                                      VELTGraphReallocateCallback reallocate,
                                                      VELTGraphReleaseCallback release, size_t allocator_context_size,
                                                      void* allocator_context) {
  return with_context(context, "VELTGraphContextSetWorkspaceAllocationCallback", [&](GraphInternal& held) {
    if (!reallocate != !release)
      return refuse(
          held,
          "VELTGraphContextSetWorkspaceAllocationCallback: Both realloc and free must be NULL or both must be "
          "non-NULL");
    replace_workspace_allocator(held, reallocate
                                          ? Allocator{reallocate, release, allocator_context, allocator_context_size}
                                          : pool_allocator(held.pool));
    return 0;
  });
}

int VELTGraphContextSetOutputAllocationCallback_v2(velt_graph_context_t context, VELTGraphReallocateCallback allocate,
                                                   VELTGraphReleaseCallback release, size_t allocator_context_size,
                                                   void* allocator_context) {
  return with_context(context, "VELTGraphContextSetOutputAllocationCallback", [&](GraphInternal& held) {
    if (!allocate != !release)
      return refuse(
          held,
          "VELTGraphContextSetOutputAllocationCallback: Both alloc and free must be NULL or both must be non-NULL");
    replace_output_allocator(held, allocate ? Allocator{allocate, release, allocator_context, allocator_context_size}
                                            : pool_allocator(held.pool));
    return 0;
  });
}

int VELTGraphContextSetDynamicShapes_v2(velt_graph_context_t context, const char* function_name, size_t shape_count,
                                        velt_graph_shape_t* shapes) {
  return with_context(
      context, "VELTGraphContextSetDynamicShapes",
      [&](GraphInternal& held) {
        if (const IR::SerializedFunction* function = find_function(held, function_name))
          return set_dynamic_shapes(held, *function, {shapes, shape_count});
        return refuse(held, "VELT Graph: set_dynamic_shapes: function not found: %s", function_name);
      },
      Reach::linked_contexts);
}

int VELTGraphContextSetBatchSize_v2(velt_graph_context_t context, const char* function_name, uint64_t batch_size) {
  return with_context(
      context, "VELTGraphContextSetBatchSize",
      [&](GraphInternal& held) {
        if (const IR::SerializedFunction* function = find_function(held, function_name))
          return set_batch_size(held, *function, batch_size);
        return refuse(held, "VELT Graph: Called batch size interface, but could not find function: %s", function_name);
      },
      Reach::linked_contexts);
}

int64_t VELTGraphContextGetWorkspaceSize_v2(velt_graph_context_t context, const char* function_name) {
  return with_context<int64_t>(
      context, "VELTGraphContextGetWorkspaceSize",
      [&](GraphInternal& held) { return get_function_workspace_size(held, function_name); }, Reach::linked_contexts,
      -1);
}

int64_t VELTGraphContextGetArgumentPosition(velt_graph_context_t context, const char* function_name,
                                            const char* argument_name) {
  return with_context<int64_t>(
      context, __func__,
      [&](GraphInternal& held) -> int64_t {
        const auto fail = [&](const char* kind, const char* name) {
          return refuse(held, "VELT GraphGetArgPosition: %s '%s' not found", kind, name);
        };
        const IR::SerializedFunction* function = find_function(held, function_name);
        if (!function) return fail("Function", function_name);
        const uint64_t tensor = get_tensor_id_from_name(held, argument_name, function_name);
        return tensor == IR::none ? fail("Argument", argument_name)
                                  : static_cast<int64_t>(tensor - function->first_tensor);
      },
      Reach::context, -1);
}

void VELTGraphContextEnablePerformanceData(velt_graph_context_t context, size_t buffer_size, void* buffer) {
  with_context(context, __func__, [&](GraphInternal& held) {
    const size_t needed = held.operations.size() * sizeof(PerformanceRecord);
    if (buffer && buffer_size < needed)
      return refuse(
          held,
          "VELTGraphContextEnablePerformanceData: perf_buffer_size (%zu) is too small, requires at least %zu bytes",
          buffer_size, needed);
    if (buffer) std::memset(buffer, 0, needed);
    held.performance_data = {static_cast<PerformanceRecord*>(buffer),
                             buffer ? buffer_size / sizeof(PerformanceRecord) : 0};
    return plan_large_results_again(held), 0;
  });
}

int64_t VELTGraphContextPerformanceDataGetExecutionCount(velt_graph_context_t context, const char*,
                                                         uint64_t operation) {
  return read_performance(context, __func__, " called  on context that has not enabled performance data collection",
                          operation, &PerformanceRecord::executions);
}

int64_t VELTGraphContextPerformanceDataGetTotalExecutionTime(velt_graph_context_t context, const char*,
                                                             uint64_t operation) {
  return read_performance(context, __func__, " called on context that has not enabled performance data collection",
                          operation, &PerformanceRecord::nanoseconds);
}

int VELTGraphContextReplaceFunctions(velt_graph_context_t context,
                                     const velt_graph_function_replacement_t* replacements, size_t count) {
  return with_context(context, __func__, [&](GraphInternal& held) {
    for (const velt_graph_function_replacement_t& entry : std::span(replacements, count)) {
      GraphInternal* other = check_context(entry.context, "VELTGraphContextReplaceFunctions");
      if (!other || replace_function(held, entry.function_name, *other) != 0) return -1;
    }
    return 0;
  });
}

int VELTGraphContextReplaceAllFunctions(velt_graph_context_t context, velt_graph_context_t other) {
  GraphInternal* checked = check_context(other, "VELTGraphContextReplaceFunctions");
  if (!checked) return -1;
  return with_context(context, "VELTGraphContextReplaceFunctions", [&](GraphInternal& held) {
    for (const NameEntry& entry : function_names(*checked))
      if (replace_function(held, entry.name.data(), *checked) != 0) return -1;
    return 0;
  });
}
