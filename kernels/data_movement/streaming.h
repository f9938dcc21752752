// Results that are written to memory past the caches. That is faster for large ones, since otherwise each line is read
// from memory before it is written; but whoever needs the results soon has to fetch them from memory again.
#pragma once

#include "foundation/config.h"
#include "kernels/data_movement/streaming_kernels.h"

#include <xmmintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

// Whether `bytes`, written by as many threads, leave the caches before anybody reads them.
inline bool leaves_caches(size_t bytes, size_t threads) { return bytes > beyond_caches * thread_count_for(threads); }

// Copies bytes in this way, in order for all threads. Both sides lie apart.
inline void stream_copy(void* to, const void* from, size_t bytes) {
  for_this_processor(stream_bytes)(static_cast<std::byte*>(to), static_cast<const std::byte*>(from), bytes);
  _mm_sfence();
}

inline constexpr size_t least_streamed = 8192;     // bytes: shorter runs are written as usual

// Writes n elements in this way that f(result, first, count) computes, each on its own: `count` of them from `first` on.
template <class F> void stream_elements(void* out, size_t element_size, size_t n, F&& f) {
  constexpr size_t block = 4096, line = 64, least = 16;      // bytes, bytes, elements: fewer may be computed otherwise
  if (n * element_size < least_streamed) return f(out, size_t{0}, n);
  alignas(line) std::byte results[block + least * sizeof(uint64_t)];
  const stream_kernel stream = for_this_processor(stream_bytes);
  std::byte* to = static_cast<std::byte*>(out);
  // The first block ends where a line of memory does, so that the others are whole lines.
  size_t count = (block - reinterpret_cast<uintptr_t>(to) % line) / element_size;
  for (size_t first = 0; first < n; first += count, to += count * element_size, count = block / element_size) {
    if (n - first < count + least) count = n - first;
    f(static_cast<void*>(results), first, count);
    stream(to, results, count * element_size);
  }
  _mm_sfence();
}

}  // namespace velt
