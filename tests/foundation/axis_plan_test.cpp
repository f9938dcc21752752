#include "foundation/axis_plan.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

namespace velt {
namespace {

// Elements with gaps between them, so that only some neighbours walk as one.
view gappy(fastest order) {
  view v;
  v.rank = 4;
  const size_t sizes[] = {2, 3, 4, 5};
  const ptrdiff_t strides[] = {90, 30, 7, 1};
  for (size_t k = 0; k < 4; ++k) {
    const size_t at = order == fastest::last ? k : 3 - k;
    v.size[at] = sizes[k];
    v.stride[at] = strides[k];
  }
  return v;
}

// Every member of every group, in the order of the plan.
std::vector<std::vector<ptrdiff_t>> groups_of(const axis_plan<1>& plan) {
  std::vector<std::vector<ptrdiff_t>> groups;
  for_each_run(plan.groups, all_runs(plan.groups), [&](const auto& group, size_t columns) {
    for (size_t c = 0; c < columns; ++c) {
      groups.emplace_back();
      for_each_run(plan.members, all_runs(plan.members), [&](const auto& member, size_t run) {
        for (size_t i = 0; i < run; ++i)
          groups.back().push_back(group[0] + static_cast<ptrdiff_t>(c) + member[0] + static_cast<ptrdiff_t>(i));
      });
    }
  });
  return groups;
}

TEST(AxisPlan, EverySubsetOfAxesFormsItsGroupsInOrder) {
  for (uint32_t covered = 0; covered < 16; ++covered) {
    std::vector<std::vector<ptrdiff_t>> expected;
    std::array<size_t, 4> i{};
    const std::array<size_t, 4> size{2, 3, 4, 5}, stride{90, 30, 7, 1};
    size_t members = 1, groups = 1;
    for (size_t k = 0; k < 4; ++k) (covered >> k & 1 ? members : groups) *= size[k];
    expected.resize(groups);
    for (i[0] = 0; i[0] < 2; ++i[0])
      for (i[1] = 0; i[1] < 3; ++i[1])
        for (i[2] = 0; i[2] < 4; ++i[2])
          for (i[3] = 0; i[3] < 5; ++i[3]) {
            size_t group = 0, offset = 0;
            for (size_t k = 0; k < 4; ++k) {
              offset += i[k] * stride[k];
              if (!(covered >> k & 1)) group = group * size[k] + i[k];
            }
            expected[group].push_back(static_cast<ptrdiff_t>(offset));
          }
    uint32_t reversed = 0;
    for (size_t k = 0; k < 4; ++k) reversed |= (covered >> k & 1) << (3 - k);
    for (const fastest order : {fastest::last, fastest::first}) {
      axis_plan<1> plan = plan_axes<1>({gappy(order)}, order == fastest::last ? covered : reversed, order);
      EXPECT_EQ(groups_of(plan), expected) << covered;
      plan.take_rows();
      plan.take_columns();
      EXPECT_EQ(groups_of(plan), expected) << covered;
    }
  }
}

TEST(AxisPlan, EmptyDimensions) {
  view v = gappy(fastest::last);
  v.size[1] = 0;
  EXPECT_EQ(plan_axes<1>({v}, 2, fastest::last).members.run_count(), 0u);
  EXPECT_EQ(plan_axes<1>({v}, 2, fastest::last).groups.run_count(), 40u);
  EXPECT_EQ(plan_axes<1>({v}, 1, fastest::last).groups.run_count(), 0u);
}

}  // namespace
}  // namespace velt
