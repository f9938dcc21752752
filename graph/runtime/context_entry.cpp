// The functions of the C interface that create, configure and destroy contexts.
#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/handle.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/context_state.h"
#include "graph/runtime/entry.h"
#include "graph/runtime/memory_pool.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/streaming.h"
#include "graph/runtime/workspace.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

using namespace velt;

namespace {

constexpr velt_graph_context_t no_context = {nullptr, 0};

// --- Creating ----------------------------------------------------------------------------------------------

// The parts of error messages that differ between the functions that create contexts.
struct CreationMessages {
  const char* entry_point;
  const char* message_prefix;
  bool prints_decimal_versions;      // whether error messages print versions as decimal numbers
};

// Initializes `view` with a graph. Returns an empty text, or the reason why no context can be created for the graph.
text<64> open_graph(velt_graph_t graph, const CreationMessages& messages, GraphView& view) {
  const uint32_t version = get_format_version(graph, messages.entry_point);
  if (version == 0) return text<64>("passed invalid graph");
  if (version != IR::version) {
    if (messages.prints_decimal_versions) return text<64>("passed graph with unsupported ir_version %u", version);
    return text<64>("passed graph with unsupported ir_version %x", version);
  }
  init_graph_view(view, graph.data, graph.size);
  if (view.status != ViewStatus::valid) return text<64>("failed to initialize context");
  return {};
}

// Creates a context for executing a graph, and calls prepare_context(context), which returns 0 on success. On failure,
// calls report(message) and returns a null context. `messages` has the parts of error texts that differ between the
// entry points.
template <class Report, class Prepare>
velt_graph_context_t create_context(velt_graph_t graph, const CreationMessages& messages, Report&& report,
                                    Prepare&& prepare_context) {
  const auto fail = [&](const char* reason) {
    report(text<256>("%s %s", messages.message_prefix, reason).c_str());
    return no_context;
  };
  constexpr char out_of_memory[] = "failed to allocate memory";
  try {
    const default_fp_environment fp_environment;
    GraphView view;
    const text<64> reason = open_graph(graph, messages, view);
    if (reason.size() != 0) return fail(reason.c_str());
    uint64_t size;
    std::unique_ptr<GraphInternal, decltype(&free_context)> context(allocate_context(view, &size), free_context);
    if (!context) return fail(out_of_memory);
    if (prepare_context(*context) != 0) return no_context;
    return {.data = context.release(), .size = size};
  } catch (const std::exception& exception) { return fail(describe_exception(exception, out_of_memory)); }
}

int check_hardware(const GraphInternal& context) {
  if (context.hardware_supported) return 0;
  return report_error(context, "VELT: VELT IR contains operations unsupported by this hardware");
}

template <class Value>
int set_option(velt_graph_context_t context, const char* entry_point, Value ContextSettings::*field, Value value) {
  return with_locked_context(context, entry_point, [&](GraphInternal& locked_context) {
    locked_context.settings.*field = value;
    return 0;
  });
}

// Sets an option that affects whether operations are fused, and plans memory again, since fusion changes which results
// need memory.
template <class Value>
int set_option_and_replan(velt_graph_context_t context, const char* entry_point, Value ContextSettings::* field,
                          Value value) {
  return with_locked_context(context, entry_point, [&](GraphInternal& locked_context) {
    locked_context.settings.*field = value;
    replan_elided_results(locked_context);
    return 0;
  });
}

// --- Allocators --------------------------------------------------------------------------------------------

// Releases all workspaces (memory for intermediate tensors) of `allocator`, which the caller is replacing by another
// one, since its blocks must not be passed to the next allocator.
//
// An allocator can only release all its blocks at once. So if it has also allocated outputs that the caller may still
// read, nothing is released. Its workspace blocks are then kept in `spare_workspaces`, and are reused if the caller
// sets the same allocator again. Only the built-in allocator can release its workspaces separately, and always does.
void discard_workspaces(GraphInternal& context, const Allocator& allocator) {
  const bool is_builtin_allocator = allocator.context == &context.pool;
  const bool must_keep_blocks = !is_builtin_allocator && has_allocated_outputs(context, allocator);
  std::vector<SpareBlock>& spare_blocks = context.state->spare_workspaces;
  std::vector<TensorBlock>& tensor_blocks = context.state->tensor_blocks;
  std::vector<MemoryBlock>& callee_workspaces = context.state->callee_workspaces;
  // Reserve memory first, so that no exception can be thrown after some blocks were discarded.
  const size_t max_block_count = context.workspace_bindings.size() + context.subgraph_workspaces.size() +
                                 tensor_blocks.size() + callee_workspaces.size();
  if (must_keep_blocks) spare_blocks.reserve(spare_blocks.size() + max_block_count);
  const auto discard_block = [&](std::byte*& address) {
    if (!address) return;
    if (must_keep_blocks) spare_blocks.push_back({.allocator = allocator, .address = address});
    if (is_builtin_allocator) release_block(context.pool, address);
    address = nullptr;
  };
  // Keep `binding.address`: when the function gets its next workspace, the addresses of its tensors are increased by
  // the difference between the new address and this one.
  for (WorkspaceBinding& binding : context.workspace_bindings) discard_block(binding.allocated_block);
  for (MemoryBlock& block : context.subgraph_workspaces) {
    discard_block(block.address);
    block.size = 0;
  }
  for (TensorBlock& tensor_block : tensor_blocks) discard_block(tensor_block.block.address);
  tensor_blocks.clear();
  for (MemoryBlock& block : callee_workspaces) discard_block(block.address);
  callee_workspaces.clear();
  if (!is_builtin_allocator && !must_keep_blocks) allocator.release(allocator.context, allocator.context_size);
}

void replace_workspace_allocator(GraphInternal& context, const Allocator& allocator) {
  Allocator& current_allocator = context.settings.workspace_allocator;
  if (!is_same_allocator(current_allocator, allocator)) discard_workspaces(context, current_allocator);
  current_allocator = allocator;
}

// Returns the saved blocks of an output allocator that was replaced earlier. If there are none, appends an entry
// without blocks.
ReplacedAllocator& get_saved_blocks(GraphInternal& context, const Allocator& allocator) {
  std::vector<ReplacedAllocator>& replaced_allocators = context.state->replaced_allocators;
  for (ReplacedAllocator& replaced : replaced_allocators)
    if (is_same_allocator(replaced.allocator, allocator)) return replaced;
  const size_t subgraph_count = context.subgraph_outputs.size();
  replaced_allocators.push_back({.allocator = {},
                                 .subgraph_outputs = std::vector<MemoryBlock>(subgraph_count),
                                 .extra_output_blocks = {}});
  return replaced_allocators.back();
}

// Replaces the output allocator. The blocks of the previous allocator stay valid until the context is destroyed,
// because the caller may still read outputs in them.
void replace_output_allocator(GraphInternal& context, const Allocator& allocator) {
  Allocator& current_allocator = context.settings.output_allocator;
  if (!is_same_allocator(current_allocator, allocator)) {
    // Exchange the blocks: save those of the current allocator, and take back those that the new allocator had when it
    // was replaced.
    ReplacedAllocator& saved = get_saved_blocks(context, allocator);
    saved.allocator = current_allocator;
    std::ranges::swap_ranges(context.subgraph_outputs, saved.subgraph_outputs);
    saved.extra_output_blocks.swap(context.state->extra_output_blocks);
  }
  current_allocator = allocator;
}

// Returns the allocator with these callbacks, or the built-in allocator if the callbacks are null.
Allocator choose_allocator(GraphInternal& context, VELTGraphReallocateCallback reallocate,
                           VELTGraphReleaseCallback release, size_t allocator_context_size, void* allocator_context) {
  if (!reallocate) return pool_allocator(context.pool);
  return {.reallocate = reallocate,
          .release = release,
          .context = allocator_context,
          .context_size = allocator_context_size};
}

// --- Replaced functions ------------------------------------------------------------------------------------

using Calls = std::vector<const IR::SerializedOperationV3*>;

// Returns all operations of the graph that call the function.
Calls find_calls(const GraphView& graph, const IR::SerializedFunction& function) {
  const std::string_view name = get_function_name(graph, function);
  Calls calls;
  for (const IR::SerializedOperationV3& op : graph.operations)
    if (op.kernel_id == KERNEL_CALL && op_params<call_params>(graph, op).name() == name) calls.push_back(&op);
  return calls;
}

// Whether two tensors store their elements in the same order. Strides that depend on a dynamic size match all strides.
bool have_same_layout(const TensorShape& a, const TensorShape& b) {
  const auto is_equal_or_dynamic = [](int64_t x, int64_t y) { return x == y || x < 0 || y < 0; };
  const auto are_equal_or_dynamic = [&](const auto* x, const auto* y) {
    if (!x || !y) return x == y;
    return std::equal(x, x + a.rank, y, is_equal_or_dynamic);
  };
  const bool have_same_stripes =
      a.stripe_width == b.stripe_width && a.stripe_alignment == b.stripe_alignment && a.interleave == b.interleave;
  return have_same_stripes && are_equal_or_dynamic(a.strides, b.strides) &&
         are_equal_or_dynamic(a.interleave_factors, b.interleave_factors);
}

// Whether all calls accept any size in dimension k of output `output`.
bool accept_any_size(const GraphView& graph, const Calls& calls, size_t output, size_t k) {
  return std::ranges::all_of(calls, [&](const IR::SerializedOperationV3* call) {
    return get_tensor_declared_sizes(graph, get_op_tensor(graph, *call, output))[k] < 0;
  });
}

// Whether an output of a function has the same sizes as that of its replacement. A size may be dynamic in one of the
// functions and static in the other, unless a call relies on the static size.
bool have_compatible_output_sizes(const GraphView& graph, const Calls& calls, size_t output, const TensorShape& shape,
                                  const TensorShape& other_shape) {
  for (size_t k = 0; k < shape.rank; ++k) {
    if (shape.sizes[k] == other_shape.sizes[k]) continue;
    const bool is_dynamic_in_one = shape.sizes[k] < 0 || other_shape.sizes[k] < 0;
    if (!is_dynamic_in_one || !accept_any_size(graph, calls, output, k)) return false;
  }
  return true;
}

// Whether `replacement`, a function of another graph, can replace `function`: both need the same arguments. If this
// graph contains calls of `function`, both must also store the elements of their arguments in the same order. Then
// `replacement` must not write inputs (`user_in_out`) that `function` only reads, since a call may pass constants.
bool have_compatible_signatures(const GraphView& graph, const IR::SerializedFunction& function,
                                const GraphView& other_graph, const IR::SerializedFunction& replacement) {
  if (function.output_count != replacement.output_count || function.input_count != replacement.input_count)
    return false;
  const Calls calls = find_calls(graph, function);
  for (uint64_t i = 0; i < function.output_count + function.input_count; ++i) {
    const IR::SerializedTensor& tensor = graph.declared_tensors[function.first_tensor + i];
    const IR::SerializedTensor& other_tensor = other_graph.declared_tensors[replacement.first_tensor + i];
    const TensorShape shape = get_tensor_declared_shape(graph, tensor);
    const TensorShape other_shape = get_tensor_declared_shape(other_graph, other_tensor);
    if (shape.data_type != other_shape.data_type || shape.rank != other_shape.rank) return false;

    const bool writes_other_inputs = other_tensor.id.storage() == IR::Storage::user_in_out &&
                                     tensor.id.storage() != IR::Storage::user_in_out;
    if (!calls.empty() && (writes_other_inputs || !have_same_layout(shape, other_shape))) return false;

    const bool is_output = i < function.output_count;
    if (is_output && !have_compatible_output_sizes(graph, calls, i, shape, other_shape)) return false;
    if (!is_output && !std::equal(shape.sizes, shape.sizes + shape.rank, other_shape.sizes)) return false;
  }
  return true;
}

// Replaces a function of this context by the function with the same name in another context. Calls of the function then
// execute the replacement. Does nothing if this context has no such function. Returns 0, or -1 if the arguments of both
// functions differ, or if a call would execute a function more than once.
int replace_function(GraphInternal& context, const char* name, GraphInternal& other_context) {
  const IR::SerializedFunction* function = find_function(context, name);
  if (!function) return 0;
  const IR::SerializedFunction* replacement = find_function(other_context, name);
  if (!replacement || !have_compatible_signatures(context, *function, other_context, *replacement))
    return report_error(
        context, "VELT: VELTGraphContextReplaceFunctions: tried to link %s but function signatures don't match", name);
  // Reject the replacement if functions would call each other recursively.
  GraphInternal*& function_context = context.function_contexts[function->index];
  {
    const ScopedAssignment tentative_replacement(function_context, &other_context);
    if (!has_valid_call_tree({.context = &other_context, .function = replacement})) return -1;
  }
  function_context = &other_context;
  context.state->has_replaced_functions = true;
  // The new function may return results of other sizes, so plan all functions again that call it.
  ++context_change_count;
  for (const IR::SerializedFunction& caller : context.functions)
    if (get_first_callee_name(context, caller)) discard_workspace_plan(context, caller);
  return 0;
}

// --- Performance data --------------------------------------------------------------------------------------

int64_t read_performance_counter(velt_graph_context_t context, const char* entry_point, const char* disabled_message,
                                 uint64_t operation, uint64_t PerformanceRecord::* field) {
  return with_locked_context<int64_t>(context, entry_point, [&](GraphInternal& locked_context) -> int64_t {
    const auto performance_data = locked_context.performance_data;
    if (performance_data.empty()) return report_error(locked_context, "%s%s", entry_point, disabled_message);
    if (operation >= locked_context.operations.size())
      return report_error(locked_context, "%s called on invalid op_id", entry_point);
    return static_cast<int64_t>(performance_data[operation].*field);
  });
}

// Starts counting the executions and the time of each operation in `buffer`, which belongs to the caller. If `buffer`
// is null, stops counting. Returns 0, or -1 if the buffer is too small.
int enable_performance_data(GraphInternal& context, void* buffer, size_t buffer_size) {
  const size_t needed_bytes = context.operations.size() * sizeof(PerformanceRecord);
  if (!buffer) {
    context.performance_data = {};
  } else {
    if (buffer_size < needed_bytes)
      return report_error(
          context,
          "VELTGraphContextEnablePerformanceData: perf_buffer_size (%zu) is too small, requires at least %zu bytes",
          buffer_size, needed_bytes);
    std::memset(buffer, 0, needed_bytes);
    context.performance_data = {static_cast<PerformanceRecord*>(buffer), buffer_size / sizeof(PerformanceRecord)};
  }
  // Operations aren't fused while their time is measured. This changes which results need memory.
  replan_elided_results(context);
  return 0;
}

// --- Others ------------------------------------------------------------------------------------------------

int set_weights(GraphInternal& context, std::span<const std::byte> weights) {
  if (weights.data() && weights.size() < context.weights_size_needed)
    return report_error(context,
                        "VELTGraphContextSetWeights: weights size (%zu) is too small, requires at least %zu bytes",
                        weights.size(), size_t{context.weights_size_needed});
  context.data_section = weights;
  // Plan all functions again, since sizes may depend on the weights.
  ++context_change_count;
  for (const IR::SerializedFunction& function : context.functions) discard_workspace_plan(context, function);
  return 0;
}

int64_t get_argument_position(const GraphInternal& context, const char* function_name, const char* argument_name) {
  const IR::SerializedFunction* function = find_function(context, function_name);
  if (!function)
    return report_error(context, "VELT GraphGetArgPosition: %s '%s' not found", "Function", function_name);
  const uint64_t tensor = get_tensor_id_from_name(context, argument_name, function_name);
  if (tensor == IR::none)
    return report_error(context, "VELT GraphGetArgPosition: %s '%s' not found", "Argument", argument_name);
  return static_cast<int64_t>(tensor - function->first_tensor);
}

}  // namespace

