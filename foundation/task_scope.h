// A main routine that hands out work while it runs: it submits tasks, and drains them where it needs their results.
//
//   run_parallel_tasks(workers, chunk, workspace, [&](task_scope& scope) {
//     parallel_task_submit(scope, 16, 0, [&](size_t index, task_workspace area) { ... });
//     parallel_task_drain(scope);                   // all sixteen are done
//   });
#pragma once

#include <velt/types.h>

#include <cstddef>
#include <functional>
#include <vector>

namespace velt {

// Scratch memory that a task has for itself while it runs.
struct task_workspace {
  std::byte* data = nullptr;
  size_t size = 0;
};
using parallel_task = std::function<void(size_t index, task_workspace)>;

struct task_scope {
  size_t worker_count = 0;
  size_t chunk_size = 0;
  std::byte* workspace = nullptr;

  struct batch { size_t count; parallel_task task; };
  std::vector<batch> submitted[2];
};

// Runs `main` on the calling thread, and what it submitted on up to `worker_count` threads, each with its own chunk of
// the workspace. A count of 0 takes the default number of threads, without a workspace.
void run_parallel_tasks(size_t worker_count, size_t chunk_size, void* workspace,
                        const std::function<void(task_scope&)>& main);

// Submits task(0) to task(count - 1); only the main routine may. Those with flag 0 start before those with flag 1. With
// a single worker they run at once, in order, and have the whole workspace.
void parallel_task_submit(task_scope& scope, size_t count, int flag, parallel_task task);

// Returns when everything that was submitted is done. What is left at the end of the main routine needs no call.
void parallel_task_drain(task_scope& scope);

// The number of chunks that a classic layer cuts work of this size into.
size_t filter_thread_chunk_count(const filter_parameters* parameters, size_t work_size);

}  // namespace velt
