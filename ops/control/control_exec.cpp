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

// Whose bindings a call puts back as they were: the called function may run in the caller's own context.
class SavedBindings {
 public:
  SavedBindings(GraphInternal& caller, GraphInternal& callee)
      : caller_(caller),
        callee_(callee),
        argument_type_(callee.settings.argument_type),
        arguments_(callee.bound_arguments),
        was_called_(callee.memory->is_called),
        flags_(caller.outputs_to_allocate.begin(), caller.outputs_to_allocate.end()) {
    std::ranges::fill(caller.outputs_to_allocate, 0);
    callee.settings.argument_type = 0;
    callee.memory->is_called = true;
  }
  ~SavedBindings() {
    callee_.settings.argument_type = argument_type_;
    callee_.bound_arguments = arguments_;
    callee_.memory->is_called = was_called_;
    forget_places(callee_);
    std::ranges::copy(flags_, caller_.outputs_to_allocate.begin());
  }

 private:
  GraphInternal &caller_, &callee_;
  uint32_t argument_type_;
  std::span<velt_graph_argument_t> arguments_;
  bool was_called_;
  small_vector<uint8_t, 16> flags_;
};

}  // namespace

int execute_subgraph_in_order_op(const OpCall& call) {
  return GraphExecute(writable_context(call), op_params<subgraph_params>(call).subgraph);
}

// The branches read the conditional's inputs and write its outputs themselves.
int execute_subgraph_cond_op(const OpCall& call) {
  const cond_params& record = op_params<cond_params>(call);
  const void* predicate = get_tensor_data(call.context, call.input());
  if (!predicate || get_tensor_byte_size(call.context, call.input()) < 1) return -1;
  const bool holds = *static_cast<const uint8_t*>(predicate) == 1;
  return GraphExecute(writable_context(call), holds ? record.then_branch : record.else_branch);
}

// What a part writes outside of itself, such as the result of a branch, had no size yet when its place was planned.
// What is planned on its own within the part is asked by then: it still has the sizes of the last run.
static int make_room_for_results(GraphInternal& context, uint32_t part) {
  for (uint32_t block = part; block <= context.subgraphs[part].last_nested; ++block) {
    if (block != part && !context.subgraphs[block].is_control_flow_body) {
      block = context.subgraphs[block].last_nested;
      continue;
    }
    const auto [begin, end] = context.subgraphs[block].operations();
    const auto lies_outside = [&](IR::TensorId id) { return get_storage_root(context, id).subgraph < part; };
    for (const IR::SerializedOperationV3& op : context.operations.subspan(begin, end - begin))
      if (std::ranges::any_of(get_op_outputs(context, op), lies_outside) && make_room(context, op) != 0) return -1;
  }
  return 0;
}

int execute_subgraph_dynamic_planning_op(const OpCall& call) {
  GraphInternal& context = writable_context(call);
  const uint32_t subgraph = op_params<subgraph_params>(call).subgraph;
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  const auto fail = [&](const char* what) {
    return call.fail(error, "subgraph planning: failed to %s for subgraph %u\n", what, subgraph);
  };

  const Deduction deduced = deduce_ahead(context, subgraph);
  if (deduced.result < 0)
    return call.fail(error, "subgraph planning: failed to execute %s for subgraph %u on op %llu\n",
                     deduced.failed_running ? "shape shape pass op" : "shape deduction", subgraph,
                     static_cast<unsigned long long>(deduced.failed)),
           deduced.result;

  // In most iterations of a loop everything fits where it was before.
  if (!keep_last_plan(context, subgraph, subgraph)) {
    const uint64_t size = plan_subgraph_workspace(context, subgraph, context.settings.workspace_planning_mode);
    if (size == IR::none) return fail("determine layout");
    resolve_workspace_addresses(context, function);
    if (allocate_subgraph_workspace(context, subgraph, size) != 0) return fail("allocate workspace");
  }
  if (allocate_function_outputs(context, subgraph) != 0) return fail("allocate outputs");
  // Other parts make room as they run.
  return deduced.is_open || make_room_for_results(context, subgraph) == 0 ? 0 : fail("make room for results");
}

namespace {

int run_callee(const OpCall& call, const Callee& callee, std::span<velt_graph_argument_t> arguments) {
  if (callee.context->weights_size_needed && !callee.context->data_section.data())
    return refuse(*callee.context, "%s has no weights. Please use VELTGraphContextSetWeights on its context first.",
                  get_function_name(*callee.context, *callee.function));
  const SavedBindings saved(writable_context(call), *callee.context);
  if (const int result = set_args(*callee.context, arguments, *callee.function, false)) return result;
  if (!callee.context->shapes_supplied[callee.function->index])
    return refuse(*callee.context, "Dynamic input shapes were not set before calling %s",
                  get_function_name(*callee.context, *callee.function));
  if (grow_workspace(*callee.context, *callee.function) != 0) return -1;
  return GraphExecute(*callee.context, callee.function->top_subgraph);
}

}  // namespace

// The called function writes straight into the caller's tensors. Results whose sizes only it can tell lie in memory of
// its own.
int execute_call_op(const OpCall& call) {
  GraphInternal& caller = writable_context(call);
  const Callee callee = find_callee(caller, call.op);
  if (!callee.function) return -1;

  small_vector<velt_graph_argument_t, 16> arguments;
  for (const IR::TensorId id : get_op_operands(caller, call.op)) {
    const IR::SerializedTensor& tensor = get_tensor(caller, id);
    const int64_t bytes = get_tensor_byte_size(caller, tensor);
    const bool is_found = bytes < 0 && arguments.size() < call.output_count();
    void* data = is_found ? nullptr : get_tensor_data(caller, tensor);
    if (!is_found && (!data || bytes < 0)) return -1;
    arguments.push_back({data, is_found ? 0 : static_cast<size_t>(bytes)});
  }

  const auto given = arguments;
  if (const int result = run_callee(call, callee, {arguments.data(), arguments.size()})) return result;
  take_callee_shapes(caller, call.op, callee);
  for (size_t i = 0; i < call.output_count(); ++i)
    if (!given[i].data_ptr && adopt_result(caller, call.output(i), arguments[i]) != 0) return -1;
  return 0;
}

}  // namespace velt