// Creates a context, which executes the functions of `graph`. Errors are passed to `callback`, now and later, with the
// level, the text and `user_data`. The callback may be null. Returns {null, 0} on failure.
velt_graph_context_t VELTGraphContextMakeWithLogging(velt_graph_t graph, VELTGraphMessageCallback callback,
                                                     void* user_data) {
  const auto report = [&](const char* message) {
    if (callback) callback(MessageLevel::error, message, nullptr, user_data);
  };
  const CreationMessages messages = {.entry_point = __func__,
                                     .message_prefix = "VELT: VELTGraphContextMakeWithLogging",
                                     .prints_decimal_versions = false};
  return create_context(graph, messages, report, [&](GraphInternal& context) {
    set_message_callback(context, callback, user_data);
    return check_hardware(context);
  });
}

velt_graph_context_t VELTGraphContextMake(velt_graph_t graph) {
  return VELTGraphContextMakeWithLogging(graph, default_context_message_callback, nullptr);
}

velt_graph_context_t VELTGraphContextMakeExperimentalStateSupport(velt_graph_t graph) {
  return VELTGraphContextMake(graph);
}

// Creates a context for a streaming function, which processes a signal piece by piece and keeps states between its
// executions. `initial_states` has the first values of some states; all others start as zeros. Returns {null, 0} on
// failure.
velt_graph_context_t VELTGraphContextMakeStreaming(velt_graph_t graph, const char* function_name,
                                                   size_t initial_state_count, const VELTTensor* initial_states) {
  const auto report = [](const char* message) { platform::log(message); };
  const CreationMessages messages = {
      .entry_point = __func__, .message_prefix = "VELT VELTGraphContextMake", .prints_decimal_versions = true};
  return create_context(graph, messages, report, [&](GraphInternal& context) {
    if (!context.streaming)
      return report_error(context, "VELTGraphContextMakeStreaming: graph was not compiled with support for streaming");
    if (const int result = check_hardware(context)) return result;
    const IR::SerializedFunction* function = find_function(context, function_name);
    if (!function) return report_error(context, "VELTGraphContextMakeStreaming: failed to find function");
    return make_streaming_states(context, *function, {initial_states, initial_state_count});
  });
}

