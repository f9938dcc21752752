// Splits the dimensions of tensors into reduced and kept ones. Elements that only differ in their reduced dimensions
// are a group: a reduction adds up a group, a normalization computes one mean for it, and a cumulative sum runs through
// it.
//
//   axis_plan<2> plan = plan_axes<2>({input, output}, 1u << axis, innermost_axis::last);
//   for_each_run(plan.group_nest, all_runs(plan.group_nest), [&](const auto& group, size_t) {
//     for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& element, size_t) {
//       ... input[group[0] + element[0]] ...
//     });
//   });
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "foundation/work_split.h"

namespace velt {

// Two loop nests over the same tensors: one over the kept dimensions, and one over the reduced dimensions. The offset
// of an element in operand i is the sum of the offsets from both nests. Dimensions of size 1 are removed. Adjacent
// dimensions are merged if every operand is contiguous across them.
template <size_t N> struct axis_plan {
  // The loop nest over the groups, with one iteration for each group. Its dimensions are sorted by ascending stride in
  // operand 0. `run_length` is 0 if there is no group.
  loop_nest<N> group_nest;
  // The loop nest over the elements of a group, with one iteration for each element. Its loops have the order of the
  // tensor's dimensions, which is also the order of additions in a sum. `run_length` is 0 if groups are empty.
  loop_nest<N> reduced_nest;

  // `split_off_reduced_run` turns the innermost dimension of `reduced_nest` into runs that vector kernels can process,
  // and `split_off_group_run` that of `group_nest`. They do this if operand 0 has stride 1 there and each other operand
  // has stride 1 or 0. Both return which operands are broadcast, as `split_off_run` does.
  constexpr std::array<bool, N> split_off_reduced_run() { return split_off_run(reduced_nest); }
  constexpr std::array<bool, N> split_off_group_run() { return split_off_run(group_nest); }
};

// Divides the dimensions of tensors into reduced and kept ones, and returns a loop nest over each kind. For example, a
// sum over the rows of a matrix reduces dimension 0: for each iteration of `group_nest` (a column), it adds up all
// elements of `reduced_nest`.
//
// Bit k of `reduced_axes` is set if dimension k is reduced; bits from the rank on are ignored. `innermost` tells which
// dimension becomes the innermost loop, the first or the last. All operands have the rank of operand 0, whose sizes are
// used. An operand has stride 0 in the dimensions along which it is broadcast.
template <size_t N>
constexpr axis_plan<N> plan_axes(const std::array<view, N>& operands, uint32_t reduced_axes, innermost_axis innermost) {
  axis_plan<N> plan;
  const size_t rank = operands[0].rank;
  for (size_t i = 0; i < rank; ++i) {
    const size_t axis = innermost == innermost_axis::first ? i : rank - 1 - i;
    std::array<ptrdiff_t, N> strides;
    for (size_t n = 0; n < N; ++n) strides[n] = operands[n].stride[axis];
    const bool is_reduced = (reduced_axes >> axis & 1) != 0;
    loop_nest<N>& nest = is_reduced ? plan.reduced_nest : plan.group_nest;
    nest.add_dimension(operands[0].size[axis], strides);
  }
  remove_unit_dimensions(plan.group_nest);
  sort_by_output_stride(plan.group_nest);
  merge_dimensions(plan.group_nest);
  remove_unit_dimensions(plan.reduced_nest);
  merge_dimensions(plan.reduced_nest);
  return plan;
}

// Splits contiguous groups into ranges for threads. A range has at least 2^16 elements and 64 groups, since short
// contiguous accesses are slow. There are at most 8 ranges, or one for every 512 groups if that is more.
constexpr work_split split_contiguous_groups(size_t group_count, size_t group_size, bool single_thread) {
  constexpr size_t min_elements = size_t{1} << 16, min_groups = 64;
  work_split split = make_single_chunk(1, group_count);
  const size_t max_ranges = std::min({group_count * group_size / min_elements, group_count / min_groups,
                                      std::max<size_t>(8, group_count / 512)});
  if (single_thread || max_ranges < 2) return split;
  split.run_chunk_length = chunk_length(group_count, max_ranges);
  split.parallel = true;
  return split;
}

// Splits the groups of a reduction into ranges, and calls process_groups(range) for each range, on several threads. A
// group consists of `group_size` elements that are reduced together, and `plan.group_nest` is the loop nest over the
// groups. The size of a range depends on the strides of operand 0:
// - If groups aren't contiguous, a range has about 2^12 to 2^16 elements, and a multiple of `group_count_multiple`
//   groups.
// - If groups are contiguous, see `split_contiguous_groups`.
//
//   for_each_group_range(plan, group_size, max_threads, [&](range groups) {
//     for_each_inner_loop(plan.group_nest, groups, ...);
//   });
template <size_t N, class F>
void for_each_group_range(const axis_plan<N>& plan, size_t group_size, size_t max_threads, F&& process_groups,
                          size_t group_count_multiple = 1) {
  const size_t group_count = plan.group_nest.run_count();
  if (group_count == 0) return;
  const bool single_thread = max_threads == 1;
  const bool are_groups_contiguous = plan.group_nest.rank != 0 && plan.group_nest.stride[0][0] == 1;
  if (are_groups_contiguous) {
    // The groups are the elements of a single run, so a chunk is a part of this run.
    const work_split split = split_contiguous_groups(group_count, group_size, single_thread);
    for_each_chunk(split, group_count, max_threads, [&](range, size_t first_group, size_t count) {
      process_groups(range{first_group, first_group + count});
    });
  } else {
    // Each group is a run of its own.
    work_split split =
        split_groups({.run_count = group_count, .group_size = group_size, .single_thread = single_thread});
    const size_t multiples_per_chunk = (split.runs_per_chunk + group_count_multiple - 1) / group_count_multiple;
    split.runs_per_chunk = std::min(group_count, multiples_per_chunk * group_count_multiple);
    for_each_chunk_of_runs(split, process_groups, max_threads);
  }
}

}  // namespace velt
