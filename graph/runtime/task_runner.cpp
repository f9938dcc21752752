/*
 * Derives a worker count from the global processor record, at least 1 even where its core counts
 * are 0.
 */
#include "graph/runtime/task_runner.h"

#include "foundation/config.h"

#include <algorithm>

namespace velt {

uint64_t task_runner_thread_count(int32_t kind) {
  const processor_record& processor = get_global_config().processor;
  switch (kind) {
    case 2: return std::max(processor.performance_cores, 1u);
    case 3: return std::max(processor.performance_cores + processor.efficiency_cores, 1u);
    // A single cluster still gives 2, so `parallel_for` runs serially only for one item.
    case 4: return std::max(processor.performance_clusters, 2u);
    case 5: return std::max(processor.performance_clusters + processor.efficiency_clusters, 1u);
    default: return 1;
  }
}

}  // namespace velt
