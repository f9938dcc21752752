// Lists the functions that execute conditionals, loops, calls and partitions, and the operation `shape`. Checks the
// parameters of these operations, because graphs may be untrusted.
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_info.h"
#include "graph/ir/lookup.h"
#include "ops/control/control_exec.h"
#include "ops/data_movement/records.h"

#include <algorithm>

namespace velt {
namespace {

// Whether the subgraph is nested in the subgraph of the operation. Otherwise, a subgraph could execute itself. Also
// returns false for operations that are executed by shape deduction, which must not execute subgraphs.
bool is_nested_subgraph(const Operands& operands, uint32_t subgraph) {
  return !operands.op.shape_pass && subgraph > operands.subgraph &&
         subgraph <= operands.graph.subgraphs[operands.subgraph].last_nested;
}

// Marks the subgraph as executed by this operation. Returns false if the operation may not execute it, or if another
// operation already does. If several operations could execute the same nested subgraphs, the execution time could grow
// exponentially with the nesting.
bool try_claim_subgraph(const Operands& operands, uint32_t subgraph) {
  if (!is_nested_subgraph(operands, subgraph)) return false;
  if (!operands.executed_subgraphs) return true;
  uint8_t& is_executed = (*operands.executed_subgraphs)[subgraph];
  if (is_executed) return false;
  is_executed = 1;
  return true;
}

// Whether the subgraph is a partition with its own memory, planned at run time because of dynamic sizes. Branches and
// loop bodies use the memory of the enclosing subgraph instead.
bool is_separately_planned(const Operands& operands, uint32_t subgraph) {
  return is_nested_subgraph(operands, subgraph) && !operands.graph.subgraphs[subgraph].is_control_flow_body &&
         get_subgraph_function(operands.graph, subgraph).has_dynamic_sizes();
}
bool try_claim_body(const Operands& operands, uint32_t subgraph) {
  return try_claim_subgraph(operands, subgraph) && operands.graph.subgraphs[subgraph].is_control_flow_body;
}

// Whether the tensor can be the memory for the nested blocks of an operation: a vector of bytes in the workspace of
// `subgraph`.
bool is_block_workspace(const Operands& operands, const IR::SerializedTensor& tensor, uint32_t subgraph) {
  return operands.type_of(tensor) == untyped_bytes && tensor.id.storage() == IR::Storage::workspace &&
         tensor.rank == 1 && tensor.layout == IR::Layout::plain && tensor.subgraph == subgraph;
}

bool can_hold_bool(const Operands& operands, const IR::SerializedTensor& tensor) {
  return !operands.is_static(tensor) || operands.byte_size_or_zero(tensor) >= 1;
}

// Whether the loop could not copy the tensor, because it copies by strides.
bool is_interleaved(const Operands& operands, const IR::SerializedTensor& tensor) {
  return resolve_mutable_version(operands.graph, tensor).layout >= IR::Layout::interleaved;
}

// Whether the tensors of loop variable i are valid:
// - The variable and its initial value must be outside the blocks of the loop.
// - The next value must be inside the body, or share the memory of the variable. Otherwise no memory would be allocated
//   for it.
// - No tensor may have an interleaved layout, because the loop copies by strides.
bool is_valid_loop_variable(const Operands& operands, const while_params& loop, uint32_t i) {
  const IR::SerializedTensor& initial_value = operands.input(i);
  const IR::SerializedTensor& variable = operands.output(loop.variable_index(i));
  const IR::SerializedTensor& next_value = operands.output(loop.body_result_index(i));
  if (is_interleaved(operands, variable) || is_interleaved(operands, next_value) ||
      is_interleaved(operands, initial_value))
    return false;

  const IR::SerializedTensor& initial_value_root = get_storage_root(operands.graph, initial_value.id);
  const IR::SerializedTensor& variable_root = get_storage_root(operands.graph, variable.id);
  const IR::SerializedTensor& next_value_root = get_storage_root(operands.graph, next_value.id);
  const auto is_in_workspace = [](const IR::SerializedTensor& storage_root) {
    return storage_root.id.storage() == IR::Storage::workspace;
  };
  // The blocks of the loop are nested in the subgraph of the operation, so they have higher indices.
  const auto is_outside_blocks = [&](const IR::SerializedTensor& storage_root) {
    return !is_in_workspace(storage_root) || storage_root.subgraph <= operands.subgraph;
  };
  if (!is_outside_blocks(variable_root) || !is_outside_blocks(initial_value_root)) return false;

  const uint32_t last_subgraph_in_body = operands.graph.subgraphs[loop.body_block].last_nested;
  const bool is_next_value_in_body =
      next_value_root.subgraph >= loop.body_block && next_value_root.subgraph <= last_subgraph_in_body;
  const bool shares_memory_of_variable = &next_value_root == &variable_root;
  return !is_in_workspace(next_value_root) || is_next_value_in_body || shares_memory_of_variable;
}

// Whether a loop may have `loop.own_subgraph`: it must be a partition that contains the blocks of the loop.
bool is_valid_own_subgraph(const Operands& operands, const while_params& loop) {
  if (!is_separately_planned(operands, loop.own_subgraph)) return false;
  const Operands operands_in_own_subgraph = {
      .graph = operands.graph, .op = operands.op, .subgraph = loop.own_subgraph, .calls = nullptr};
  return is_nested_subgraph(operands_in_own_subgraph, loop.cond_block) &&
         is_nested_subgraph(operands_in_own_subgraph, loop.body_block);
}

}  // namespace

bool is_valid_operation(const subgraph_params& params, const Operands& operands) {
  const bool executes_subgraph = operands.op.kernel_id == KERNEL_SUBGRAPH_IN_ORDER;   // otherwise only plans it
  return executes_subgraph ? try_claim_subgraph(operands, params.subgraph)
                           : is_separately_planned(operands, params.subgraph);
}

bool is_valid_operation(const cond_params& params, const Operands& operands) {
  if (!try_claim_body(operands, params.then_branch) || !try_claim_body(operands, params.else_branch)) return false;
  const IR::SerializedTensor& predicate = operands.input();
  const IR::SerializedTensor& workspace = operands.output(operands.output_count() - 1);
  return is_block_workspace(operands, workspace, operands.subgraph) && can_hold_bool(operands, predicate);
}

// Checks the blocks and operands of a loop. `while_params` describes the order of the operands. Only one operation may
// execute a block, so `try_claim_body` marks the block as executed by this loop. If variables change their shapes, the
// blocks are in a subgraph of the loop, `own_subgraph`, whose memory is planned at run time.
bool is_valid_operation(const while_params& params, const Operands& operands) {
  // The outputs are the variables, the results of the body, the condition and the workspace.
  const uint64_t variable_count = params.variable_count;
  if (operands.output_count() < 2 * variable_count + 2 || operands.input_count() < variable_count) return false;
  if (!try_claim_body(operands, params.cond_block) || !try_claim_body(operands, params.body_block)) return false;
  const bool has_own_subgraph = params.own_subgraph != while_params::none;
  if (has_own_subgraph && !is_valid_own_subgraph(operands, params)) return false;
  for (uint32_t i = 0; i < variable_count; ++i)
    if (!is_valid_loop_variable(operands, params, i)) return false;
  if (!can_hold_bool(operands, operands.output(params.condition_index()))) return false;
  const uint32_t workspace_owner = has_own_subgraph ? params.own_subgraph : operands.subgraph;
  return is_block_workspace(operands, operands.output(params.workspace_index()), workspace_owner);
}

// Whether the called function exists, and its parameters match the operands. Adds the call to `operands.calls`, a list
// that is searched for recursion when all operations have been checked.
bool is_valid_operation(const call_params& params, const Operands& operands) {
  const bool is_executed_by_shape_deduction = operands.op.shape_pass;
  if (is_executed_by_shape_deduction) return false;        // it can't execute functions or blocks
  // The name follows the record, and must end with a NUL.
  const uint64_t name_capacity = operands.op.param_size - sizeof params;
  if (params.name_length == 0 || params.name_length >= name_capacity) return false;
  if (params.name()[params.name_length] != 0) return false;

  const GraphView& graph = operands.graph;
  const IR::SerializedFunction* const callee = find_function(graph, params.name());
  if (!callee) return false;
  if (callee->output_count != operands.output_count() || callee->input_count > operands.input_count()) return false;
  for (uint64_t i = 0; i < callee->output_count + callee->input_count; ++i) {
    const IR::SerializedTensor& parameter = graph.tensors[callee->first_tensor + i];
    const IR::SerializedTensor& argument = operands[i];
    if (parameter.rank != argument.rank) return false;
    // the function writes its states, so the caller can't pass constants for them
    const bool is_state = parameter.id.storage() == IR::Storage::user_in_out;
    const bool is_constant = get_storage_root(graph, argument.id).id.storage() == IR::Storage::constant;
    if (is_state && is_constant) return false;
  }
  const uint32_t caller_index = graph.subgraphs[operands.subgraph].function;
  operands.calls->push_back({.caller = caller_index, .callee = callee->index});
  return true;
}

namespace {

// The shapes in a partition are only known when it is executed.
int deduce_in_order_shapes(const ShapeCall& call) { return call.is_executing ? 0 : 2; }

int write_input_shape(const OpCall& call) {
  const size_t rank = call.input().rank;
  auto* const shape_values = static_cast<int32_t*>(get_tensor_data(call.context, call.output()));
  const auto needed_bytes = static_cast<int64_t>(rank * sizeof(int32_t));
  if (!shape_values || get_tensor_byte_size(call.context, call.output()) < needed_bytes) return -1;
  const int64_t* const input_sizes = get_tensor_sizes(call.context, call.input());
  std::transform(input_sizes, input_sizes + rank, shape_values, encode_size);
  return 0;
}

int do_nothing(const OpCall&) { return 0; }
int keep_shapes(const ShapeCall&) { return 0; }

constexpr KernelInfo control_kernel_table[] = {
    kernel_without_params(named<KERNEL_MISC_SHAPE>, {.min_inputs = 1}, write_input_shape),
    reads_interleaved(kernel<subgraph_params>(named<KERNEL_SUBGRAPH_IN_ORDER>, any_operand_count,
                                              execute_subgraph_in_order_op, deduce_in_order_shapes)),
    reads_interleaved(kernel<cond_params>(named<KERNEL_SUBGRAPH_COND>, {.min_inputs = 1}, execute_subgraph_cond_op,
                                          deduce_cond_shapes)),
    reads_interleaved(kernel<while_params>(named<KERNEL_SUBGRAPH_WHILE>, {.min_outputs = 2, .min_inputs = 0},
                                           execute_subgraph_while_op, deduce_while_shapes)),
    reads_interleaved(kernel<subgraph_params>(named<KERNEL_SUBGRAPH_DYNAMIC_PLANNING>, any_operand_count,
                                              execute_subgraph_dynamic_planning_op, keep_shapes)),
    reads_interleaved(kernel<call_params>(named<KERNEL_CALL>, any_operand_count, execute_call_op, deduce_call_shapes)),
    kernel_without_params(named<KERNEL_SUBGRAPH_OUTPUTS_SINK>, any_operand_count, do_nothing, keep_shapes),
};

}  // namespace

extern const std::span<const KernelInfo> control_kernels = control_kernel_table;

}  // namespace velt
