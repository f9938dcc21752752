#include "ops/reduction/reduction_exec.h"

#include "graph/runtime/shape_routines.h"
#include "kernels/reduction/running_sum.h"
#include "ops/reduction/graph_reduction.h"
#include "ops/reduction/records.h"
#include "qef/shape_rules_layers.h"

#include <algorithm>

namespace velt {
namespace {

// The output and the input with the sizes that they have now. False when one is unknown, or when the input has more
// elements than memory, since a few bytes could ask for endless work then.
bool load_bounded(const OpCall& call, std::array<view, 2>& views) {
  return load_shapes(call, views) && holds_its_elements(views[1]);
}

// Only what has elements has data; an empty input is no failure.
bool find_data(const OpCall& call, const view& input, void*& to, void*& from) {
  const bool is_empty = element_count(input) == 0;
  to = call.data(0);
  from = is_empty ? nullptr : call.data(1);
  return to && (from || is_empty);
}

}  // namespace

int execute_reduce_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_reduce_params>(call);
  const SizedPlan<sized_reduction> sized(call, [&](sized_reduction& made) {
    std::array<view, 2> views;
    if (!load_bounded(call, views)) return false;
    made.work.output = views[0];
    if (element_count(views[0]) == 0) return true;
    const auto found = size_reduction({record.function, record.axes, record.keep_dims != 0, record.epsilon,
                                       record.single_thread != 0, record.compute_type}, views[0], views[1]);
    if (found) made = *found;
    return found.has_value();
  });
  if (!sized) return -1;
  if (element_count(sized->work.output) == 0) return 0;
  void *to, *from;
  if (!find_data(call, sized->work.input, to, from)) return -1;
  sized->run(to, from);
  return 0;
}

int execute_prefix_sum_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_prefix_sum_params>(call);
  std::array<view, 2> views;
  auto& [output, input] = views;
  if (!load_bounded(call, views) || !std::equal(input.size, input.size + input.rank, output.size)) return -1;
  if (element_count(output) == 0) return 0;
  if (!find_data(call, input, output.data, input.data)) return -1;
  const running_sum work{record.axis, record.exclusive != 0, record.reverse != 0, record.single_thread != 0};
  return run_running_sum(work, output, input) ? 0 : call.fail(2, "VELT Prefix Sum: unsupported data type");
}

int reduce_runtime_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_reduce_params>(call);
  const QEF::shape sizes = input_sizes(call);
  std::array<int64_t, QEF::shape::capacity> axes;
  size_t count = 0;
  for (size_t k = 0; k < sizes.rank; ++k)
    if (record.axes >> k & 1) axes[count++] = static_cast<int64_t>(k);
  QEF::shape result;
  const std::string verdict = QEF::shape_rules::reduce(sizes, {axes.data(), count}, record.keep_dims != 0, result);
  return write_sizes(call, verdict, result);
}

}  // namespace velt
