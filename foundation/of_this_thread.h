// What each thread keeps until it ends.
#pragma once

#include <cxxabi.h>

#include <type_traits>

extern "C" __attribute__((visibility("hidden"))) void* __dso_handle;     // this library

namespace velt {

// The calling thread's T, which gives back what it holds by `release()` when the thread ends. Objects that end later
// may still use the library: for them it begins afresh, which no `thread_local` with a destructor would.
template <class T> T& of_this_thread() {
  static_assert(std::is_trivially_destructible_v<T>);
  static constinit thread_local struct {
    T value;
    bool waits = false;                                // for the end of the thread
  } own;
  if (!own.waits) {
    own.waits = true;
    const auto end = [](void*) { own.value.release(), own = {}; };
    abi::__cxa_thread_atexit(end, &own, &__dso_handle);
  }
  return own.value;
}

}  // namespace velt
