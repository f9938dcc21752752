// Kernels that run other kernels, and the one that computes the shape of a tensor.
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/lookup.h"
#include "ops/control/control_exec.h"
#include "ops/data_movement/records.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// An operation can only run what is nested in its own subgraph, so that nothing runs itself; and never while shapes are
// still being deduced.
bool is_nested(const Operands& operands, uint32_t subgraph) {
  return !operands.op.shape_pass && subgraph > operands.subgraph &&
         subgraph <= operands.graph.subgraphs[operands.subgraph].last_nested;
}

// A subgraph is run by one operation. If several could do so, and inside it again, a few blocks would run for ever.
bool runs_alone(const Operands& operands, uint32_t subgraph) {
  return is_nested(operands, subgraph) &&
         (!operands.executed_subgraphs || !std::exchange((*operands.executed_subgraphs)[subgraph], uint8_t{1}));
}

// A part that is planned while the function runs, for which some size is open, has memory of its own; the blocks of a
// conditional or a loop lie in that of the subgraph around them, and move with it.
bool has_own_memory(const Operands& operands, uint32_t subgraph) {
  return is_nested(operands, subgraph) && !operands.graph.subgraphs[subgraph].is_control_flow_body &&
         get_subgraph_function(operands.graph, subgraph).has_dynamic_sizes();
}
bool is_block(const Operands& operands, uint32_t subgraph) {
  return runs_alone(operands, subgraph) && operands.graph.subgraphs[subgraph].is_control_flow_body;
}

// Where the blocks of an operation are planned: bytes that are placed with the other tensors of a subgraph.
bool is_block_workspace(const Operands& operands, const IR::SerializedTensor& tensor, uint32_t subgraph) {
  return operands.type_of(tensor) == 1 && tensor.id.storage() == IR::Storage::workspace &&
         tensor.rank == 1 && tensor.layout == IR::Layout::plain && tensor.subgraph == subgraph;
}

bool is_flag(const Operands& operands, const IR::SerializedTensor& tensor) {
  return !operands.is_static(tensor) || operands.extent_bytes(tensor) >= 1;
}

// A loop's variable and its first value lie around the blocks. Its next value lies in the body, or where the variable
// does: nobody else makes room for it. Their copies go by strides.
bool has_room_for_variable(const Operands& operands, const while_params& loop, uint32_t i) {
  const auto is_around = [&](const IR::SerializedTensor& memory) {
    return memory.id.storage() != IR::Storage::workspace || memory.subgraph <= operands.subgraph;
  };
  const IR::SerializedTensor &variable = get_storage_root(operands.graph, operands.output(loop.variable_index(i)).id),
                             &next = get_storage_root(operands.graph, operands.output(loop.body_result_index(i)).id);
  const auto lies_in_groups = [&](const IR::SerializedTensor& tensor) {
    return resolve_mutable_version(operands.graph, tensor).layout >= IR::Layout::interleaved;
  };
  if (lies_in_groups(operands.output(loop.variable_index(i))) ||
      lies_in_groups(operands.output(loop.body_result_index(i))) || lies_in_groups(operands.input(i)))
    return false;
  const bool is_in_body = next.subgraph >= loop.body_block &&
                          next.subgraph <= operands.graph.subgraphs[loop.body_block].last_nested;
  return is_around(variable) && is_around(get_storage_root(operands.graph, operands.input(i).id)) &&
         (next.id.storage() != IR::Storage::workspace || is_in_body || &next == &variable);
}

}  // namespace

bool verify(const subgraph_params& record, const Operands& operands) {
  return operands.op.kernel_id == KERNEL_SUBGRAPH_IN_ORDER ? runs_alone(operands, record.subgraph)
                                                           : has_own_memory(operands, record.subgraph);
}

bool verify(const cond_params& record, const Operands& operands) {
  return is_block(operands, record.then_branch) && is_block(operands, record.else_branch) &&
         is_block_workspace(operands, operands.output(operands.output_count() - 1), operands.subgraph) &&
         is_flag(operands, operands.input());
}

