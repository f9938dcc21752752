/*
 * Checks loop nests, which describe how several operands are walked together, and the way their
 * work is cut into pieces. Dimensions are added from the innermost outwards, each with one stride
 * per operand, operand 0 being the output. Rewriting a nest by sorting, merging or splitting off a
 * run must leave the visited elements unchanged. The split functions then decide whether and where
 * runs are cut, and parallel_runs carries out such a split.
 */
#include "foundation/work_split.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace velt {
namespace {

// Returns a nest with a contiguous output [2, 3, 4] and a transposed input.
loop_nest<2> make_transposed_nest() {
  loop_nest<2> nest;
  nest.add_dimension(4, {1, 6});
  nest.add_dimension(3, {4, 2});
  nest.add_dimension(2, {12, 1});
  return nest;
}

std::vector<int> copy_elements(const loop_nest<2>& nest) {
  // Each input value equals its offset, so the output shows where it was read from. A -1 left in
  // the output marks an element that was not visited.
  std::vector<int> in(24), out(24, -1);
  std::iota(in.begin(), in.end(), 0);
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t run_length) {
    for (size_t i = 0; i < run_length; ++i) out[offset[0] + i] = in[offset[1] + i];
  });
  return out;
}

TEST(LoopNest, EveryFormVisitsTheSameElements) {
  loop_nest<2> nest = make_transposed_nest();
  const std::vector<int> expected = copy_elements(nest);
  // Output element [0, 2, 3] at offset 11 comes from input offset 3 * 6 + 2 * 2 = 22.
  EXPECT_EQ(expected[0 * 12 + 2 * 4 + 3], 3 * 6 + 2 * 2 + 0);
  // Sizes and the strides of both operands are swapped alike, so this is the same copy with its
  // loops in another order. Sorting has to restore the first form.
  std::swap(nest.size[0], nest.size[2]);
  for (auto& s : nest.stride) std::swap(s[0], s[2]);
  sort_by_output_stride(nest);
  EXPECT_EQ(nest, make_transposed_nest());
  merge_dimensions(nest);
  split_off_run(nest);
  EXPECT_EQ(copy_elements(nest), expected);
}

TEST(LoopNest, PackedOperandsBecomeOneRun) {
  loop_nest<2> nest;
  nest.add_dimension(4, {1, 1});
  nest.add_dimension(1, {4, 9});
  nest.add_dimension(3, {4, 4});
  // This has to come first: the unit dimension has an input stride of 9, which does not continue
  // the run of 4. Without it both operands go on at stride 4 and merge into 4 * 3 = 12 elements.
  remove_unit_dimensions(nest);
  merge_dimensions(nest);
  EXPECT_FALSE(split_off_run(nest)[1]);
  EXPECT_EQ(nest.run_length, 12u);
  EXPECT_EQ(nest.rank, 0u);
  // Without dimensions there is still one run to visit.
  EXPECT_EQ(nest.run_count(), 1u);
}

TEST(LoopNest, SizeZeroVisitsNothing) {
  loop_nest<1> nest;
  nest.add_dimension(5, {1});
  nest.add_dimension(0, {5});
  merge_into_run(nest);
  EXPECT_EQ(nest.run_count(), 0u);
  for_each_run(nest, all_runs(nest), [](const auto&, size_t) { FAIL(); });
}

TEST(WorkSplit, StoredValues) {
  // A run of 100000 elements is halved for a transcendental function but stays whole for a plain
  // one.
  EXPECT_EQ(split_elementwise_work({.run_length = 100000, .is_transcendental = true}), (work_split{true, 1, 1, 50000}));
  EXPECT_EQ(split_elementwise_work({.run_length = 100000}), make_single_chunk(1, 100000));
  EXPECT_EQ(split_elementwise_work({.run_count = 3, .run_length = 500000}), (work_split{true, 3, 2, 500000}));
  // Sixteen pieces of 6256 cover the 100000 elements.
  EXPECT_EQ(refine_split(split_elementwise_work({.run_length = 100000, .is_transcendental = true}), 100000),
            (work_split{true, 1, 1, 6256}));
  EXPECT_EQ(refine_split(split_elementwise_work({.run_count = 300, .run_length = 5000}), 5000),
            (work_split{true, 300, 18, 5000}));
  // Refining can also cut work that was a single chunk before, but 0x7fff elements stay whole, and
  // so does work meant for a single thread.
  EXPECT_EQ(refine_split(make_single_chunk(1, 100000), 100000), (work_split{true, 1, 1, 6256}));
  EXPECT_EQ(refine_split(make_single_chunk(1, 0x7fff), 0x7fff), make_single_chunk(1, 0x7fff));
  const work_split single_thread_split = split_elementwise_work({.run_length = 1 << 22, .single_thread = true});
  EXPECT_EQ(refine_split(single_thread_split, 1 << 22), single_thread_split);
  EXPECT_EQ(split_groups({.run_count = 100, .group_size = 5000}), (work_split{true, 100, 7, 1}));
  EXPECT_EQ(split_groups({.run_length = 1000, .group_size = 5000}), (work_split{true, 1, 1, 336}));
  // A single group is not divided, however many members it has.
  EXPECT_EQ(split_groups({.group_size = 1 << 20}), make_single_chunk(1, 1));
  EXPECT_EQ(split_copy({.run_count = 1000, .run_length = 100}), (work_split{true, 1000, 164, 100}));
  // A third of the run, rounded up so that three pieces cover it.
  EXPECT_EQ(split_copy({.run_count = 1, .run_length = 0xA0000}).run_chunk_length, (0xA0000u + 2) / 3);
  EXPECT_EQ(split_copy({.run_count = 200, .run_length = 257}), make_single_chunk(200, 257));
}

TEST(WorkSplit, PiecesCoverEveryElementOnce) {
  nest_plan<2> plan;
  plan.nest.run_length = 1000;
  plan.nest.add_dimension(7, {1000, 0});
  plan.is_broadcast = {false, true};
  // Cuts each run of 1000 into pieces of 300, 300, 300 and 100.
  plan.split = {true, 7, 2, 300};
  std::vector<int> visits(7000);
  parallel_runs(plan, [&](const auto& offset, size_t count) {
    // The second operand is broadcast, so its offset must stay 0 even for pieces that begin inside
    // a run.
    EXPECT_EQ(offset[1], 0);
    // The counters need no lock, because no two pieces share an element.
    for (size_t i = 0; i < count; ++i) ++visits[offset[0] + i];
  });
  EXPECT_EQ(visits, std::vector<int>(7000, 1));
}

}  // namespace
}  // namespace velt
