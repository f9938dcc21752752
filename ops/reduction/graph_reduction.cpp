#include "ops/reduction/graph_reduction.h"

#include "foundation/message.h"
#include "kernels/reduction/reduction.h"
#include "ops/data_movement/arrange.h"
#include "ops/reduction/records.h"

#include <bit>

namespace velt {
namespace {

// Returns a view of the output that has the rank of the input, with size 1 for reduced axes. Returns nullopt if the
// sizes of the output don't match the input. For example, if axis 1 of the sizes {2, 3, 4} is reduced, an output with
// the sizes {2, 4} gets the sizes {2, 1, 4}.
std::optional<view> restore_reduced_axes(const graph_reduction& reduction, const view& output, const view& input) {
  view output_view = output;
  output_view.rank = input.rank;
  size_t output_axis = 0;
  for (size_t k = 0; k < input.rank; ++k) {
    const bool is_reduced = reduction.axes >> k & 1;
    if (is_reduced && !reduction.keep_dims) {
      output_view.size[k] = 1;
      output_view.stride[k] = 0;
      continue;
    }
    const size_t expected_size = is_reduced ? 1 : input.size[k];
    if (output.size[output_axis] != expected_size) return std::nullopt;
    output_view.size[k] = expected_size;
    output_view.stride[k] = output.stride[output_axis];
    ++output_axis;
  }
  return output_view;
}

}  // namespace

// Plans a reduction for tensors of these shapes. The order of additions affects rounding. Graphs have an order of their
// own for the functions with special kernels: sums and means of floating-point elements, maxima and minima. All other
// functions have the id KERNEL_REDUCE.
std::optional<planned_reduction> plan_reduction_for_graph(const graph_reduction& reduction, const view& output,
                                                          const view& input) {
  const std::optional<view> output_view = restore_reduced_axes(reduction, output, input);
  if (!output_view) return std::nullopt;
  planned_reduction result = {
      .args = {
          .function = reduction.function,
          .epsilon = reduction.epsilon,
          .sum_order = summation_order::graph,
          .innermost = innermost_axis::last,
          .reduced_axes = reduction.axes,
          .input = input,
          .output = *output_view,
          .weights = {},
          .threads = reduction.threads},
      .plan = {}};
  if (find_reduction_kernel(reduction.function, input.data_type) == KERNEL_REDUCE) {
    // Kernels with this id add elements in the same order as reduction layers of the C interface.
    const bool are_packed = is_packed(input) && is_packed(output);
    result.args.sum_order = classic_layer_sum_order(are_packed, input, *output_view);
    // `execute` then logs that the requested compute type isn't supported.
    result.warns_about_compute_type = reduction.compute_type != no_data_type && !is_floating(reduction.compute_type);
  }
  result.plan = plan_reduction(result.args);
  return result;
}

void planned_reduction::execute() const {
  if (warns_about_compute_type) log_with_errno("Unsupported minimum compute type\n");
  reduce(args, plan);
}

}  // namespace velt
