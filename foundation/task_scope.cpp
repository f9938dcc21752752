#include "foundation/task_scope.h"

#include "foundation/config.h"
#include "foundation/filter.h"
#include "platform/parallel.h"

#include <utility>

namespace velt {

void run_parallel_tasks(size_t worker_count, size_t chunk_size, void* workspace,
                        const std::function<void(task_scope&)>& main_routine) {
  task_scope scope{worker_count, chunk_size, static_cast<std::byte*>(workspace), {}};
  if (worker_count == 0) scope = {get_global_config().default_thread_count, 0, nullptr, {}};
  main_routine(scope);
  parallel_task_drain(scope);
}

void parallel_task_submit(task_scope& scope, size_t count, int phase, parallel_task task) {
  if (scope.worker_count >= 2) {
    if (count > 0) scope.submitted[phase != 0].push_back({count, std::move(task)});
    return;
  }
  for (size_t i = 0; i < count; ++i) task(i, {scope.workspace, scope.worker_count * scope.chunk_size});
}

void parallel_task_drain(task_scope& scope) {
  size_t total = 0;
  for (const auto& batches : scope.submitted)
    for (const auto& batch : batches) total += batch.count;
  parallel_apply(total, scope.worker_count, [&](size_t index, size_t worker) {
    const task_workspace worker_workspace{scope.workspace ? scope.workspace + worker * scope.chunk_size : nullptr,
                                          scope.chunk_size};
    for (const auto& batches : scope.submitted)
      for (const auto& batch : batches) {
        if (index < batch.count) return batch.task(index, worker_workspace);
        index -= batch.count;
      }
  });
  for (auto& batches : scope.submitted) batches.clear();
}

size_t filter_thread_chunk_count(const filter_parameters* parameters, size_t work_size) {
  const size_t chunks = work_size < 0x40000 ? 1 : layer_thread_count(parameters ? *parameters : filter_parameters{});
  return chunks + chunks / 2;
}

}  // namespace velt
