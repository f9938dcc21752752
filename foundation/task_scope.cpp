#include "foundation/task_scope.h"

#include "foundation/config.h"
#include "foundation/filter.h"
#include "platform/parallel.h"

#include <utility>

namespace velt {

namespace {

task_workspace get_worker_workspace(const task_scope& scope, size_t worker) {
  std::byte* const data = scope.workspace ? scope.workspace + worker * scope.workspace_per_worker : nullptr;
  return {.data = data, .size = scope.workspace_per_worker};
}

// Runs task number `index`, counted from the first task of the first batch.
void run_submitted_task(const task_scope& scope, size_t index, const task_workspace& workspace) {
  for (const auto& batches : scope.submitted_batches) {
    for (const auto& batch : batches) {
      if (index < batch.task_count) return batch.task(index, workspace);
      index -= batch.task_count;
    }
  }
}

}  // namespace
// Runs `main_routine`, which submits parallel tasks to the scope, and then waits for the tasks. They use up to
// `worker_count` threads, and each thread has `workspace_per_worker` bytes of the workspace. If `worker_count` is 0,
// the default number of threads is used, without a workspace.
void run_parallel_tasks(size_t worker_count, size_t workspace_per_worker, void* workspace,
                        const std::function<void(task_scope&)>& main_routine) {
  task_scope scope;
  if (worker_count == 0) {
    scope.worker_count = get_global_config().default_thread_count;
  } else {
    scope.worker_count = worker_count;
    scope.workspace_per_worker = workspace_per_worker;
    scope.workspace = static_cast<std::byte*>(workspace);
  }
  main_routine(scope);
  parallel_task_drain(scope);
}

void parallel_task_submit(task_scope& scope, size_t task_count, int phase, parallel_task task) {
  if (scope.worker_count >= 2) {
    auto& batches = scope.submitted_batches[phase == 0 ? 0 : 1];
    if (task_count > 0) batches.push_back({.task_count = task_count, .task = std::move(task)});
    return;
  }
  const task_workspace whole_workspace{
      .data = scope.workspace, .size = scope.worker_count * scope.workspace_per_worker};
  for (size_t i = 0; i < task_count; ++i) task(i, whole_workspace);
}

void parallel_task_drain(task_scope& scope) {
  size_t total_tasks = 0;
  for (const auto& batches : scope.submitted_batches)
    for (const auto& batch : batches) total_tasks += batch.task_count;
  parallel_apply(total_tasks, scope.worker_count, [&](size_t index, size_t worker) {
    run_submitted_task(scope, index, get_worker_workspace(scope, worker));
  });
  for (auto& batches : scope.submitted_batches) batches.clear();
}

size_t filter_thread_chunk_count(const filter_parameters* parameters, size_t work_size) {
  constexpr size_t min_parallel_work = size_t{1} << 18;
  if (work_size < min_parallel_work) return 1;
  const size_t thread_count = layer_thread_count(parameters ? *parameters : filter_parameters{});
  return thread_count + thread_count / 2;
}

}  // namespace velt
