// The process's one pool of threads. Nothing else in the library makes a thread.
//
// The calling thread always takes part, so that a nested or concurrent call finishes whatever the pool is
// doing. Threads start at first use. After `fork` the child begins with a pool of its own. An exception
// ends the loop early (started items finish) and comes back to the caller.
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

// Until so much time has passed, this thread's loops find no other threads. One at a time.
class helper_delay {
 public:
  explicit helper_delay(std::chrono::microseconds alone);
  helper_delay(const helper_delay&) = delete;
  ~helper_delay();
  bool was_wanted() const;                     // by any loop so far
};
}  // namespace platform

// How many of `threads` threads a loop can find: there is one for each core. Whoever cuts short loops into a piece for
// each would wait for the last one.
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
