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

int execute_reduce_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_reduce_params>(call);
  const CachedPlan<planned_reduction> planned(call, [&](planned_reduction& new_reduction) {
    view& output = new_reduction.args.output;
    view input;
    if (!load_valid_shapes(call, output, input)) return false;
    if (element_count(output) == 0) return true;
    for (size_t k = 0; k < input.rank && returns_indices(params.function); ++k)
      if (params.axes >> k & 1 && !can_hold_indices(output.data_type, input.size[k]))
        return call.fail(unsupported, index_type_too_small), false;
    const auto plan = plan_reduction_for_graph({params.function, params.axes, params.keep_dims != 0, params.epsilon,
                                                params.single_thread != 0, params.compute_type}, output, input);
    if (plan) new_reduction = *plan;
    return plan.has_value();
  });
  if (!planned) return -1;
  if (element_count(planned->args.output) == 0) return 0;
  if (!load_operand_pointers(call, {&planned->args.output, &planned->args.input})) return -1;
  planned->execute();
  return 0;
}

int execute_prefix_sum_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_prefix_sum_params>(call);
  view output, input;
  if (!load_valid_shapes(call, output, input) || !std::equal(input.size, input.size + input.rank, output.size))
    return -1;
  if (element_count(output) == 0) return 0;
  if (!load_operand_pointers(call, {&output, &input})) return -1;
  const running_sum_args args{params.axis, params.exclusive != 0, params.reverse != 0, params.single_thread != 0};
  return compute_running_sum(args, output, input) ? 0
                                                  : call.fail(unsupported, "VELT Prefix Sum: unsupported data type");
}

int reduce_runtime_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_reduce_params>(call);
  const QEF::shape input_shape = input_sizes(call);
  std::array<int64_t, QEF::shape::capacity> axes;
  size_t axis_count = 0;
  for (size_t k = 0; k < input_shape.rank; ++k)
    if (params.axes >> k & 1) axes[axis_count++] = static_cast<int64_t>(k);
  return infer_output_shape(call, QEF::shape_rules::reduce, input_shape, QEF::int_span(axes.data(), axis_count),
                            params.keep_dims != 0);
}

}  // namespace velt
