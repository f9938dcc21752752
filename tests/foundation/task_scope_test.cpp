#include "foundation/task_scope.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <vector>

namespace velt {
namespace {

TEST(TaskScope, TasksRunOnceWithMemoryOfTheirOwn) {
  std::vector<std::byte> workspace(4 * 64);
  std::vector<std::atomic<int>> runs(200);
  std::atomic<bool> drained = true;
  run_parallel_tasks(4, 64, workspace.data(), [&](task_scope& scope) {
    for (int round = 1; round <= 3; ++round) {
      parallel_task_submit(scope, runs.size(), round % 2, [&](size_t i, task_workspace area) {
        std::memset(area.data, static_cast<int>(i), area.size);
        ++runs[i];
      });
      if (round == 3) return;                          // these run after the main routine
      parallel_task_drain(scope);
      for (const auto& n : runs) drained = drained && n == round;
    }
  });
  EXPECT_TRUE(drained);
  for (const auto& n : runs) EXPECT_EQ(n, 3);
}

TEST(TaskScope, OneWorkerRunsTasksInOrderWithAllMemory) {
  std::byte workspace[64];
  std::vector<size_t> order;
  run_parallel_tasks(1, 64, workspace, [&](task_scope& scope) {
    parallel_task_submit(scope, 3, 0, [&](size_t i, task_workspace area) {
      order.push_back(i);
      EXPECT_EQ(area.size, sizeof workspace);
    });
    EXPECT_EQ(order, (std::vector<size_t>{0, 1, 2}));
  });
}

TEST(TaskScope, ChunksOfClassicLayers) {
  filter_parameters eight = {};
  eight.thread_count = 8;
  EXPECT_EQ(filter_thread_chunk_count(&eight, 0x3ffff), 1u);
  EXPECT_EQ(filter_thread_chunk_count(&eight, 0x40000), 12u);
  EXPECT_GE(filter_thread_chunk_count(nullptr, 0x40000), 1u);
}

}  // namespace
}  // namespace velt
