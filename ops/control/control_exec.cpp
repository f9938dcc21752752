#include "ops/control/control_exec.h"

#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/lookup.h"
#include "graph/ir/memory_plan.h"
#include "graph/runtime/arguments.h"
#include "graph/runtime/context.h"
#include "graph/runtime/execute.h"
#include "graph/runtime/shapes.h"

#include <algorithm>

namespace velt {
namespace {

// Saves settings, argument bindings and the version of the addresses before a call, and restores them when the scope
// ends. The called function may belong to the caller's own context, so the call could overwrite them.
class ScopedCallState {
 public:
  ScopedCallState(GraphInternal& caller, GraphInternal& callee)
      : caller_(caller),
        callee_(callee),
        previous_argument_type_(callee.settings.argument_type),
        previous_arguments_(callee.bound_arguments),
        was_called_by_graph_(callee.state->called_by_graph),
        caller_version_(callee.state->address_version),
        newest_version_before_call_(callee.state->newest_address_version),
        caller_allocation_flags_(caller.outputs_to_allocate.begin(), caller.outputs_to_allocate.end()) {
    std::ranges::fill(caller.outputs_to_allocate, 0);
    callee.settings.argument_type = 0;
    callee.state->called_by_graph = true;
  }
  ~ScopedCallState() {
    callee_.settings.argument_type = previous_argument_type_;
    callee_.bound_arguments = previous_arguments_;
    callee_.state->called_by_graph = was_called_by_graph_;
    if (callee_.state->address_version == function_version_) callee_.state->address_version = caller_version_;
    else invalidate_addresses(callee_);
    std::ranges::copy(caller_allocation_flags_, caller_.outputs_to_allocate.begin());
  }

  // Lets the operations of the function use the addresses that they have cached in its last call, if all of them are
  // the same again, as in a loop. Must be called when the arguments are bound. Another context may have got new weights
  // since its last call, so its operations always look up their addresses.
  void reuse_cached_addresses(const IR::SerializedFunction& function) {
    if (&callee_ != &caller_) return;
    ContextState& state = *callee_.state;
    if (state.last_graph_calls.size() <= function.index) state.last_graph_calls.resize(function.index + 1);
    LastGraphCall& last_call = state.last_graph_calls[function.index];
    const auto is_same = [](const velt_graph_argument_t& a, const velt_graph_argument_t& b) {
      return a.data_ptr == b.data_ptr && a.data_ptr_size == b.data_ptr_size;
    };
    // Binding the arguments has changed the version once. With further changes, other addresses are new, too.
    const bool are_only_arguments_new = state.newest_address_version == newest_version_before_call_ + 1;
    if (are_only_arguments_new && last_call.caller_version == caller_version_ &&
        std::ranges::equal(last_call.arguments, callee_.bound_arguments, is_same)) {
      state.address_version = last_call.function_version;
    } else {
      last_call.arguments.assign(callee_.bound_arguments.begin(), callee_.bound_arguments.end());
      last_call.caller_version = caller_version_;
      last_call.function_version = state.address_version;
    }
    function_version_ = state.address_version;
  }

