// Objects of which each thread has its own, until the thread ends.
#pragma once

#include "platform/process_lock.h"

#include <pthread.h>

#include <optional>
#include <type_traits>

namespace velt {

template <class T> struct thread_slot {
  T value;
  bool waits = false;                                  // for the end of the thread

  static void end(void* own) {
    auto& kept = *static_cast<thread_slot*>(own);
    kept.value.release();
    kept = {};
  }
  static std::optional<pthread_key_t> make_key() {
    pthread_key_t key;
    return pthread_key_create(&key, end) == 0 ? std::optional(key) : std::nullopt;
  }
};

// Returns the T of the calling thread. Its `release()` is called when the thread ends, and frees what it holds. Objects
// that are destroyed later may still use the library: for them the T starts afresh, which a `thread_local` with a
// destructor wouldn't do. Such a destructor is also registered under the loader's lock, which a caller may hold while
// it waits for its helper threads.
template <class T> T& per_thread() {
  static_assert(std::is_trivially_destructible_v<T>);
  static constinit thread_local thread_slot<T> own;
  if (!own.waits) {
    const std::optional<pthread_key_t>& key = platform::lazy_static<thread_slot<T>::make_key>();
    own.waits = !key || pthread_setspecific(*key, &own) == 0;
  }
  return own.value;
}

}  // namespace velt
