// Splits the dimensions of tensors into groups and their members. A group has the elements that a sum adds up, a
// normalization covers, or a running sum passes through.
//
//   axis_plan<2> plan = plan_axes<2>({input, output}, 1u << axis, fastest::last);
//   for_each_run(plan.groups, all_runs(plan.groups), [&](const auto& group, size_t) {
//     for_each_run(plan.members, all_runs(plan.members), [&](const auto& member, size_t) {
//       ... input[group[0] + member[0]] ...
//     });
//   });
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/view.h"
#include "foundation/work_split.h"

namespace velt {

// Two loop nests. The offset of an element in operand i is the offset of its group plus the offset of the member within
// the group. Dimensions of size 1 are removed. Adjacent dimensions are merged if every operand is contiguous across
// them.
template <size_t N> struct axis_plan {
  loop_nest<N> groups;     // the groups, sorted by ascending stride in operand 0; run_length = 0 if there is no group
  loop_nest<N> members;    // the elements of a group, in the order of the tensor's dimensions, which sums follow;
                           // run_length = 0 if groups are empty

  // Turn the innermost dimension of `members` or of `groups` into runs that vector kernels can process, if the stride
  // of operand 0 is 1 there and that of each other operand is 1 or 0. Return what `split_off_run` returns.
  constexpr std::array<bool, N> make_member_runs() { return split_off_run(members); }
  constexpr std::array<bool, N> make_group_runs() { return split_off_run(groups); }
};

// Splits dimensions into those within a group, whose bits are set in `member_axes`, and those that enumerate the
// groups. Bits from the rank on are ignored. All operands have the rank of operand 0, whose sizes are used. An operand
// has stride 0 in the dimensions along which it is broadcast.
template <size_t N>
constexpr axis_plan<N> plan_axes(const std::array<view, N>& operands, uint32_t member_axes, innermost_axis order) {
  axis_plan<N> plan;
  const size_t rank = operands[0].rank;
  for (size_t i = 0; i < rank; ++i) {
    const size_t k = order == innermost_axis::first ? i : rank - 1 - i;
    std::array<ptrdiff_t, N> strides;
    for (size_t n = 0; n < N; ++n) strides[n] = operands[n].stride[k];
    (member_axes >> k & 1 ? plan.members : plan.groups).add(operands[0].size[k], strides);
  }
  for (loop_nest<N>* nest : {&plan.groups, &plan.members}) remove_unit_dimensions(*nest);
  sort_by_output_stride(plan.groups);
  merge_dimensions(plan.groups);
  merge_dimensions(plan.members);
  return plan;
}

// Splits all groups into ranges for the threads, and calls f(range) for each. `group_size` is the number of elements in
// a group. There are two cases:
// - Groups aren't contiguous in operand 0: a range has about 2^16 elements, and a multiple of `group_multiple` groups.
// - Groups are contiguous in operand 0: there are at most 8 ranges, or one for every 512 groups if that is more. A
//   range has at least 2^16 elements and 64 groups, since accesses to short pieces of memory are slow.
//
//   for_each_group_range(plan, group_size, threads, [&](range groups) {
//     for_each_inner_loop(plan.groups, groups, ...);
//   });
template <size_t N, class F>
void for_each_group_range(const axis_plan<N>& plan, size_t group_size, size_t thread_count, F&& f,
                          size_t group_multiple = 1) {
  const size_t group_count = plan.groups.run_count();
  if (group_count == 0) return;
  const bool are_groups_contiguous = plan.groups.rank != 0 && plan.groups.stride[0][0] == 1;
  if (!are_groups_contiguous) {
    work_split split = split_groups(group_count, 1, group_size, thread_count == 1);
    split.rows_per_chunk =
        std::min(group_count, (split.rows_per_chunk + group_multiple - 1) / group_multiple * group_multiple);
    return for_each_chunk(split, 1, thread_count, [&](range groups, size_t, size_t) { f(groups); });
  }
  work_split split = make_single_chunk(1, group_count);
  const size_t max_chunks =
      std::min({group_count * group_size >> 16, group_count / 64, std::max<size_t>(8, group_count / 512)});
  if (thread_count != 1 && max_chunks > 1) {
    split.columns_per_chunk = chunk_length(group_count, max_chunks);
    split.parallel = true;
  }
  for_each_chunk(split, group_count, thread_count,
                 [&](range, size_t first, size_t count) { f(range{first, first + count}); });
}

}  // namespace velt