void VELTGraphContextDestroy_v2(velt_graph_context_t context) try {
  if (!context.data) return;
  if (context.size < sizeof(GraphInternal))
    return platform::log("VELTGraphContextDestroy: Attempted to destroy a context with size too small.");
  auto* locked_context = static_cast<GraphInternal*>(context.data);
  ContextLock lock(*locked_context, LockScope::context);
  if (!lock) return;
  lock.keep_locked();
  free_context(locked_context);
} catch (const std::exception& exception) { report_exception(exception); }

int VELTGraphContextSetMessageLogCallback(velt_graph_context_t context, VELTGraphMessageCallback callback,
                                          void* user_data) {
  return with_locked_context(context, __func__, [&](GraphInternal& locked_context) {
    set_message_callback(locked_context, callback, user_data);
    return 0;
  });
}

int VELTGraphContextSetMessageLogMask(velt_graph_context_t context, int mask) {
  return with_locked_context(context, __func__, [&](GraphInternal& locked_context) {
    set_message_mask(locked_context, static_cast<uint32_t>(mask));
    return 0;
  });
}

int VELTGraphContextEnableSignposts(velt_graph_context_t context, int enable) {
  return set_option_and_replan(context, __func__, &ContextSettings::signposts, uint8_t(enable != 0));
}

