#include "foundation/small_vector.h"
#include "graph/ir/control_flow.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"
#include "ops/control/control_exec.h"

#include <algorithm>
#include <array>
#include <optional>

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

// The sizes of an operation's outputs.
using OutputSizes = small_vector<std::array<int64_t, max_rank>, 8>;

// Deduces the shapes in a branch of a conditional, and thereby the sizes of the conditional's outputs.
int deduce_branch_shapes(const ShapeCall& call, uint32_t branch) {
  mark_output_sizes_unknown(call);
  return rededuce_subgraph_shapes(call.context, branch).result;
}

OutputSizes copy_output_sizes(const ShapeCall& call) {
  OutputSizes sizes(call.op.output_count);
  for (size_t i = 0; i < sizes.size(); ++i)
    std::copy_n(get_tensor_sizes(call.context, call.output(i)), call.output(i).rank, sizes[i].begin());
  return sizes;
}

// Returns the size that is used until the execution if the branches return different sizes. A negative size is unknown.
int64_t choose_branch_size(AssumedSize assumption, int64_t then_size, int64_t else_size) {
  if (assumption == AssumedSize::first) return then_size;
  if (assumption == AssumedSize::second) return else_size;
  const bool is_any_unknown = then_size < 0 || else_size < 0;
  return is_any_unknown ? IR::dynamic_size : std::max(then_size, else_size);
}

// The branches of a conditional may return results of different sizes. `then_sizes` has the sizes that the `then`
// branch returns, and the outputs of `call` currently have those of the `else` branch. Where dynamic sizes differ, sets
// the size to an assumption about which branch will be executed: by default, the larger size (see `AssumedSize`). The
// execution sets the final sizes. Returns whether any dynamic sizes differ.
bool reconcile_branch_sizes(const ShapeCall& call, const OutputSizes& then_sizes) {
  std::optional<AssumedSize> assumption;            // the same one for all sizes
  for (size_t i = 0; i < then_sizes.size(); ++i) {
    SizeWriter sizes = call.output_sizes(i);
    for (size_t k = 0; k < sizes.rank(); ++k) {
      const int64_t then_size = then_sizes[i][k], else_size = sizes[k];
      if (then_size == else_size || !sizes.is_dynamic(k)) continue;
      if (!assumption) assumption = call.choose_assumed_size();
      sizes.set_size(k, choose_branch_size(*assumption, then_size, else_size));
    }
  }
  return assumption.has_value();
}

}  // namespace

// Deduces the shapes in the condition and the body of a loop. Initially, variables and results of the body have the
// shapes of the initial values. Only fails if both blocks fail: the shapes are deduced again when blocks are executed.
int deduce_while_shapes(const ShapeCall& call) {
  if (call.is_executing) return 0;                  // the shapes are deduced when the blocks are executed
  const while_params& loop = op_params<while_params>(call);
  for (uint32_t i = 0; i < loop.variable_count; ++i)
    propagate_dynamic_sizes(call.context, call.input(i), call.output(loop.variable_index(i)));
  for (uint32_t i = 0; i < loop.variable_count; ++i)
    propagate_dynamic_sizes(call.context, call.input(i), call.output(loop.body_result_index(i)));
  const int body_status = rededuce_subgraph_shapes(call.context, loop.body_block).result;
  const int condition_status = rededuce_subgraph_shapes(call.context, loop.cond_block).result;
  return std::max(condition_status, body_status);
}

// Deduces the shapes in both branches. If a result has a different size in each branch, the size is only known after
// the execution. Until then, the larger size is used, so that the memory suffices for either branch. Ignores failures
// in branches: their shapes are deduced again when they are executed.
int deduce_cond_shapes(const ShapeCall& call) {
  if (call.is_executing) return 0;                  // the shapes are deduced when the branch is executed
  const cond_params& params = op_params<cond_params>(call);
  const int then_status = deduce_branch_shapes(call, params.then_branch);
  const OutputSizes then_sizes = copy_output_sizes(call);
  const int else_status = deduce_branch_shapes(call, params.else_branch);
  const bool do_sizes_differ = reconcile_branch_sizes(call, then_sizes);
  const int size_status = do_sizes_differ ? 1 : 0;  // positive if sizes aren't final
  return std::max({then_status, else_status, size_status});
}

