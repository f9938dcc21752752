// Thread-local scratch buffers.
#pragma once

#include "foundation/checked.h"

#include <array>
#include <cstddef>

namespace velt {

// Returns the calling thread's scratch buffer: at least `bytes` bytes, uninitialized, aligned to 4096 bytes. All calls
// on a thread return the same buffer. So a function that uses the buffer must not call another one that does, and must
// not start a parallel loop, whose tasks may use the buffer. Throws std::bad_alloc.
void* thread_scratch(size_t bytes);
// Returns the scratch buffer as a T, without constructing the T.
template <class T> T& thread_scratch() { return *static_cast<T*>(thread_scratch(sizeof(T))); }

// Returns arrays of floats in the scratch buffer of the calling thread, one for each size. They are uninitialized, and
// start at cache lines. The next call returns the same memory.
template <size_t N> std::array<float*, N> scratch_arrays(const size_t (&float_counts)[N]) {
  constexpr size_t floats_per_cache_line = 16;
  size_t total_floats = 0;
  for (const size_t count : float_counts) total_floats += round_up(count, floats_per_cache_line);
  auto* next_array = static_cast<float*>(thread_scratch(total_floats * sizeof(float)));
  std::array<float*, N> arrays;
  for (size_t i = 0; i < N; ++i) {
    arrays[i] = next_array;
    next_array += round_up(float_counts[i], floats_per_cache_line);
  }
  return arrays;
}

}  // namespace velt
