// Process-wide objects that can be used in a forked child, and while the process ends.
#pragma once

#include <atomic>
#include <cstddef>
#include <new>

namespace velt::platform {

// A recursive lock that is held for short times only. In a forked child it is free, whoever held it: so the data that
// it protects has to be changed by a single store. The fork doesn't wait for the lock, since the program's own fork
// handlers may wait for a thread that needs it.
class process_lock {
 public:
  process_lock();
  ~process_lock();
  process_lock(const process_lock&) = delete;
};

// Returns the result of make(), which is called at first use. A static object in a function would do the same, but a
// child that was forked while another thread creates the object would wait forever, and other threads may still use it
// when the process ends.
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