bool verify(const while_params& record, const Operands& operands) {
  const uint64_t variables = record.variable_count;
  if (operands.output_count() < 2 * variables + 2 || operands.input_count() < variables) return false;
  if (!is_block(operands, record.cond_block) || !is_block(operands, record.body_block)) return false;
  const Operands inside_own{operands.graph, operands.op, record.own_subgraph, nullptr};
  if (record.own_subgraph != while_params::none &&
      !(has_own_memory(operands, record.own_subgraph) && is_nested(inside_own, record.cond_block) &&
        is_nested(inside_own, record.body_block)))
    return false;
  for (uint32_t i = 0; i < variables; ++i)
    if (!has_room_for_variable(operands, record, i)) return false;
  return is_flag(operands, operands.output(record.flag_index())) &&
         is_block_workspace(operands, operands.output(record.workspace_index()),
                            record.own_subgraph == while_params::none ? operands.subgraph : record.own_subgraph);
}

bool verify(const call_params& record, const Operands& operands) {
  const uint64_t room = operands.op.param_size - sizeof record;
  if (operands.op.shape_pass || record.name_length == 0 || record.name_length >= room ||
      record.name()[record.name_length] != 0)
    return false;
  const GraphView& graph = operands.graph;
  const IR::SerializedFunction* callee = find_function(graph, record.name());
  if (!callee || callee->output_count != operands.output_count() || callee->input_count > operands.input_count())
    return false;
  for (uint64_t i = 0; i < callee->output_count + callee->input_count; ++i) {
    const IR::SerializedTensor& argument = graph.tensors[callee->first_tensor + i];
    const bool is_state = argument.id.storage() == IR::Storage::user_in_out;       // the function changes it
    const bool is_constant = get_storage_root(operands.graph, operands[i].id).id.storage() == IR::Storage::constant;
    if (argument.rank != operands[i].rank || (is_state && is_constant)) return false;
  }
  operands.calls->push_back({graph.subgraphs[operands.subgraph].function, callee->index});
  return true;
}

namespace {

// A part of the function that is planned while it runs. Until then its shapes are open.
int deduce_in_order_shapes(const ShapeCall& call) { return call.executing ? 0 : 2; }

int execute_misc_shape_op(const OpCall& call) {
  auto* sizes = static_cast<int32_t*>(get_tensor_data(call.context, call.output()));
  if (!sizes || get_tensor_byte_size(call.context, call.output()) < int64_t{4} * call.input().rank) return -1;
  const int64_t* const measured = get_tensor_sizes(call.context, call.input());
  std::transform(measured, measured + call.input().rank, sizes, size_value);
  return 0;
}

int do_nothing(const OpCall&) { return 0; }
int leave_shapes(const ShapeCall&) { return 0; }

constexpr KernelRow rows[] = {
    kernel_without_params(named<KERNEL_MISC_SHAPE>, 1, 1, execute_misc_shape_op),
    reads_interleaved(kernel<subgraph_params>(named<KERNEL_SUBGRAPH_IN_ORDER>, 0, 0, execute_subgraph_in_order_op,
                                              deduce_in_order_shapes)),
    reads_interleaved(
        kernel<cond_params>(named<KERNEL_SUBGRAPH_COND>, 1, 1, execute_subgraph_cond_op, deduce_cond_shapes)),
    reads_interleaved(
        kernel<while_params>(named<KERNEL_SUBGRAPH_WHILE>, 2, 0, execute_subgraph_while_op, deduce_while_shapes)),
    reads_interleaved(kernel<subgraph_params>(named<KERNEL_SUBGRAPH_DYNAMIC_PLANNING>, 0, 0,
                                              execute_subgraph_dynamic_planning_op, leave_shapes)),
    reads_interleaved(kernel<call_params>(named<KERNEL_CALL>, 0, 0, execute_call_op, deduce_call_shapes)),
    kernel_without_params(named<KERNEL_SUBGRAPH_OUTPUTS_SINK>, 0, 0, do_nothing, leave_shapes),
};

}  // namespace

extern const std::span<const KernelRow> control_kernels = rows;

}  // namespace velt
