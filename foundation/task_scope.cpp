#include "foundation/task_scope.h"

#include "foundation/config.h"
#include "foundation/filter.h"
#include "platform/parallel.h"

#include <utility>

namespace velt {

void run_parallel_tasks(size_t worker_count, size_t workspace_per_worker, void* workspace,
                        const std::function<void(task_scope&)>& main_routine) {
  task_scope scope{worker_count, workspace_per_worker, static_cast<std::byte*>(workspace), {}};
  if (worker_count == 0) scope = {get_global_config().default_thread_count, 0, nullptr, {}};
  main_routine(scope);
  parallel_task_drain(scope);
}

void parallel_task_submit(task_scope& scope, size_t task_count, int phase, parallel_task task) {
  if (scope.worker_count >= 2) {
    if (task_count > 0) scope.submitted_batches[phase != 0].push_back({task_count, std::move(task)});
    return;
  }
  for (size_t i = 0; i < task_count; ++i) task(i, {scope.workspace, scope.worker_count * scope.workspace_per_worker});
}

void parallel_task_drain(task_scope& scope) {
  size_t total_tasks = 0;
  for (const auto& batches : scope.submitted_batches)
    for (const auto& batch : batches) total_tasks += batch.task_count;
  parallel_apply(total_tasks, scope.worker_count, [&](size_t index, size_t worker) {
    const task_workspace worker_workspace{
        scope.workspace ? scope.workspace + worker * scope.workspace_per_worker : nullptr, scope.workspace_per_worker};
    for (const auto& batches : scope.submitted_batches)
      for (const auto& batch : batches) {
        if (index < batch.task_count) return batch.task(index, worker_workspace);
        index -= batch.task_count;
      }
  });
  for (auto& batches : scope.submitted_batches) batches.clear();
}

size_t filter_thread_chunk_count(const filter_parameters* parameters, size_t work_size) {
  const size_t chunks = work_size < 0x40000 ? 1 : layer_thread_count(parameters ? *parameters : filter_parameters{});
  return chunks + chunks / 2;
}

}  // namespace velt
