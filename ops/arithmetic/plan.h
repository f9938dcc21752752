// Plans for elementwise operations. A plan determines how to iterate over the operands. The compiler stores plans in
// serialized graphs. Other plans are made at run time for dynamic shapes, for constant folding and for the C interface.
// run_kernel.h executes plans.
//
//   const std::array<view, 3> operands{sum, a, b};                      // the output first
//   const nest_plan<3> plan = plan_elementwise<3>(operands, axis_merge_order::any);
//   run_kernel(*add, plan, kernel_operands<3>(operands));
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"

#include <optional>
#include <span>

namespace velt {

// The order in which dimensions are merged into runs of contiguous elements. Many kernels compute single elements
// differently from longer runs, so the last bits of results depend on this order. To keep results stable, no caller may
// change the order that it uses.
enum class axis_merge_order : uint8_t {
  // Merges dimensions in any order, so that runs become as long as possible. This is used for graphs with static
  // shapes, and for functions whose results don't depend on runs.
  any,
  // Merges dimensions in order, beginning with the last one. A dimension of size 1 ends a run. This is used for graphs
  // with dynamic shapes.
  last_axis_first,
  // Merges dimensions in order, beginning with the first one. This is used for the C interface.
  first_axis_first
};

// Returns the first axis that prevents an input from being broadcast to the output, because its size is neither 1 nor
// that of the output. Axes are matched from the last one on. Returns 0 if the input has more axes than the output, and
// nullopt if the input can be broadcast.
inline std::optional<size_t> find_mismatched_axis(const view& input, const view& output) {
  if (input.rank > output.rank) return 0;
  const size_t leading_axis_count = output.rank - input.rank;
  for (size_t k = 0; k < input.rank; ++k)
    if (input.size[k] != 1 && input.size[k] != output.size[leading_axis_count + k]) return k;
  return std::nullopt;
}

// Plans an elementwise operation. The first operand is the output. All others are inputs that can be broadcast to it.
// `transcendental` and `single_thread` determine how the work is split for threads in graphs. All other callers set
// `split` themselves.
template <size_t N>
nest_plan<N> plan_elementwise(std::span<const view, N> operands, axis_merge_order merge_order,
                              bool transcendental = false, bool single_thread = true) {
  const view& output = operands[0];
  nest_plan<N> plan;
  loop_nest<N>& nest = plan.nest;
  for (size_t i = 0; i < output.rank; ++i) {
    const size_t output_axis = merge_order == axis_merge_order::last_axis_first ? output.rank - 1 - i : i;
    std::array<ptrdiff_t, N> strides{output.stride[output_axis]};
    for (size_t j = 1; j < N; ++j) {
      const view& input = operands[j];
      // Axes are matched from the innermost one on. If the input doesn't have this axis, the subtraction wraps around
      // to a large number.
      const size_t input_axis =
          merge_order == axis_merge_order::first_axis_first ? output_axis : output_axis - (output.rank - input.rank);
      const bool is_broadcast = input_axis >= input.rank ||
                                (input.size[input_axis] == 1 &&
                                 (output.size[output_axis] > 1 || merge_order == axis_merge_order::last_axis_first));
      strides[j] = is_broadcast ? 0 : input.stride[input_axis];
    }
    nest.add_dimension(output.size[output_axis], strides);
  }
  if (nest.run_count() == 0) {
    (nest = {}).run_length = 0;
    return plan;
  }
  if (merge_order == axis_merge_order::any) {
    remove_unit_dimensions(nest);
    sort_by_output_stride(nest);
  }
  merge_dimensions(nest);
  // Among operations with a single input, only those of the C interface can broadcast it.
  const bool allows_broadcast = N > 2 || merge_order == axis_merge_order::first_axis_first;
  const bool is_last_input_broadcast = nest.rank > 0 && nest.stride[N - 1][0] == 0;
  plan.is_broadcast = split_off_run(nest, allows_broadcast);
  if constexpr (N == 2) plan.is_broadcast[1] = allows_broadcast && is_last_input_broadcast;
  if (merge_order != axis_merge_order::any) {
    remove_unit_dimensions(nest);
    merge_dimensions(nest);
  }
  plan.split = split_elementwise_work(nest.run_count(), nest.run_length, transcendental, single_thread);
  return plan;
}

// Whether a single kernel call on one thread can compute the whole operation, as for most operations of small models.
template <size_t N> bool is_single_run(const nest_plan<N>& plan) {
  const bool is_small = !plan.split.parallel && plan.nest.run_length < min_parallel_elements;
  return plan.nest.rank == 0 && (is_small || !plan.is_parallel());
}

}  // namespace velt
