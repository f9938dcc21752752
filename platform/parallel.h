// Runs loops on the threads of a pool. Nothing else in the library creates threads.
//
// The calling thread always takes part, so that nested and concurrent loops finish even if all other threads are busy.
// The threads are created at first use. After `fork`, the child creates a new pool. If a task throws an exception, no
// further tasks are started, and the exception is rethrown in the calling thread.
#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <type_traits>

namespace velt {

namespace platform {
using parallel_body = void (*)(void* context, size_t index, size_t worker);
// Implements `parallel_apply` without templates. If `max_workers` is 0, the number of cores is the limit.
void parallel_run(size_t item_count, size_t max_workers, parallel_body process_item, void* context);

// Keeps loops of the calling thread from using other threads, until `delay` has passed or the scope ends. These objects
// can't be nested.
class helper_delay {
 public:
  explicit helper_delay(std::chrono::microseconds delay);
  helper_delay(const helper_delay&) = delete;
  ~helper_delay();
  bool has_requested_helpers() const;          // whether a loop has requested other threads
};
}  // namespace platform

// Returns how many threads a loop gets if it requests `requested_threads`: at most one per core. Don't split a short
// loop into more chunks than that, because all threads would wait for the last chunk.
size_t available_threads(size_t requested_threads);

// Converts the flag `single_thread`, which operations of graphs have, to the maximum number of threads that functions
// take as an argument: 1, or 0 for no limit.
constexpr size_t thread_limit(bool single_thread) { return single_thread ? 1 : 0; }

// Calls f(index) for each index below `count`, in any order and on several threads. Returns when all calls have
// finished.
template <class F> void parallel_apply(size_t count, F&& f) {
  using callable = std::remove_reference_t<F>;
  constexpr size_t no_worker_limit = 0;
  platform::parallel_run(
      count, no_worker_limit, [](void* context, size_t index, size_t) { (*static_cast<callable*>(context))(index); },
      const_cast<void*>(static_cast<const void*>(std::addressof(f))));
}

// Calls f(index, worker) for each index below `count`, on at most `max_workers` threads (0: no limit). Worker numbers
// are below the limit. Calls with the same worker number never overlap, so each worker can have its own part of a
// scratch buffer.
template <class F> void parallel_apply(size_t count, size_t max_workers, F&& f) {
  using callable = std::remove_reference_t<F>;
  platform::parallel_run(
      count, max_workers,
      [](void* context, size_t index, size_t worker) { (*static_cast<callable*>(context))(index, worker); },
      const_cast<void*>(static_cast<const void*>(std::addressof(f))));
}

}  // namespace velt