// Deduces the shapes of a call's results: sets the shapes of the inputs in the called function, and deduces the shapes
// in that function. This happens before the execution, and again when the call is about to be executed
// (`is_executing`). Before the execution, returns a positive number if the sizes aren't final, and keeps them as
// estimates. When the call is about to be executed, leaves such sizes unknown and returns 0, because the called
// function then allocates the results.
int deduce_call_shapes(const ShapeCall& call) {
  const Callee callee = find_callee(call.context, call.op);
  if (!callee.function) return -1;
  const size_t result_count = callee.function->output_count;
  const size_t argument_count = result_count + callee.function->input_count;

  // The shapes of the results come first, and stay empty. `argument_shapes` points to `argument_sizes`.
  small_vector<std::array<uint64_t, max_rank>, 8> argument_sizes(argument_count);
  small_vector<velt_graph_shape_t, 8> argument_shapes(argument_count);
  for (size_t i = result_count; i < argument_count; ++i) {
    const IR::SerializedTensor& input = get_op_tensor(call.context, call.op, i);
    if (has_unknown_size(call.context, input)) {
      mark_output_sizes_unknown(call);
      return call.is_executing ? -1 : shapes_incomplete;
    }
    std::copy_n(get_tensor_sizes(call.context, input), input.rank, argument_sizes[i].begin());
    argument_shapes[i] = {.rank = input.rank, .shape = argument_sizes[i].data()};
  }

  // Discard the memory plan of the called function: it may be too small for the sizes of this call.
  if (!call.is_executing) discard_workspace_plan(*callee.context, *callee.function);
  // If this call may be skipped, sizes that don't match aren't an error in the called function, but stay unknown
  // (`may_be_skipped`). If a size depends on the branch that will be taken, the called function assumes one of the
  // possible sizes in the same way as the caller (`size_assumptions`).
  const ScopedAssignment may_be_skipped_scope(callee.context->state->may_be_skipped, call.is_speculative);
  const ScopedAssignment assumptions_scope(callee.context->state->size_assumptions,
                                           call.context.state->size_assumptions);
  const ScopedAssignment caller_scope(callee.context->state->called_by_graph, true);
  const int status = set_dynamic_shapes(*callee.context, *callee.function, {argument_shapes.data(), argument_count});
  if (status < 0) return -1;
  callee.context->shape_sources[callee.function->index] = shapes_from_calling_graph;

  const bool are_shapes_final = status == 0;
  if (!call.is_executing) {
    copy_callee_shapes(call.context, call.op, callee, are_shapes_final);
    return status;
  }
  // Sizes that aren't final are estimates, and may be smaller after the call. So no memory is allocated for the results
  // yet.
  if (are_shapes_final) copy_callee_shapes(call.context, call.op, callee);
  else mark_output_sizes_unknown(call);
  return 0;
}

void copy_callee_shapes(GraphInternal& context, const IR::SerializedOperationV3& op, const Callee& callee,
                        bool are_shapes_final) {
  for (size_t i = 0; i < callee.function->output_count; ++i) {
    const IR::SerializedTensor& result = callee.context->tensors[callee.function->first_tensor + i];
    const int64_t* const result_sizes = get_tensor_sizes(*callee.context, result);
    SizeWriter output_sizes(context, get_op_tensor(context, op, i));
    for (size_t k = 0; k < output_sizes.rank(); ++k) {
      const bool is_known = are_shapes_final || result_sizes[k] > 0;
      output_sizes.set_if_dynamic(k, is_known ? result_sizes[k] : IR::dynamic_size);
    }
  }
}

}  // namespace velt