int VELTGraphContextSetDebugIntermediates_v3(velt_graph_context_t context,
                                             const VELTDebugIntermediateValueMap* values) {
  return set_option_and_replan(context, "VELTGraphContextSetDebugIntermediates", &ContextSettings::debug_intermediates,
                               values);
}

void VELTGraphContextEnableNanAndInfChecks(velt_graph_context_t context, int enable) {
  set_option_and_replan(context, __func__, &ContextSettings::nan_inf_checks, uint8_t(enable != 0));
}

int VELTGraphContextSetArgumentType(velt_graph_context_t context, VELTGraphArgumentType type) {
  return set_option(context, __func__, &ContextSettings::argument_type, static_cast<uint32_t>(type));
}

int VELTGraphContextSetInternalValidation(velt_graph_context_t context, int value) {
  return set_option(context, __func__, &ContextSettings::internal_validation, static_cast<uint32_t>(value));
}

int VELTGraphContextSetWeights(velt_graph_context_t context, const void* weights, size_t weights_size) {
  return with_locked_context(context, __func__, [&](GraphInternal& locked_context) {
    return set_weights(locked_context, {static_cast<const std::byte*>(weights), weights_size});
  });
}

int VELTGraphContextSetStreamingAdvanceCount(velt_graph_context_t context, uint64_t count) {
  // No lock is needed to read `streaming_function`, since it never changes.
  GraphInternal* valid_context = get_valid_context(context, __func__);
  if (!valid_context) return -1;
  if (!valid_context->streaming_function)
    return report_error(*valid_context,
                        "VELTGraphContextSetStreamingAdvanceCount may only be used with context created using "
                        "VELTGraphContextMakeStreaming");
  return set_option(context, __func__, &ContextSettings::streaming_advance_count, count);
}

