// Runs parallel tasks that a main routine submits while it runs. The main routine can wait for their results with
// `parallel_task_drain`.
//
//   run_parallel_tasks(workers, bytes_per_worker, workspace, [&](task_scope& scope) {
//     parallel_task_submit(scope, 16, 0, [&](size_t index, task_workspace area) { ... });
//     parallel_task_drain(scope);                   // all sixteen are done
//   });
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <functional>
#include <vector>

namespace velt {

// Scratch memory that no other task uses at the same time.
struct task_workspace {
  std::byte* data = nullptr;
  size_t size = 0;
};
using parallel_task = std::function<void(size_t index, task_workspace)>;

struct task_scope {
  size_t worker_count = 0;
  size_t workspace_per_worker = 0;
  std::byte* workspace = nullptr;

  struct batch { size_t task_count; parallel_task task; };
  std::vector<batch> submitted_batches[2];
};

// Runs `main_routine` on the calling thread, and the tasks that it submits on up to `worker_count` threads. Each thread
// has `workspace_per_worker` bytes of the workspace. If `worker_count` is 0, the default number of threads is used,
// without a workspace.
void run_parallel_tasks(size_t worker_count, size_t workspace_per_worker, void* workspace,
                        const std::function<void(task_scope&)>& main_routine);

// Submits task(0) to task(task_count - 1). Only the main routine may call this. `phase` is a priority: tasks of phase 0
// start before all others. With a single worker, the tasks run immediately, in order, and may use the whole workspace.
void parallel_task_submit(task_scope& scope, size_t task_count, int phase, parallel_task task);

// Runs all submitted tasks, and returns when they are finished. `run_parallel_tasks` does this at the end of the main
// routine.
void parallel_task_drain(task_scope& scope);

// Returns the number of chunks into which a classic layer splits its work: 1.5 per thread, or a single one if
// `work_size` is less than 2^18.
size_t filter_thread_chunk_count(const filter_parameters* parameters, size_t work_size);

}  // namespace velt
