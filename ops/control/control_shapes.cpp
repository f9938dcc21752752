#include "foundation/small_vector.h"
#include "graph/ir/control_flow.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

// Marks the sizes of the outputs as unknown, so that none remain from the last deduction.
void reset_output_sizes(const ShapeCall& call) {
  for (size_t i = 0; i < call.op.output_count; ++i) {
    // In graphs of older versions, a result may be a view of another tensor, and needs a size.
    if (call.output(i).id.storage() == IR::Storage::view) continue;
    SizeWriter sizes = call.output_sizes(i);
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set_if_dynamic(k, IR::dynamic_size);
  }
}

}  // namespace

// The variables and the results of the body initially have the shapes of the initial values.
int deduce_while_shapes(const ShapeCall& call) {
  if (call.is_executing) return 0;                  // the blocks deduce their shapes when they run
  const while_params& loop = op_params<while_params>(call);
  for (uint32_t i = 0; i < 2 * loop.variable_count; ++i)
    propagate_dynamic_sizes(call.context, call.input(i % loop.variable_count), call.output(i));
  return std::max(rededuce_subgraph_shapes(call.context, loop.cond_block).result,
                  rededuce_subgraph_shapes(call.context, loop.body_block).result);
}

// If the branches have results of different sizes, the sizes are only known after one of them has run. Until then, the
// larger ones are used, so that the memory suffices for both.
int deduce_cond_shapes(const ShapeCall& call) {
  if (call.is_executing) return 0;                  // the branch deduces its shapes when it runs
  const cond_params& record = op_params<cond_params>(call);
  reset_output_sizes(call);
  const int then_branch = rededuce_subgraph_shapes(call.context, record.then_branch).result;
  small_vector<std::array<int64_t, max_rank>, 8> then_sizes(call.op.output_count);
  for (size_t i = 0; i < then_sizes.size(); ++i)
    std::copy_n(get_tensor_sizes(call.context, call.output(i)), call.output(i).rank, then_sizes[i].begin());
  reset_output_sizes(call);
  const int else_branch = rededuce_subgraph_shapes(call.context, record.else_branch).result;

  bool has_difference = false;
  SizeChoice choice = SizeChoice::largest;
  for (size_t i = 0; i < then_sizes.size(); ++i) {
    SizeWriter sizes = call.output_sizes(i);
    for (size_t k = 0; k < sizes.rank(); ++k) {
      const int64_t a = then_sizes[i][k], b = sizes[k];
      if (a == b || !sizes.is_dynamic(k)) continue;
      if (!has_difference) choice = call.choose_size();
      has_difference = true;
      const int64_t largest = a < 0 || b < 0 ? IR::dynamic_size : std::max(a, b);
      sizes.force_size(k, choice == SizeChoice::largest ? largest : choice == SizeChoice::first ? a : b);
    }
  }
  return std::max({then_branch, else_branch, int{has_difference}});
}

// Deduces the shapes of the results in the context of the called function.
int deduce_call_shapes(const ShapeCall& call) {
  const Callee callee = find_callee(call.context, call.op);
  if (!callee.function) return -1;
  const size_t outputs = callee.function->output_count, count = outputs + callee.function->input_count;
  const auto inputs = get_op_operands(call.context, call.op).subspan(outputs, count - outputs);
  if (std::ranges::any_of(inputs, [&](IR::TensorId id) {
        return has_unknown_size(call.context, get_tensor(call.context, id));
      })) {
    reset_output_sizes(call);
    return call.is_executing ? -1 : 2;
  }

  small_vector<std::array<uint64_t, max_rank>, 8> sizes(count);
  small_vector<velt_graph_shape_t, 8> shapes(count);
  for (size_t i = outputs; i < count; ++i) {
    const IR::SerializedTensor& operand = get_op_tensor(call.context, call.op, i);
    std::copy_n(get_tensor_sizes(call.context, operand), operand.rank, sizes[i].begin());
    shapes[i] = {operand.rank, sizes[i].data()};
  }
  // The call will replace these sizes, and need a new plan. The plan for sizes that a user has set may be too small.
  if (!call.is_executing) discard_workspace_plan(*callee.context, *callee.function);
  const ScopedAssignment may_not_run_scope(callee.context->state->may_not_run, call.is_uncertain);
  const ScopedAssignment choices_scope(callee.context->state->size_choices, call.context.state->size_choices);
  const int result = set_dynamic_shapes(*callee.context, *callee.function, {shapes.data(), count});
  if (result < 0) return -1;
  callee.context->shapes_supplied[callee.function->index] = shapes_from_calling_graph;
  // Sizes that are only known after the call may be smaller than estimated now, so no memory is allocated for them yet.
  if (call.is_executing && result > 0) reset_output_sizes(call);
  else copy_callee_shapes(call.context, call.op, callee, result == 0);
  return call.is_executing ? 0 : result;
}

void copy_callee_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, const Callee& callee,
                        bool are_final) {
  for (size_t i = 0; i < callee.function->output_count; ++i) {
    const int64_t* sizes =
        get_tensor_sizes(*callee.context, callee.context->tensors[callee.function->first_tensor + i]);
    SizeWriter output(context, get_op_tensor(context, op, i));
    for (size_t k = 0; k < output.rank(); ++k)
      output.set_if_dynamic(k, are_final || sizes[k] > 0 ? sizes[k] : IR::dynamic_size);
  }
}

}  // namespace velt
