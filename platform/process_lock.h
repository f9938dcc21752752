// Creates process-wide objects that stay usable in a forked child, and in other threads while the process ends.
#pragma once

#include <atomic>
#include <cstddef>
#include <new>

namespace velt::platform {

// A recursive lock for short critical sections. A forked child can always take it, even if another thread held it
// during the fork. So protected data must be valid at any time: change it with a single store. (The fork can't wait for
// the lock, because the program's fork handlers may then wait for a thread that needs the lock.)
class process_lock {
 public:
  process_lock();
  ~process_lock();
  process_lock(const process_lock&) = delete;
};

// Returns a process-wide object that make() creates at first use. Static variables in functions have two disadvantages:
// a child that is forked during their initialization would wait forever, and they are destroyed at exit, while other
// threads may still use them.
template <auto make> auto& lazy_static() {
  using object = decltype(make());
  static constinit std::atomic<object*> instance = nullptr;
  alignas(object) static constinit std::byte storage[sizeof(object)] = {};
  if (object* const existing = instance.load(std::memory_order_acquire)) return *existing;
  const process_lock lock;
  if (!instance.load(std::memory_order_relaxed))
    instance.store(new (storage) object(make()), std::memory_order_release);
  return *instance.load(std::memory_order_relaxed);
}

}  // namespace velt::platform
