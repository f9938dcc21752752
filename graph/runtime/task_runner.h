// The workers of one execution. Only the few executors that share out variable work use it; all others call
// `parallel_apply` directly.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

namespace velt {

// Workers for a kind that the compiler wrote into a function: 1 one, 2 performance cores, 3 all cores,
// 4 clusters (3 or more, else 2), 5 all clusters; anything else one.
uint64_t task_runner_thread_count(int32_t kind);

class task_runner {
 public:
  using work = std::function<int(uint64_t item, uint64_t worker)>;

  explicit task_runner(int32_t kind = 0) : workers_(task_runner_thread_count(kind)) {}
  uint64_t workers() const { return workers_; }

  // Runs every item and answers 0, or the first failure. Once an item has failed no further one starts, and
  // later loops answer that failure at once. Worker numbers are below `workers()`.
  int parallel_for(uint64_t items, const work& run);

 private:
  uint64_t workers_;
  int failure_ = 0;
};

}  // namespace velt
