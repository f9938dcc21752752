#include "ops/reduction/reduction_exec.h"

#include "foundation/index_types.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/reduction/running_sum.h"
#include "ops/reduction/graph_reduction.h"
#include "ops/reduction/records.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {

// Loads the current shapes of the output and the input. Returns false if a shape is unknown, or if the memory of the
// input is too small for its elements. With strides of 0, a few bytes could stand for a huge tensor, whose reduction
// would take years.
static bool load_valid_shapes(const OpCall& call, view& output, view& input) {
  return load_operand_shapes(call, {&output, &input}) && has_memory_for_all_elements(input);
}

// Plans a reduction for the current shapes of its operands. If the output has no elements, only sets the shape of the
// output. Returns false if the operation can't be executed, and logs an error if indices don't fit into the output.
static bool plan_reduce_op(const OpCall& call, planned_reduction& planned) {
  const auto& params = op_params<velt_graph_reduce_params>(call);
  view& output = planned.args.output;
  view input;
  if (!load_valid_shapes(call, output, input)) return false;
  if (element_count(output) == 0) return true;
  for (size_t k = 0; k < input.rank && returns_indices(params.function); ++k) {
    const bool is_reduced = params.axes >> k & 1;
    if (is_reduced && !can_hold_indices(output.data_type, input.size[k])) {
      call.fail(unsupported, index_type_too_small);
      return false;
    }
  }
  const size_t max_threads = thread_limit(params.single_thread);
  const graph_reduction reduction = {
      .function = params.function,
      .axes = params.axes,
      .keep_dims = params.keep_dims != 0,
      .epsilon = params.epsilon,
      .threads = max_threads,
      .compute_type = params.compute_type};
  const std::optional<planned_reduction> new_plan = plan_reduction_for_graph(reduction, output, input);
  if (!new_plan) return false;
  planned = *new_plan;
  return true;
}

int execute_reduce_op(const OpCall& call) {
  const CachedPlan<planned_reduction> planned(
      call, [&](planned_reduction& new_reduction) { return plan_reduce_op(call, new_reduction); });
  if (!planned) return -1;
  if (element_count(planned->args.output) == 0) return 0;
  if (!load_operand_pointers(call, {&planned->args.output, &planned->args.input})) return -1;
  planned->execute();
  return 0;
}

int execute_prefix_sum_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_prefix_sum_params>(call);
  view output, input;
  if (!load_valid_shapes(call, output, input)) return -1;
  if (!std::equal(input.size, input.size + input.rank, output.size)) return -1;
  if (element_count(output) == 0) return 0;
  if (!load_operand_pointers(call, {&output, &input})) return -1;
  const size_t max_threads = thread_limit(params.single_thread);
  const running_sum_args args = {
      .axis = params.axis,
      .exclusive = params.exclusive != 0,
      .reverse = params.reverse != 0,
      .threads = max_threads};
  if (!compute_running_sum(args, output, input))
    return call.fail(unsupported, "VELT Prefix Sum: unsupported data type");
  return 0;
}

// Infers the shape of a reduction's output when the graph runs. Bit k of `params.axes` is set if axis k is reduced.
int reduce_runtime_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_reduce_params>(call);
  const QEF::shape input_shape = input_sizes(call);
  std::array<int64_t, QEF::shape::capacity> reduced_axes;
  size_t reduced_count = 0;
  for (size_t k = 0; k < input_shape.rank; ++k) {
    const bool is_reduced = params.axes >> k & 1;
    if (!is_reduced) continue;
    reduced_axes[reduced_count] = static_cast<int64_t>(k);
    ++reduced_count;
  }
  return infer_output_shape(call, QEF::shape_rules::reduce, input_shape,
                            QEF::int_span(reduced_axes.data(), reduced_count), params.keep_dims != 0);
}

}  // namespace velt
