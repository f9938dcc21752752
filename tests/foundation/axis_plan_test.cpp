/*
 * Compares the groups that an axis plan forms with groups computed by plain nested loops. A plan
 * has two nests: the group nest yields the start of each group, and the reduced nest yields the
 * offsets of the members from that start. The tests walk both and compare offsets, so they need no
 * tensor data.
 */
#include "foundation/axis_plan.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace velt {
namespace {

// Returns a padded tensor, so that only some adjacent dimensions can be merged.
view make_strided_view(innermost_axis order) {
  view v;
  v.rank = 4;
  const size_t sizes[] = {2, 3, 4, 5};
  const ptrdiff_t strides[] = {90, 30, 7, 1};
  // Only sizes 2 and 3 can merge, because 3 * 30 = 90. The others leave gaps: 4 * 7 = 28 is less
  // than 30, and 5 * 1 is less than 7.
  for (size_t k = 0; k < 4; ++k) {
    const size_t axis = order == innermost_axis::last ? k : 3 - k;
    v.size[axis] = sizes[k];
    v.stride[axis] = strides[k];
  }
  return v;
}

// Returns the offsets of all members of each group, in the order of the plan.
std::vector<std::vector<ptrdiff_t>> list_group_offsets(const axis_plan<1>& plan) {
  std::vector<std::vector<ptrdiff_t>> groups;
  for_each_run(plan.group_nest, all_runs(plan.group_nest), [&](const auto& group, size_t columns) {
    for (size_t c = 0; c < columns; ++c) {
      // Each column of a group run starts a group of its own, so the reduced nest is walked once
      // per column.
      groups.emplace_back();
      for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& member, size_t run_length) {
        for (size_t i = 0; i < run_length; ++i)
          groups.back().push_back(group[0] + static_cast<ptrdiff_t>(c) + member[0] + static_cast<ptrdiff_t>(i));
      });
    }
  });
  return groups;
}

TEST(AxisPlan, EverySubsetOfAxesFormsItsGroupsInOrder) {
  for (uint32_t member_axes = 0; member_axes < 16; ++member_axes) {
    std::vector<std::vector<ptrdiff_t>> expected;
    std::array<size_t, 4> i{};
    const std::array<size_t, 4> size{2, 3, 4, 5}, stride{90, 30, 7, 1};
    size_t members = 1, groups = 1;
    // Bit k set means that axis k is reduced. Mask 0b0101 gives 2 * 4 = 8 members in each of 3 * 5
    // = 15 groups.
    for (size_t k = 0; k < 4; ++k) (member_axes >> k & 1 ? members : groups) *= size[k];
    expected.resize(groups);
    for (i[0] = 0; i[0] < 2; ++i[0])
      for (i[1] = 0; i[1] < 3; ++i[1])
        for (i[2] = 0; i[2] < 4; ++i[2])
          for (i[3] = 0; i[3] < 5; ++i[3]) {
            size_t group = 0, offset = 0;
            for (size_t k = 0; k < 4; ++k) {
              offset += i[k] * stride[k];
              // Numbers the groups with the last kept axis running fastest. With mask 0b0101, i[1]
              // = 2 and i[3] = 4 give group 2 * 5 + 4 = 14.
              if (!(member_axes >> k & 1)) group = group * size[k] + i[k];
            }
            expected[group].push_back(static_cast<ptrdiff_t>(offset));
          }
    uint32_t reversed_axes = 0;
    // The reversed view stores axis k as axis 3 - k, so the mask is mirrored too: 0b0001 becomes
    // 0b1000.
    for (size_t k = 0; k < 4; ++k) reversed_axes |= (member_axes >> k & 1) << (3 - k);
    for (const innermost_axis order : {innermost_axis::last, innermost_axis::first}) {
      axis_plan<1> plan =
          plan_axes<1>({make_strided_view(order)}, order == innermost_axis::last ? member_axes : reversed_axes, order);
      EXPECT_EQ(list_group_offsets(plan), expected) << member_axes;
      // Splitting off runs changes how the loops are cut, but must keep both the offsets and their
      // order.
      plan.split_off_reduced_run();
      plan.split_off_group_run();
      EXPECT_EQ(list_group_offsets(plan), expected) << member_axes;
    }
  }
}

TEST(AxisPlan, EmptyDimensions) {
  view v = make_strided_view(innermost_axis::last);
  v.size[1] = 0;
  // Reducing the empty axis leaves 2 * 4 * 5 = 40 groups without members. Reducing axis 0 instead
  // keeps the empty axis among the groups, so there are none.
  EXPECT_EQ(plan_axes<1>({v}, 2, innermost_axis::last).reduced_nest.run_count(), 0u);
  EXPECT_EQ(plan_axes<1>({v}, 2, innermost_axis::last).group_nest.run_count(), 40u);
  EXPECT_EQ(plan_axes<1>({v}, 1, innermost_axis::last).group_nest.run_count(), 0u);
}

}  // namespace
}  // namespace velt