int VELTGraphContextSetAdvancedWorkspaceReuse(velt_graph_context_t context, int enable) {
  return with_locked_context(context, __func__, [&](GraphInternal& locked_context) {
    locked_context.settings.advanced_workspace_reuse = enable != 0;
    locked_context.state->last_final_shapes = {};
    return 0;
  });
}

// Sets the callbacks that allocate and release workspaces, the memory for intermediate tensors. If both are null, the
// context uses its own allocator again. `allocator_context` is passed to the callbacks. Returns 0, or a negative value
// on failure.
int VELTGraphContextSetWorkspaceAllocationCallback_v2(velt_graph_context_t context,
                                                      VELTGraphReallocateCallback reallocate,
                                                      VELTGraphReleaseCallback release, size_t allocator_context_size,
                                                      void* allocator_context) {
  return with_locked_context(
      context, "VELTGraphContextSetWorkspaceAllocationCallback", [&](GraphInternal& locked_context) {
        if (!reallocate != !release)
          return report_error(
              locked_context,
              "VELTGraphContextSetWorkspaceAllocationCallback: Both realloc and free must be NULL or both must be "
              "non-NULL");
        replace_workspace_allocator(locked_context, choose_allocator(locked_context, reallocate, release,
                                                                     allocator_context_size, allocator_context));
        return 0;
      });
}