 private:
  GraphInternal &caller_, &callee_;
  uint32_t previous_argument_type_;
  std::span<velt_graph_argument_t> previous_arguments_;
  bool was_called_by_graph_;
  uint64_t caller_version_, newest_version_before_call_;
  uint64_t function_version_ = 0;            // 0 if the addresses aren't reused
  small_vector<uint8_t, 16> caller_allocation_flags_;
};

}  // namespace

int execute_subgraph_in_order_op(const OpCall& call) {
  return GraphExecute(writable_context(call), op_params<subgraph_params>(call).subgraph);
}

// Executes one of two branches. Branches access the inputs and outputs of the conditional directly, so no tensors are
// copied.
int execute_subgraph_cond_op(const OpCall& call) {
  const cond_params& params = op_params<cond_params>(call);
  const auto* const predicate = static_cast<const uint8_t*>(get_tensor_data(call.context, call.input()));
  if (!predicate || get_tensor_byte_size(call.context, call.input()) < 1) return -1;
  const uint32_t branch = *predicate == 1 ? params.then_branch : params.else_branch;
  return GraphExecute(writable_context(call), branch);
}

// Does the same as `allocate_results_outside_partition`, for a single block of the partition.
static int allocate_block_results_outside_partition(GraphInternal& context, uint32_t partition, uint32_t block) {
  // The enclosing partitions have lower indices.
  const auto is_outside = [&](IR::TensorId id) { return get_storage_root(context, id).subgraph < partition; };
  const auto [begin, end] = context.subgraphs[block].operations();
  for (const IR::SerializedOperationV3& op : context.operations.subspan(begin, end - begin)) {
    if (!std::ranges::any_of(get_op_outputs(context, op), is_outside)) continue;
    if (ensure_output_capacity(context, op) != 0) return -1;
  }
  return 0;
}

// Allocates memory for tensors that a partition writes, but that belong to an outer partition, such as the results of a
// branch. Their sizes were unknown when the outer partition was planned, so their memory may be too small. A partition
// is a subgraph whose memory is planned at run time. The subgraphs nested in subgraph n have the indices n + 1 to
// `last_nested`. They are blocks of the partition, or partitions themselves. Skips nested partitions: they call this
// function when they are planned, and until then have the sizes of the last execution. Returns 0, or -1 if an
// allocation fails.
static int allocate_results_outside_partition(GraphInternal& context, uint32_t partition) {
  const uint32_t last_block = context.subgraphs[partition].last_nested;
  uint32_t block = partition;
  while (block <= last_block) {
    const bool is_nested_partition = block != partition && !context.subgraphs[block].is_control_flow_body;
    if (is_nested_partition) {
      block = context.subgraphs[block].last_nested + 1;
      continue;
    }
    if (allocate_block_results_outside_partition(context, partition, block) != 0) return -1;
    ++block;
  }
  return 0;
}

// Deduces the shapes in a partition (a subgraph whose shapes depend on computed values), and allocates its memory.
// Another operation then executes the partition.
int execute_subgraph_dynamic_planning_op(const OpCall& call) {
  GraphInternal& context = writable_context(call);
  const uint32_t subgraph = op_params<subgraph_params>(call).subgraph;
  const auto fail = [&](const char* action) {
    return call.fail(error, "subgraph planning: failed to %s for subgraph %u\n", action, subgraph);
  };

  const DeductionResult deduction = deduce_shapes_before_planning(context, subgraph);
  if (deduction.result < 0) {
    const char* const failed_step = deduction.failed_in_execution ? "shape shape pass op" : "shape deduction";
    call.fail(error, "subgraph planning: failed to execute %s for subgraph %u on op %llu\n", failed_step, subgraph,
              static_cast<unsigned long long>(deduction.failed_op));
    return deduction.result;
  }

  // If the partition is executed in a loop, the memory plan of the last iteration usually still fits.
  const uint32_t workspace_owner = subgraph;
  if (!try_reuse_last_plan(context, subgraph, workspace_owner)) {
    const uint64_t workspace_size =
        plan_subgraph_workspace(context, subgraph, context.settings.workspace_planning_mode);
    if (workspace_size == IR::none) return fail("determine layout");
    // `allocate_subgraph_workspace` will store addresses in the tensors of the partition. A function's tensors store
    // either addresses or offsets (see `WorkspaceAddressState`), so all others must have addresses, too.
    resolve_workspace_addresses(context, get_subgraph_function(context, subgraph));
    if (allocate_subgraph_workspace(context, subgraph, workspace_size) != 0) return fail("allocate workspace");
  }
  if (allocate_function_outputs(context, subgraph) != 0) return fail("allocate outputs");
  // If some shapes are still unknown, each operation makes sure that its outputs have enough memory when it is
  // executed.
  if (deduction.is_incomplete) return 0;
  if (allocate_results_outside_partition(context, subgraph) != 0) return fail("make room for results");
  return 0;
}

namespace {

using CallArguments = small_vector<velt_graph_argument_t, 16>;

// Sets `arguments` to the caller's tensors: first the results, then the inputs. Results whose size is unknown get no
// data, so that the callee allocates them. Returns false if any other tensor has no data or an unknown size.
bool load_call_arguments(const OpCall& call, CallArguments& arguments) {
  const GraphInternal& caller = call.context;
  for (const IR::TensorId id : get_op_operands(caller, call.op)) {
    const IR::SerializedTensor& tensor = get_tensor(caller, id);
    const int64_t byte_size = get_tensor_byte_size(caller, tensor);
    const bool is_result = arguments.size() < call.output_count();
    const bool has_unknown_size = byte_size < 0;
    if (is_result && has_unknown_size) {
      arguments.push_back({.data_ptr = nullptr, .data_ptr_size = 0});
      continue;
    }
    void* const data = get_tensor_data(caller, tensor);
    if (!data || has_unknown_size) return false;
    arguments.push_back({.data_ptr = data, .data_ptr_size = static_cast<size_t>(byte_size)});
  }
  return true;
}

// Executes the called function. Sets the data of arguments that the function has allocated. Returns 0 on success.
int execute_callee(const OpCall& call, const Callee& callee, CallArguments& arguments) {
  GraphInternal& context = *callee.context;
  const IR::SerializedFunction& function = *callee.function;
  if (context.weights_size_needed && !context.data_section.data())
    return report_error(context, "%s has no weights. Please use VELTGraphContextSetWeights on its context first.",
                        get_function_name(context, function));
  // Saves the arguments and settings of `context`, and which outputs the caller still has to allocate. Both are
  // overwritten below, and restored when this function returns.
  ScopedCallState saved_state(writable_context(call), context);
  if (const int result = set_args(context, {arguments.data(), arguments.size()}, function, Caller::graph))
    return result;
  if (!context.shape_sources[function.index])
    return report_error(context, "Dynamic input shapes were not set before calling %s",
                        get_function_name(context, function));
  if (grow_workspace(context, function) != 0) return -1;
  saved_state.reuse_cached_addresses(function);
  return GraphExecute(context, function.top_subgraph);
}

}  // namespace

// Executes a function of the program. The function writes its results directly to the caller's tensors. If the size of
// a result is only known after the call, the function allocates the result, and the caller takes over the memory. If
// the result is an output of the caller, it is copied instead.
int execute_call_op(const OpCall& call) {
  GraphInternal& caller = writable_context(call);
  const Callee callee = find_callee(caller, call.op);
  if (!callee.function) return -1;

  CallArguments arguments;
  if (!load_call_arguments(call, arguments)) return -1;
  const CallArguments arguments_before_call = arguments;
  if (const int result = execute_callee(call, callee, arguments)) return result;
  copy_callee_shapes(caller, call.op, callee);
  for (size_t i = 0; i < call.output_count(); ++i) {
    const bool was_allocated_by_callee = !arguments_before_call[i].data_ptr;
    if (was_allocated_by_callee && adopt_callee_result(caller, call.output(i), arguments[i]) != 0) return -1;
  }
  return 0;
}

}  // namespace velt
