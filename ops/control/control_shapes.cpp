#include "foundation/small_vector.h"
#include "graph/ir/control_flow.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

// Marks the sizes of all outputs as unknown. Otherwise, sizes from the last deduction could remain.
void mark_output_sizes_unknown(const ShapeCall& call) {
  for (size_t i = 0; i < call.op.output_count; ++i) {
    // In graphs of older versions, an output may be a view of another tensor, whose sizes must stay.
    if (call.output(i).id.storage() == IR::Storage::view) continue;
    SizeWriter sizes = call.output_sizes(i);
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, IR::dynamic_size);
  }
}

}  // namespace

// Deduces the shapes in the condition and the body of a loop. Initially, variables and results of the body have the
// shapes of the initial values.
int deduce_while_shapes(const ShapeCall& call) {
  if (call.is_executing) return 0;                  // the shapes are deduced when the blocks are executed
  const while_params& loop = op_params<while_params>(call);
  for (uint32_t i = 0; i < 2 * loop.variable_count; ++i)
    propagate_dynamic_sizes(call.context, call.input(i % loop.variable_count), call.output(i));
  return std::max(rededuce_subgraph_shapes(call.context, loop.cond_block).result,
                  rededuce_subgraph_shapes(call.context, loop.body_block).result);
}

// Deduces the shapes in both branches. If a result has a different size in each branch, the size is only known after
// the execution. Until then, the larger size is used, so that the memory suffices for either branch.
int deduce_cond_shapes(const ShapeCall& call) {
  if (call.is_executing) return 0;                  // the shapes are deduced when the branch is executed
  const cond_params& params = op_params<cond_params>(call);
  mark_output_sizes_unknown(call);
  const int then_status = rededuce_subgraph_shapes(call.context, params.then_branch).result;
  small_vector<std::array<int64_t, max_rank>, 8> then_sizes(call.op.output_count);
  for (size_t i = 0; i < then_sizes.size(); ++i)
    std::copy_n(get_tensor_sizes(call.context, call.output(i)), call.output(i).rank, then_sizes[i].begin());
  mark_output_sizes_unknown(call);
  const int else_status = rededuce_subgraph_shapes(call.context, params.else_branch).result;

  bool any_size_differs = false;
  AssumedSize size_choice = AssumedSize::largest;
  for (size_t i = 0; i < then_sizes.size(); ++i) {
    SizeWriter sizes = call.output_sizes(i);
    for (size_t k = 0; k < sizes.rank(); ++k) {
      const int64_t then_size = then_sizes[i][k], else_size = sizes[k];
      if (then_size == else_size || !sizes.is_dynamic(k)) continue;
      if (!any_size_differs) size_choice = call.choose_assumed_size();
      any_size_differs = true;
      const int64_t larger_size = then_size < 0 || else_size < 0 ? IR::dynamic_size : std::max(then_size, else_size);
      sizes.set_size(k, size_choice == AssumedSize::largest ? larger_size
                        : size_choice == AssumedSize::first ? then_size
                                                            : else_size);
    }
  }
  return std::max({then_status, else_status, int{any_size_differs}});
}

// Deduces the shapes of a call's results, in the context of the called function.
int deduce_call_shapes(const ShapeCall& call) {
  const Callee callee = find_callee(call.context, call.op);
  if (!callee.function) return -1;
  const size_t output_count = callee.function->output_count,
               argument_count = output_count + callee.function->input_count;
  const auto inputs = get_op_operands(call.context, call.op).subspan(output_count, argument_count - output_count);
  if (std::ranges::any_of(inputs, [&](IR::TensorId id) {
        return has_unknown_size(call.context, get_tensor(call.context, id));
      })) {
    mark_output_sizes_unknown(call);
    return call.is_executing ? -1 : 2;
  }

  small_vector<std::array<uint64_t, max_rank>, 8> argument_sizes(argument_count);
  small_vector<velt_graph_shape_t, 8> argument_shapes(argument_count);
  for (size_t i = output_count; i < argument_count; ++i) {
    const IR::SerializedTensor& operand = get_op_tensor(call.context, call.op, i);
    std::copy_n(get_tensor_sizes(call.context, operand), operand.rank, argument_sizes[i].begin());
    argument_shapes[i] = {operand.rank, argument_sizes[i].data()};
  }
  // Discard the memory plan of the called function: it may be too small for the sizes of this call.
  if (!call.is_executing) discard_workspace_plan(*callee.context, *callee.function);
  const ScopedAssignment may_be_skipped_scope(callee.context->state->may_be_skipped, call.is_speculative);
  const ScopedAssignment choices_scope(callee.context->state->size_assumptions, call.context.state->size_assumptions);
  const int deduction_result =
      set_dynamic_shapes(*callee.context, *callee.function, {argument_shapes.data(), argument_count});
  if (deduction_result < 0) return -1;
  callee.context->shapes_supplied[callee.function->index] = shapes_from_calling_graph;
  // The sizes are estimates, and may be smaller after the call. So no memory is allocated for the results yet.
  if (call.is_executing && deduction_result > 0) mark_output_sizes_unknown(call);
  else copy_callee_shapes(call.context, call.op, callee, deduction_result == 0);
  return call.is_executing ? 0 : deduction_result;
}

void copy_callee_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, const Callee& callee,
                        bool are_shapes_final) {
  for (size_t i = 0; i < callee.function->output_count; ++i) {
    const int64_t* sizes =
        get_tensor_sizes(*callee.context, callee.context->tensors[callee.function->first_tensor + i]);
    SizeWriter output(context, get_op_tensor(context, op, i));
    for (size_t k = 0; k < output.rank(); ++k)
      output.set_if_dynamic(k, are_shapes_final || sizes[k] > 0 ? sizes[k] : IR::dynamic_size);
  }
}

}  // namespace velt