// Sets the callbacks that allocate and release the memory of outputs. If both are null, the context uses its own
// allocator again. `allocator_context` is passed to the callbacks. Returns 0, or a negative value on failure.
int VELTGraphContextSetOutputAllocationCallback_v2(velt_graph_context_t context, VELTGraphReallocateCallback allocate,
                                                   VELTGraphReleaseCallback release, size_t allocator_context_size,
                                                   void* allocator_context) {
  return with_locked_context(
      context, "VELTGraphContextSetOutputAllocationCallback", [&](GraphInternal& locked_context) {
        if (!allocate != !release)
          return report_error(
              locked_context,
              "VELTGraphContextSetOutputAllocationCallback: Both alloc and free must be NULL or both must be non-NULL");
        replace_output_allocator(locked_context, choose_allocator(locked_context, allocate, release,
                                                                  allocator_context_size, allocator_context));
        return 0;
      });
}

int VELTGraphContextSetDynamicShapes_v2(velt_graph_context_t context, const char* function_name, size_t shape_count,
                                        velt_graph_shape_t* shapes) {
  return with_locked_context(
      context, "VELTGraphContextSetDynamicShapes",
      [&](GraphInternal& locked_context) {
        if (const IR::SerializedFunction* function = find_function(locked_context, function_name))
          return set_dynamic_shapes(locked_context, *function, {shapes, shape_count});
        return report_error(locked_context, "VELT Graph: set_dynamic_shapes: function not found: %s", function_name);
      },
      LockScope::linked_contexts);
}

