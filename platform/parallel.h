// The thread pool of the process. Nothing else in the library creates threads.
//
// The calling thread always takes part, so that a nested or concurrent call finishes even if all other threads are
// busy. Threads are created at first use. After `fork`, the child creates a pool of its own. An exception ends the loop
// early (tasks that have begun are finished) and is rethrown in the caller.
#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <type_traits>

namespace velt {

namespace platform {
using parallel_body = void (*)(void* context, size_t index, size_t worker);
// The untyped form behind the templates below. `limit` 0 means as many workers as there are cores.
void parallel_run(size_t count, size_t limit, parallel_body body, void* context);

// Keeps loops of this thread from using other threads until the time `delay` has passed. There can be one such object
// at a time.
class helper_delay {
 public:
  explicit helper_delay(std::chrono::microseconds delay);
  helper_delay(const helper_delay&) = delete;
  ~helper_delay();
  bool was_wanted() const;                     // whether a loop has asked for other threads so far
};
}  // namespace platform

// Returns how many threads a loop gets if it asks for `threads`: there is one per core. If a short loop is split into
// more chunks than that, all threads wait for the last chunk.
size_t available_threads(size_t threads);

// Calls f(index) for every index below `count`, in any order and on any thread, and returns when all are done.
template <class F> void parallel_apply(size_t count, F&& f) {
  using callable = std::remove_reference_t<F>;
  platform::parallel_run(
      count, 0, [](void* context, size_t index, size_t) { (*static_cast<callable*>(context))(index); },
      const_cast<void*>(static_cast<const void*>(std::addressof(f))));
}

// The same with f(index, worker) on at most `limit` threads; worker numbers are below the limit, and one
// worker never runs two items at the same time, so each may own a slice of scratch memory.
template <class F> void parallel_apply(size_t count, size_t limit, F&& f) {
  using callable = std::remove_reference_t<F>;
  platform::parallel_run(
      count, limit,
      [](void* context, size_t index, size_t worker) { (*static_cast<callable*>(context))(index, worker); },
      const_cast<void*>(static_cast<const void*>(std::addressof(f))));
}

}  // namespace velt
