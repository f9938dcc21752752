// What the whole process shares, in a way that is sound in a forked child and while the process ends.
#pragma once

#include <atomic>
#include <cstddef>
#include <new>

namespace velt::platform {

// Held for a moment, by one thread at a time, which may take it again. A forked child finds it free, whoever held it:
// so what it guards is changed by a single store. The fork doesn't wait for it, since the program's own handlers may
// then wait for a thread that wants it.
class process_lock {
 public:
  process_lock();
  ~process_lock();
  process_lock(const process_lock&) = delete;
};

// What make() answers, made when it is first wanted. A static object in a function would do the same, but a child
// forked while another thread makes it would wait for ever, and other threads may still use it when the process ends.
template <auto make> auto& lazy_static() {
  using object = decltype(make());
  static constinit std::atomic<object*> made = nullptr;
  alignas(object) static constinit std::byte room[sizeof(object)] = {};
  if (object* const there = made.load(std::memory_order_acquire)) return *there;
  const process_lock lock;
  if (!made.load(std::memory_order_relaxed)) made.store(new (room) object(make()), std::memory_order_release);
  return *made.load(std::memory_order_relaxed);
}

}  // namespace velt::platform
