// Convolutions with a batch normalization behind them, an activation, or both: each thread changes the results that it
// has just computed. The planner has put the results of all into the same place, which tells that nobody else wants to
// see those in between.
#include "ops/activation/records.h"
#include "ops/convolution/conv_exec.h"
#include "ops/data_movement/arrange.h"
#include "ops/fused.h"
#include "ops/normalization/normalization_exec.h"

namespace velt {
namespace {

// Whether the operation changes these results where they lie.
bool works_on(const OpCall& call, const IR::SerializedTensor& results, const void* place) {
  return call.input_count() > 0 && call.input().id == results.id && call.data(0) == place;
}

// An activation of all elements that an operation of its own applies; code 0 for other operations.
VELTActivation read_activation(const OpCall& call) {
  if ((call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION &&
       call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC) || call.input_count() > 1)
    return {};
  const auto& record = op_params<velt_graph_activation_params>(call);
  return {record.function, record.alpha, record.beta, {}};
}

// Layers of known sizes have taken their activation when they were compiled. In half precision, results are rounded
// before it.
size_t run_with_activation(const OpCall& layer, const OpCall& next) {
  if (layer.op.kernel_id != KERNEL_CONV_VERSION_2_DYNAMIC ||
      get_tensor_data_type(layer.context, layer.output()) != VELTDataTypeFloat32)
    return 0;
  const VELTActivation activation = read_activation(next);
  const void* const place = activation.function != 0 ? layer.data(0) : nullptr;
  if (!place || !works_on(next, layer.output(), place)) return 0;
  return run_convolution(layer, {.activation = activation}) == 0 ? 2 : 0;
}

}  // namespace

size_t run_fused_convolution(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const auto follow = [&](size_t i) {
    return OpCall{call.context, behind[i], call.scratch};
  };
  if (behind.empty()) return 0;
  const OpCall normalization = follow(0);
  if (!is_batch_norm(behind[0].kernel_id)) return run_with_activation(call, normalization);
  const void* const place = call.data(0);
  if (!place || !works_on(normalization, call.output(), place)) return 0;
  std::optional<channel_normalization> how = read_batch_norm_in_place(normalization);
  if (!how) return 0;
  size_t done = 2;
  if (behind.size() > 1 && how->activation.function == 0 && works_on(follow(1), normalization.output(), place)) {
    how->activation = read_activation(follow(1));
    done += how->activation.function != 0;
  }
  return run_convolution(call, {.behind = &*how}) == 0 ? done : 0;
}

// A transposed layer is a convolution over an input with zeros between its elements. Nobody else reads these zeros, so
// they are neither written nor multiplied.
size_t run_fused_expansion(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const IR::SerializedTensor& spread = call.output();
  if (behind.empty() || (behind[0].kernel_id != KERNEL_CONV_VERSION_2 &&
                         behind[0].kernel_id != KERNEL_CONV_VERSION_2_DYNAMIC))
    return 0;
  const OpCall layer{call.context, behind[0], call.scratch};
  if (layer.input().id != spread.id || !is_read_once(call.context, spread, call.op, 2)) return 0;
  const view from = make_tensor_view(call.context, call.input()), to = make_tensor_view(call.context, spread),
             results = make_tensor_view(call.context, layer.output());
  const auto& record = op_params<conv_transpose_expand_params>(call);
  if (!from.data || !to.data || !results.data || element_count(from) == 0 || !is_expansion(record.factor, to, from))
    return 0;
  // The results may lie where the elements are, since these were not wanted any more: then a copy takes a little of the
  // place of the zeros.
  view elements = from;
  const bool is_copied = overlap(from, results);
  const auto copy = [&](const view& a, const view& b) {
    const auto plan = plan_copy(a, b);
    return plan && run_copy(*plan, record.single_thread, a.data, a.data_type, b.data, b.data_type) == 0;
  };
  if (is_copied) {
    elements.data = to.data;
    for (size_t k = elements.rank, stride = 1; k-- > 0; stride *= elements.size[k])
      elements.stride[k] = static_cast<ptrdiff_t>(stride);
    if (!copy(elements, from)) return 0;
  }
  const image_planes planes = planes_of(elements);
  const bool has_rows = from.rank == 4;
  const auto gap = [&](size_t k) { return static_cast<int64_t>(record.factor[k]); };
  if (run_convolution(layer, {.elements = &planes, .row_gap = has_rows ? gap(0) : 1, .column_gap = gap(has_rows)}) == 0)
    return 2;
  if (is_copied) copy(from, elements);   // which the operations by themselves want to read
  return 0;
}

}  // namespace velt
