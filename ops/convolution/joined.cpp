// Convolutions with a batch normalization behind them, and perhaps an activation: each thread normalizes the results
// that it has just computed. The planner has put the results of all three into the same place, which tells that nobody
// else wants to see those in between.
#include "graph/runtime/joined_operations.h"
#include "ops/activation/records.h"
#include "ops/convolution/conv_exec.h"
#include "ops/normalization/normalization_exec.h"

namespace velt {
namespace {

// Whether the operation changes these results where they lie.
bool works_on(const OpCall& call, const IR::SerializedTensor& results, const void* place) {
  return call.input().id == results.id && call.data(0) == place;
}

// An activation of all elements that an operation of its own applies; code 0 for other operations.
VELTActivation read_activation(const OpCall& call) {
  if ((call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION &&
       call.op.kernel_id != KERNEL_ELEMENTWISE_ACTIVATION_DYNAMIC) || call.input_count() > 1)
    return {};
  const auto& record = op_params<velt_graph_activation_params>(call);
  return {record.function, record.alpha, record.beta, {}};
}

}  // namespace

size_t run_joined_convolution(const OpCall& call, std::span<const IR::SerializedOperationV3> behind) {
  const auto follow = [&](size_t i) {
    return OpCall{call.context, behind[i], call.runner, call.scratch, call.workspace};
  };
  if (behind.empty() || !is_batch_norm(behind[0].kernel_id)) return 0;
  const OpCall normalization = follow(0);
  const void* const place = call.data(0);
  if (!place || !works_on(normalization, call.output(), place)) return 0;
  std::optional<channel_normalization> how = read_batch_norm_in_place(normalization);
  if (!how) return 0;
  size_t done = 2;
  if (behind.size() > 1 && how->activation.function == 0 && works_on(follow(1), normalization.output(), place)) {
    how->activation = read_activation(follow(1));
    done += how->activation.function != 0;
  }
  return run_convolution(call, &*how) == 0 ? done : 0;
}

}  // namespace velt
