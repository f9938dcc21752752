// Thread-local objects that are released when their thread ends.
#pragma once

#include "platform/process_lock.h"

#include <pthread.h>

#include <optional>
#include <type_traits>

namespace velt {

template <class T> struct thread_slot {
  T value;
  bool is_registered = false;                          // whether `release_value` is called when the thread ends

  static void release_value(void* pointer) {
    auto& slot = *static_cast<thread_slot*>(pointer);
    slot.value.release();
    slot = {};
  }
  static std::optional<pthread_key_t> make_key() {
    pthread_key_t key;
    return pthread_key_create(&key, release_value) == 0 ? std::optional(key) : std::nullopt;
  }
};

// Returns the calling thread's object of type T. Its `release()` is called when the thread ends. Destructors that run
// even later may still use the library; they get a new object. `thread_local` objects with destructors can't do this.
// Besides, registering their destructors takes the dynamic loader's lock, which a caller may hold while it waits for
// helper threads.
template <class T> T& per_thread() {
  static_assert(std::is_trivially_destructible_v<T>);
  static constinit thread_local thread_slot<T> slot;
  if (!slot.is_registered) {
    const std::optional<pthread_key_t>& key = platform::lazy_static<thread_slot<T>::make_key>();
    slot.is_registered = !key || pthread_setspecific(*key, &slot) == 0;
  }
  return slot.value;
}

}  // namespace velt
