// Kernel rows of the operations that execute subgraphs, and of the one that computes the shape of a tensor.
#include "graph/ir/control_flow.h"
#include "graph/ir/kernel_row.h"
#include "graph/ir/lookup.h"
#include "ops/control/control_exec.h"
#include "ops/data_movement/records.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// Whether the subgraph is nested in the subgraph of the operation. Otherwise a subgraph could execute itself.
// Operations that shape deduction executes must not execute subgraphs.
bool is_nested(const Operands& operands, uint32_t subgraph) {
  return !operands.op.shape_pass && subgraph > operands.subgraph &&
         subgraph <= operands.graph.subgraphs[operands.subgraph].last_nested;
}

// Whether the operation may execute the subgraph, and no other operation does. Records this. If several operations
// could execute a subgraph, and others nested in it, a few blocks could take exponential time.
bool claim_subgraph(const Operands& operands, uint32_t subgraph) {
  return is_nested(operands, subgraph) &&
         (!operands.executed_subgraphs || !std::exchange((*operands.executed_subgraphs)[subgraph], uint8_t{1}));
}

// Whether the subgraph has memory of its own. This is the case for partitions that are planned at run time because of
// dynamic sizes. The blocks of conditionals and loops are in the memory of the subgraph around them.
bool has_own_memory(const Operands& operands, uint32_t subgraph) {
  return is_nested(operands, subgraph) && !operands.graph.subgraphs[subgraph].is_control_flow_body &&
         get_subgraph_function(operands.graph, subgraph).has_dynamic_sizes();
}
bool claim_block(const Operands& operands, uint32_t subgraph) {
  return claim_subgraph(operands, subgraph) && operands.graph.subgraphs[subgraph].is_control_flow_body;
}

// Whether the tensor can be the workspace of an operation's blocks: bytes in the workspace of the subgraph.
bool is_block_workspace(const Operands& operands, const IR::SerializedTensor& tensor, uint32_t subgraph) {
  return operands.type_of(tensor) == 1 && tensor.id.storage() == IR::Storage::workspace &&
         tensor.rank == 1 && tensor.layout == IR::Layout::plain && tensor.subgraph == subgraph;
}

bool is_flag(const Operands& operands, const IR::SerializedTensor& tensor) {
  return !operands.is_static(tensor) || operands.extent_bytes(tensor) >= 1;
}

// Whether the tensors of a loop variable are valid. The variable and its initial value must be outside of the blocks.
// Its next value must be in the body or have the same memory as the variable, since nothing else would allocate memory
// for it. Interleaved layouts aren't supported, because the copies use strides.
bool is_valid_variable(const Operands& operands, const while_params& loop, uint32_t i) {
  const auto is_outside_blocks = [&](const IR::SerializedTensor& memory) {
    return memory.id.storage() != IR::Storage::workspace || memory.subgraph <= operands.subgraph;
  };
  const IR::SerializedTensor &variable = get_storage_root(operands.graph, operands.output(loop.variable_index(i)).id),
                             &next = get_storage_root(operands.graph, operands.output(loop.body_result_index(i)).id);
  const auto is_interleaved = [&](const IR::SerializedTensor& tensor) {
    return resolve_mutable_version(operands.graph, tensor).layout >= IR::Layout::interleaved;
  };
  if (is_interleaved(operands.output(loop.variable_index(i))) ||
      is_interleaved(operands.output(loop.body_result_index(i))) || is_interleaved(operands.input(i)))
    return false;
  const bool is_in_body = next.subgraph >= loop.body_block &&
                          next.subgraph <= operands.graph.subgraphs[loop.body_block].last_nested;
  return is_outside_blocks(variable) && is_outside_blocks(get_storage_root(operands.graph, operands.input(i).id)) &&
         (next.id.storage() != IR::Storage::workspace || is_in_body || &next == &variable);
}

}  // namespace

bool verify(const subgraph_params& record, const Operands& operands) {
  return operands.op.kernel_id == KERNEL_SUBGRAPH_IN_ORDER ? claim_subgraph(operands, record.subgraph)
                                                           : has_own_memory(operands, record.subgraph);
}

bool verify(const cond_params& record, const Operands& operands) {
  return claim_block(operands, record.then_branch) && claim_block(operands, record.else_branch) &&
         is_block_workspace(operands, operands.output(operands.output_count() - 1), operands.subgraph) &&
         is_flag(operands, operands.input());
}

