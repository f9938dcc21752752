/*
 * Runs tasks through run_parallel_tasks with four workers and with one, and checks how often they
 * run, in which order and with how much memory. The function passed in gets a scope, submits tasks
 * to it and may drain it to wait for them. A separate test checks how many chunks a size of work
 * gives.
 */
#include "foundation/task_scope.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <vector>

namespace velt {
namespace {

TEST(TaskScope, TasksRunOnceWithMemoryOfTheirOwn) {
  std::vector<std::byte> workspace(4 * 64);
  std::vector<std::atomic<int>> run_counts(200);
  std::atomic<bool> drained = true;
  run_parallel_tasks(4, 64, workspace.data(), [&](task_scope& scope) {
    for (int round = 1; round <= 3; ++round) {
      parallel_task_submit(scope, run_counts.size(), round % 2, [&](size_t i, task_workspace scratch) {
        std::memset(scratch.data, static_cast<int>(i), scratch.size);
        ++run_counts[i];
      });
      if (round == 3) return;                          // the tasks of this round run after the function has returned
      parallel_task_drain(scope);
      // The counts can be compared here because the drain has waited for the round: after round 2,
      // n is 2 for all 200 tasks.
      for (const auto& n : run_counts) drained = drained && n == round;
    }
  });
  EXPECT_TRUE(drained);
  for (const auto& n : run_counts) EXPECT_EQ(n, 3);
}

TEST(TaskScope, OneWorkerRunsTasksInOrderWithAllMemory) {
  std::byte workspace[64];
  std::vector<size_t> order;
  run_parallel_tasks(1, 64, workspace, [&](task_scope& scope) {
    parallel_task_submit(scope, 3, 0, [&](size_t i, task_workspace scratch) {
      order.push_back(i);
      EXPECT_EQ(scratch.size, sizeof workspace);
    });
    // This check needs no drain before it: with one worker the tasks have run by the time the
    // submission returns.
    EXPECT_EQ(order, (std::vector<size_t>{0, 1, 2}));
  });
}

TEST(TaskScope, ChunksOfClassicLayers) {
  filter_parameters parameters = {};
  parameters.thread_count = 8;
  EXPECT_EQ(filter_thread_chunk_count(&parameters, 0x3ffff), 1u);
  EXPECT_EQ(filter_thread_chunk_count(&parameters, 0x40000), 12u);
  EXPECT_GE(filter_thread_chunk_count(nullptr, 0x40000), 1u);
}

}  // namespace
}  // namespace velt
