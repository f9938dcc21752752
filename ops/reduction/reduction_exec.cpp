#include "ops/reduction/reduction_exec.h"

#include "graph/runtime/shape_routines.h"
#include "kernels/reduction/running_sum.h"
#include "ops/reduction/graph_reduction.h"
#include "ops/reduction/records.h"
#include "qef/shape_rules.h"

#include <algorithm>

namespace velt {
namespace {

struct operand_views { view output, input; };

// The shapes that the operands have now. Nothing when one is unknown, or when the input has more elements than memory,
// since a few bytes could ask for endless work then.
std::optional<operand_views> load_shapes(const OpCall& call) {
  if (has_unknown_size(call.context, call.output()) || has_unknown_size(call.context, call.input()))
    return std::nullopt;
  const operand_views views{make_tensor_shape_view(call.context, call.output()),
                            make_tensor_shape_view(call.context, call.input())};
  return holds_its_elements(views.input) ? std::optional(views) : std::nullopt;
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
    const std::optional<operand_views> views = load_shapes(call);
    if (!views) return false;
    made.work.output = views->output;
    if (element_count(views->output) == 0) return true;
    const auto found = size_reduction({record.function, record.axes, record.keep_dims != 0, record.epsilon,
                                       record.single_thread != 0, record.compute_type}, views->output, views->input);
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
  std::optional<operand_views> views = load_shapes(call);
  if (!views || !std::equal(views->input.size, views->input.size + views->input.rank, views->output.size)) return -1;
  if (element_count(views->output) == 0) return 0;
  if (!find_data(call, views->input, views->output.data, views->input.data)) return -1;
  const running_sum work{record.axis, record.exclusive != 0, record.reverse != 0, record.single_thread != 0};
  return run_running_sum(work, views->output, views->input) ? 0
                                                            : call.fail(2, "VELT Prefix Sum: unsupported data type");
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
