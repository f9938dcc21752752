#include "ops/reduction/reduction_exec.h"

#include "foundation/index_types.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/reduction/running_sum.h"
#include "ops/reduction/graph_reduction.h"
#include "ops/reduction/records.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {

// The output and the input with the sizes that they have now. False when one is unknown, or when the input has more
// elements than memory, since a few bytes could ask for endless work then.
static bool load_bounded(const OpCall& call, view& output, view& input) {
  return load_shapes(call, {&output, &input}) && holds_its_elements(input);
}

int execute_reduce_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_reduce_params>(call);
  const SizedPlan<sized_reduction> sized(call, [&](sized_reduction& made) {
    view& output = made.work.output;
    view input;
    if (!load_bounded(call, output, input)) return false;
    if (element_count(output) == 0) return true;
    for (size_t k = 0; k < input.rank && finds_position(record.function); ++k)
      if (record.axes >> k & 1 && !can_hold_indices(output.data_type, input.size[k]))
        return call.fail(unsupported, index_type_too_small), false;
    const auto found = size_reduction({record.function, record.axes, record.keep_dims != 0, record.epsilon,
                                       record.single_thread != 0, record.compute_type}, output, input);
    if (found) made = *found;
    return found.has_value();
  });
  if (!sized) return -1;
  if (element_count(sized->work.output) == 0) return 0;
  if (!find_data(call, {&sized->work.output, &sized->work.input})) return -1;
  sized->run();
  return 0;
}

int execute_prefix_sum_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_prefix_sum_params>(call);
  view output, input;
  if (!load_bounded(call, output, input) || !std::equal(input.size, input.size + input.rank, output.size)) return -1;
  if (element_count(output) == 0) return 0;
  if (!find_data(call, {&output, &input})) return -1;
  const running_sum work{record.axis, record.exclusive != 0, record.reverse != 0, record.single_thread != 0};
  return run_running_sum(work, output, input) ? 0 : call.fail(unsupported, "VELT Prefix Sum: unsupported data type");
}

int reduce_runtime_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_reduce_params>(call);
  const QEF::shape sizes = input_sizes(call);
  std::array<int64_t, QEF::shape::capacity> axes;
  size_t count = 0;
  for (size_t k = 0; k < sizes.rank; ++k)
    if (record.axes >> k & 1) axes[count++] = static_cast<int64_t>(k);
  return write_result(call, QEF::shape_rules::reduce, sizes, QEF::ints(axes.data(), count), record.keep_dims != 0);
}

}  // namespace velt