bool verify(const while_params& record, const Operands& operands) {
  const uint64_t variables = record.variable_count;
  if (operands.output_count() < 2 * variables + 2 || operands.input_count() < variables) return false;
  if (!claim_block(operands, record.cond_block) || !claim_block(operands, record.body_block)) return false;
  const Operands own_operands{operands.graph, operands.op, record.own_subgraph, nullptr};
  if (record.own_subgraph != while_params::none &&
      !(has_own_memory(operands, record.own_subgraph) && is_nested(own_operands, record.cond_block) &&
        is_nested(own_operands, record.body_block)))
    return false;
  for (uint32_t i = 0; i < variables; ++i)
    if (!is_valid_variable(operands, record, i)) return false;
  return is_flag(operands, operands.output(record.condition_index())) &&
         is_block_workspace(operands, operands.output(record.workspace_index()),
                            record.own_subgraph == while_params::none ? operands.subgraph : record.own_subgraph);
}

bool verify(const call_params& record, const Operands& operands) {
  const uint64_t available = operands.op.param_size - sizeof record;
  if (operands.op.shape_pass || record.name_length == 0 || record.name_length >= available ||
      record.name()[record.name_length] != 0)
    return false;
  const GraphView& graph = operands.graph;
  const IR::SerializedFunction* callee = find_function(graph, record.name());
  if (!callee || callee->output_count != operands.output_count() || callee->input_count > operands.input_count())
    return false;
  for (uint64_t i = 0; i < callee->output_count + callee->input_count; ++i) {
    const IR::SerializedTensor& argument = graph.tensors[callee->first_tensor + i];
    const bool is_state = argument.id.storage() == IR::Storage::user_in_out;       // the function writes it
    const bool is_constant = get_storage_root(operands.graph, operands[i].id).id.storage() == IR::Storage::constant;
    if (argument.rank != operands[i].rank || (is_state && is_constant)) return false;
  }
  operands.calls->push_back({graph.subgraphs[operands.subgraph].function, callee->index});
  return true;
}

namespace {

// The shapes of a partition that is planned at run time are unknown before it runs.
int deduce_in_order_shapes(const ShapeCall& call) { return call.is_executing ? 0 : 2; }

int execute_misc_shape_op(const OpCall& call) {
  auto* sizes = static_cast<int32_t*>(get_tensor_data(call.context, call.output()));
  if (!sizes || get_tensor_byte_size(call.context, call.output()) < int64_t{4} * call.input().rank) return -1;
  const int64_t* const input_sizes = get_tensor_sizes(call.context, call.input());
  std::transform(input_sizes, input_sizes + call.input().rank, sizes, encode_size);
  return 0;
}

int do_nothing(const OpCall&) { return 0; }
int keep_shapes(const ShapeCall&) { return 0; }

constexpr KernelRow rows[] = {
    kernel_without_params(named<KERNEL_MISC_SHAPE>, 1, 1, execute_misc_shape_op),
    reads_interleaved(kernel<subgraph_params>(named<KERNEL_SUBGRAPH_IN_ORDER>, 0, 0, execute_subgraph_in_order_op,
                                              deduce_in_order_shapes)),
    reads_interleaved(
        kernel<cond_params>(named<KERNEL_SUBGRAPH_COND>, 1, 1, execute_subgraph_cond_op, deduce_cond_shapes)),
    reads_interleaved(
        kernel<while_params>(named<KERNEL_SUBGRAPH_WHILE>, 2, 0, execute_subgraph_while_op, deduce_while_shapes)),
    reads_interleaved(kernel<subgraph_params>(named<KERNEL_SUBGRAPH_DYNAMIC_PLANNING>, 0, 0,
                                              execute_subgraph_dynamic_planning_op, keep_shapes)),
    reads_interleaved(kernel<call_params>(named<KERNEL_CALL>, 0, 0, execute_call_op, deduce_call_shapes)),
    kernel_without_params(named<KERNEL_SUBGRAPH_OUTPUTS_SINK>, 0, 0, do_nothing, keep_shapes),
};

}  // namespace

extern const std::span<const KernelRow> control_kernels = rows;

}  // namespace velt
