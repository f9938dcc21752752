// The workers of one execution. Only the few executors that share out variable work use it; all others call
// `parallel_apply` directly.
#pragma once

#include "platform/parallel.h"

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace velt {

// Workers for a kind that the compiler wrote into a function: 1 one, 2 performance cores, 3 all cores,
// 4 clusters (3 or more, else 2), 5 all clusters; anything else one.
uint64_t task_runner_thread_count(int32_t kind);

class task_runner {
 public:
  explicit task_runner(int32_t kind = 0) : workers_(task_runner_thread_count(kind)) {}
  uint64_t workers() const { return workers_; }

  // Calls run(item, worker) for every item and answers 0, or the first failure. Returns when every item that
  // has started has ended. Once an item has failed no further one starts, and later loops answer that failure at
  // once. Worker numbers are below `workers()`. Loops follow each other: an item must not start one.
  template <class Run> int parallel_for(uint64_t items, Run&& run) {
    if (failure_) return failure_;
    if (workers_ == 1 || items == 1) {
      for (uint64_t i = 0; i < items && !failure_; ++i) failure_ = run(i, uint64_t{0});
      return failure_;
    }
    std::atomic<int> failure = 0;
    parallel_apply(items, workers_, [&](size_t item, size_t worker) {
      if (failure.load(std::memory_order_relaxed)) return;
      int none = 0;
      if (const int result = run(uint64_t{item}, uint64_t{worker})) failure.compare_exchange_strong(none, result);
    });
    return failure_ = failure;
  }

 private:
  uint64_t workers_;
  int failure_ = 0;
};

}  // namespace velt
