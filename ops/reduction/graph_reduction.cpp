#include "ops/reduction/graph_reduction.h"

#include "foundation/message.h"
#include "kernels/reduction/reduction.h"
#include "ops/data_movement/arrange.h"
#include "ops/reduction/records.h"

#include <bit>

namespace velt {
namespace {

// The output with the input's dimensions; nothing when the sizes don't fit.
std::optional<view> widened(const graph_reduction& reduction, const view& output, const view& input) {
  view wide = output;
  wide.rank = input.rank;
  size_t next = 0;
  for (size_t k = 0; k < input.rank; ++k) {
    const bool reduced = reduction.axes >> k & 1;
    wide.size[k] = 1;
    wide.stride[k] = 0;
    if (reduced && !reduction.keep_dims) continue;
    if (output.size[next] != (reduced ? 1 : input.size[k])) return std::nullopt;
    wide.size[k] = output.size[next];
    wide.stride[k] = output.stride[next++];
  }
  return wide;
}

}  // namespace

std::optional<sized_reduction> size_reduction(const graph_reduction& reduction, const view& output, const view& input) {
  const std::optional<view> to = widened(reduction, output, input);
  if (!to) return std::nullopt;
  sized_reduction sized{{reduction.function, reduction.epsilon, reduction_order::graph, fastest::last, reduction.axes,
                         input, *to, {}, reduction.threads}, {}};
  if (kernel_for(reduction.function, input.data_type) == KERNEL_REDUCE) {
    // These functions are summed as layers do it.
    sized.work.order = order_of_layers(is_packed(input) && is_packed(output), input, *to);
    sized.misses_compute_type = reduction.compute_type != 0 && !is_floating(reduction.compute_type);
  }
  sized.plan = plan_reduction(sized.work);
  return sized;
}

void sized_reduction::run() const {
  if (misses_compute_type) log_with_errno("Unsupported minimum compute type\n");
  reduce(work, plan);
}

}  // namespace velt