int VELTGraphContextSetBatchSize_v2(velt_graph_context_t context, const char* function_name, uint64_t batch_size) {
  return with_locked_context(
      context, "VELTGraphContextSetBatchSize",
      [&](GraphInternal& locked_context) {
        if (const IR::SerializedFunction* function = find_function(locked_context, function_name))
          return set_batch_size(locked_context, *function, batch_size);
        return report_error(locked_context, "VELT Graph: Called batch size interface, but could not find function: %s",
                            function_name);
      },
      LockScope::linked_contexts);
}

int64_t VELTGraphContextGetWorkspaceSize_v2(velt_graph_context_t context, const char* function_name) {
  return with_locked_context<int64_t>(
      context, "VELTGraphContextGetWorkspaceSize",
      [&](GraphInternal& locked_context) { return get_function_workspace_size(locked_context, function_name); },
      LockScope::linked_contexts);
}

int64_t VELTGraphContextGetArgumentPosition(velt_graph_context_t context, const char* function_name,
                                            const char* argument_name) {
  return with_locked_context<int64_t>(context, __func__, [&](GraphInternal& locked_context) {
    return get_argument_position(locked_context, function_name, argument_name);
  });
}

void VELTGraphContextEnablePerformanceData(velt_graph_context_t context, size_t buffer_size, void* buffer) {
  with_locked_context(context, __func__, [&](GraphInternal& locked_context) {
    return enable_performance_data(locked_context, buffer, buffer_size);
  });
}

int64_t VELTGraphContextPerformanceDataGetExecutionCount(velt_graph_context_t context, const char*,
                                                         uint64_t operation) {
  return read_performance_counter(context, __func__,
                                  " called  on context that has not enabled performance data collection", operation,
                                  &PerformanceRecord::executions);
}

int64_t VELTGraphContextPerformanceDataGetTotalExecutionTime(velt_graph_context_t context, const char*,
                                                             uint64_t operation) {
  return read_performance_counter(context, __func__,
                                  " called on context that has not enabled performance data collection", operation,
                                  &PerformanceRecord::nanoseconds);
}

int VELTGraphContextReplaceFunctions(velt_graph_context_t context,
                                     const velt_graph_function_replacement_t* replacements, size_t count) {
  return with_locked_context(context, __func__, [&](GraphInternal& locked_context) {
    for (const velt_graph_function_replacement_t& replacement : std::span(replacements, count)) {
      GraphInternal* other_context = get_valid_context(replacement.context, "VELTGraphContextReplaceFunctions");
      if (!other_context || replace_function(locked_context, replacement.function_name, *other_context) != 0) return -1;
    }
    return 0;
  });
}

int VELTGraphContextReplaceAllFunctions(velt_graph_context_t context, velt_graph_context_t other) {
  GraphInternal* other_context = get_valid_context(other, "VELTGraphContextReplaceFunctions");
  if (!other_context) return -1;
  return with_locked_context(context, "VELTGraphContextReplaceFunctions", [&](GraphInternal& locked_context) {
    for (const NameEntry& entry : function_names(*other_context))
      if (replace_function(locked_context, entry.name.data(), *other_context) != 0) return -1;
    return 0;
  });
}
