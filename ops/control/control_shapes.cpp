#include "foundation/small_vector.h"
#include "graph/ir/control_flow.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

// Sizes that nobody finds now must not stay as they were.
void forget_sizes(const ShapeCall& call) {
  for (size_t i = 0; i < call.op.output_count; ++i) {
    // Graphs from before may place a result inside another tensor, which needs some size then.
    if (call.output(i).id.storage() == IR::Storage::view) continue;
    OutputSizes sizes = call.sizes(i);
    for (size_t k = 0; k < sizes.rank(); ++k) sizes.set(k, IR::dynamic_size);
  }
}

}  // namespace

// Variables and results of the body begin with the shapes of the initial values.
int deduce_while_shapes(const ShapeCall& call) {
  if (call.executing) return 0;                  // the blocks find their sizes as they run
  const while_params& loop = op_params<while_params>(call);
  for (uint32_t i = 0; i < 2 * loop.variable_count; ++i)
    propagate_dynamic_sizes(call.context, call.input(i % loop.variable_count), call.output(i));
  return std::max(rededuce_subgraph_shapes(call.context, loop.cond_block).result,
                  rededuce_subgraph_shapes(call.context, loop.body_block).result);
}

// Where the branches give results of different sizes, the one that runs has to set them. Until then they are the larger
// ones, so that there is memory for both.
int deduce_cond_shapes(const ShapeCall& call) {
  if (call.executing) return 0;                  // the branch finds its sizes as it runs
  const cond_params& record = op_params<cond_params>(call);
  forget_sizes(call);
  const int then_branch = rededuce_subgraph_shapes(call.context, record.then_branch).result;
  small_vector<std::array<int64_t, max_rank>, 8> then_sizes(call.op.output_count);
  for (size_t i = 0; i < then_sizes.size(); ++i)
    std::copy_n(get_tensor_sizes(call.context, call.output(i)), call.output(i).rank, then_sizes[i].begin());
  forget_sizes(call);
  const int else_branch = rededuce_subgraph_shapes(call.context, record.else_branch).result;

  bool differ = false;
  SizeChoice choice = SizeChoice::largest;
  for (size_t i = 0; i < then_sizes.size(); ++i) {
    OutputSizes sizes = call.sizes(i);
    for (size_t k = 0; k < sizes.rank(); ++k) {
      const int64_t a = then_sizes[i][k], b = sizes[k];
      if (a == b || !sizes.is_unknown(k)) continue;
      if (!differ) choice = call.choose_size();
      differ = true;
      const int64_t largest = a < 0 || b < 0 ? IR::dynamic_size : std::max(a, b);
      sizes.force(k, choice == SizeChoice::largest ? largest : choice == SizeChoice::first ? a : b);
    }
  }
  return std::max({then_branch, else_branch, int{differ}});
}

// The called function deduces the shapes of its outputs in its own context.
int deduce_call_shapes(const ShapeCall& call) {
  const Callee callee = find_callee(call.context, call.op);
  if (!callee.function) return -1;
  const size_t outputs = callee.function->output_count, count = outputs + callee.function->input_count;
  const auto inputs = get_op_operands(call.context, call.op).subspan(outputs, count - outputs);
  if (std::ranges::any_of(inputs, [&](IR::TensorId id) {
        return has_unknown_size(call.context, get_tensor(call.context, id));
      })) {
    forget_sizes(call);
    return call.executing ? -1 : 2;
  }

  small_vector<std::array<uint64_t, max_rank>, 8> sizes(count);
  small_vector<velt_graph_shape_t, 8> shapes(count);
  for (size_t i = outputs; i < count; ++i) {
    const IR::SerializedTensor& operand = get_op_tensor(call.context, call.op, i);
    std::copy_n(get_tensor_sizes(call.context, operand), operand.rank, sizes[i].begin());
    shapes[i] = {operand.rank, sizes[i].data()};
  }
  // The run will forget these sizes and plan anew: what a user's sizes have left may need less.
  if (!call.executing) forget_workspace_plan(*callee.context, *callee.function);
  const Restored called_before(callee.context->memory->may_not_run, call.is_uncertain);
  const Restored chosen_before(callee.context->memory->choices, call.context.memory->choices);
  const int result = set_dynamic_shapes(*callee.context, *callee.function, {shapes.data(), count});
  if (result < 0) return -1;
  callee.context->shapes_supplied[callee.function->index] = shapes_from_graph;
  // Sizes that only its run settles may become smaller than they seem now: the caller's memory needs no room for them.
  if (call.executing && result > 0) forget_sizes(call);
  else take_callee_shapes(call.context, call.op, callee, result == 0);
  return call.executing ? 0 : result;
}

void take_callee_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, const Callee& callee,
                        bool are_final) {
  for (size_t i = 0; i < callee.function->output_count; ++i) {
    const int64_t* sizes =
        get_tensor_sizes(*callee.context, callee.context->tensors[callee.function->first_tensor + i]);
    OutputSizes output(context, get_op_tensor(context, op, i));
    for (size_t k = 0; k < output.rank(); ++k) output.set(k, are_final || sizes[k] > 0 ? sizes[k] : IR::dynamic_size);
  }
}

}  // namespace velt
