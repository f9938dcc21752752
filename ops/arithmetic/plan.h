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

// Returns the stride of an input along an axis of the output. It is 0 if the input is broadcast along this axis. If the
// input has fewer axes, they match the last ones of the output. For example, a contiguous input with the sizes {4} has
// the strides 0 and 1 along the axes of an output with the sizes {3, 4}. Only in the order `first_axis_first`, the axes
// match the first ones of the output.
inline ptrdiff_t stride_along_output_axis(const view& input, const view& output, size_t output_axis,
                                          axis_merge_order merge_order) {
  auto input_axis = static_cast<ptrdiff_t>(output_axis);
  const bool matches_last_axes = merge_order != axis_merge_order::first_axis_first;
  if (matches_last_axes) input_axis -= static_cast<ptrdiff_t>(output.rank) - static_cast<ptrdiff_t>(input.rank);
  const bool has_axis = input_axis >= 0 && input_axis < static_cast<ptrdiff_t>(input.rank);
  if (!has_axis) return 0;
  if (input.size[input_axis] != 1) return input.stride[input_axis];
  const bool is_broadcast = output.size[output_axis] > 1;
  // In this order, a dimension of size 1 ends a run. With stride 0, it isn't merged with others.
  const bool ends_run = merge_order == axis_merge_order::last_axis_first;
  return is_broadcast || ends_run ? 0 : input.stride[input_axis];
}

// Returns a loop over all axes of the output, in the order in which `plan_elementwise` merges them.
template <size_t N>
loop_nest<N> make_elementwise_nest(std::span<const view, N> operands, axis_merge_order merge_order) {
  const view& output = operands[0];
  loop_nest<N> nest;
  for (size_t i = 0; i < output.rank; ++i) {
    const size_t axis = merge_order == axis_merge_order::last_axis_first ? output.rank - 1 - i : i;
    std::array<ptrdiff_t, N> strides{output.stride[axis]};
    for (size_t j = 1; j < N; ++j) strides[j] = stride_along_output_axis(operands[j], output, axis, merge_order);
    nest.add_dimension(output.size[axis], strides);
  }
  return nest;
}

// These properties determine how the work is split for threads in graphs. All other callers of `plan_elementwise` leave
// them out, and set `split` themselves.
struct elementwise_threading {
  bool is_transcendental = false;
  bool single_thread = true;
};

// Plans an elementwise operation. The first operand is the output. All others are inputs that can be broadcast to it.
// Dimensions become a part of the runs as long as each operand is contiguous, or has a single element for the whole
// run. For example, adding 4 elements to each row of 3 x 4 elements takes three runs of 4 elements. `merge_order`
// determines which dimensions are combined. This affects the length of the runs, and so the last bits of some results.
// If the output has no elements, the plan has the run length 0.
template <size_t N>
nest_plan<N> plan_elementwise(std::span<const view, N> operands, axis_merge_order merge_order,
                              elementwise_threading threading = {}) {
  nest_plan<N> plan{.nest = make_elementwise_nest(operands, merge_order), .is_broadcast = {}, .split = {}};
  loop_nest<N>& nest = plan.nest;
  if (nest.run_count() == 0) {
    nest = {};
    nest.run_length = 0;
    return plan;
  }
  if (merge_order == axis_merge_order::any) {
    remove_unit_dimensions(nest);
    sort_by_output_stride(nest);
  }
  merge_dimensions(nest);

  // Among operations with a single input, only those of the C interface can broadcast it.
  const bool is_for_c_interface = merge_order == axis_merge_order::first_axis_first;
  const bool allows_broadcast = N > 2 || is_for_c_interface;
  const bool is_first_input_broadcast = nest.rank > 0 && nest.stride[1][0] == 0;
  if (allows_broadcast) plan.is_broadcast = split_off_run(nest);
  else split_off_contiguous_run(nest);
  // If runs have a single element, all inputs are marked as broadcast now. A single input must only be marked if it
  // really is, because kernels may compute broadcast elements differently.
  if constexpr (N == 2) plan.is_broadcast[1] = allows_broadcast && is_first_input_broadcast;

  // In the other orders, dimensions of size 1 were only needed to find the runs. The loops over the runs are merged
  // without them.
  if (merge_order != axis_merge_order::any) {
    remove_unit_dimensions(nest);
    merge_dimensions(nest);
  }
  plan.split = split_elementwise_work({.run_count = nest.run_count(),
                                       .run_length = nest.run_length,
                                       .is_transcendental = threading.is_transcendental,
                                       .single_thread = threading.single_thread});
  return plan;
}

// Whether a single kernel call on one thread can compute the whole operation, as for most operations of small models.
template <size_t N> bool is_single_run(const nest_plan<N>& plan) {
  const bool is_small = !plan.split.parallel && plan.nest.run_length < min_parallel_elements;
  return plan.nest.rank == 0 && (is_small || !plan.is_parallel());
}

}  // namespace velt
