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

// The offset of an element in operand i is that of its group plus that of the member. Dimensions of size 1 are removed,
// and adjacent dimensions are merged if they are contiguous to each other in every operand.
template <size_t N> struct axis_plan {
  loop_nest<N> groups;     // by ascending stride of operand 0; run_length = 0 if there is no group
  loop_nest<N> members;    // in the order of their dimensions, which sums follow; run_length = 0 if groups are empty

  // Make runs of contiguous members (`take_rows`) or of contiguous groups (`take_columns`), if each operand has stride
  // 1 or 0 there. Vector kernels process such rows and columns. Both return what `split_off_run` returns.
  constexpr std::array<bool, N> take_rows() { return split_off_run(members); }
  constexpr std::array<bool, N> take_columns() { return split_off_run(groups); }
};

// Groups cover the dimensions whose bits are set in `covered`. Bits from the rank on are ignored. Operand 0 is the one
// that is read: its sizes count, and the others have its rank. An operand has stride 0 in the dimensions along which it
// doesn't vary.
template <size_t N>
constexpr axis_plan<N> plan_axes(const std::array<view, N>& operands, uint32_t covered, fastest order) {
  axis_plan<N> plan;
  const size_t rank = operands[0].rank;
  for (size_t i = 0; i < rank; ++i) {
    const size_t k = order == fastest::first ? i : rank - 1 - i;
    std::array<ptrdiff_t, N> strides;
    for (size_t n = 0; n < N; ++n) strides[n] = operands[n].stride[k];
    (covered >> k & 1 ? plan.members : plan.groups).add(operands[0].size[k], strides);
  }
  for (loop_nest<N>* nest : {&plan.groups, &plan.members}) drop_units(*nest);
  sort_by_output(plan.groups);
  merge(plan.groups);
  merge(plan.members);
  return plan;
}

// Splits groups of `members` elements into chunks for threads, and calls f(groups) for each: a range of groups with
// about 2^16 elements. Adjacent groups are split into at most 8 chunks, or into chunks of 512 groups, and never into
// chunks of less than 64, since memory is slow if it is accessed in short pieces. If several groups that aren't
// adjacent are computed `together`, chunks have a multiple of that number.
//
//   for_each_group_range(plan, members, threads, [&](range groups) { for_each_inner_loop(plan.groups, groups, ...); });
template <size_t N, class F>
void for_each_group_range(const axis_plan<N>& plan, size_t members, size_t threads, F&& f, size_t together = 1) {
  const size_t all = plan.groups.run_count();
  if (all == 0) return;
  const bool neighbours = plan.groups.rank != 0 && plan.groups.stride[0][0] == 1;
  if (!neighbours) {
    work_split split = split_groups(all, 1, members, threads == 1);
    split.rows_per_chunk = std::min(all, (split.rows_per_chunk + together - 1) / together * together);
    return for_each_chunk(split, 1, threads, [&](range groups, size_t, size_t) { f(groups); });
  }
  work_split split = undivided(1, all);
  const size_t parts = std::min({all * members >> 16, all / 64, std::max<size_t>(8, all / 512)});
  if (threads != 1 && parts > 1) {
    split.columns_per_chunk = chunk_length(all, parts);
    split.parallel = true;
  }
  for_each_chunk(split, all, threads, [&](range, size_t first, size_t count) { f(range{first, first + count}); });
}

}  // namespace velt
