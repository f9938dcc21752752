// Non-temporal stores, which bypass the caches. They are faster for large results, because an ordinary store first
// reads its cache line from memory. For results that are needed soon, they are slower, because the results have to be
// read from memory again.
#pragma once

#include "foundation/config.h"
#include "kernels/data_movement/streaming_kernels.h"

#include <xmmintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

// Whether a result of `bytes` bytes is evicted from the caches before it is read again, if `threads` threads write it
// (0: all).
inline bool exceeds_caches(size_t bytes, size_t threads) {
  return bytes > cached_bytes_per_core * resolve_thread_count(threads);
}

// Copies bytes with non-temporal stores. A fence after the stores makes other threads see them in order. Source and
// destination must not overlap.
inline void stream_copy(void* destination, const void* source, size_t bytes) {
  for_this_processor(stream_bytes)(static_cast<std::byte*>(destination), static_cast<const std::byte*>(source), bytes);
  _mm_sfence();
}

inline constexpr size_t min_streamed_bytes = 8192;  // in bytes; shorter results are written with ordinary stores

// Computes n elements and writes them to `out` with non-temporal stores. f(result, first, count) computes `count`
// elements, beginning with element `first`, and stores them in `result`. Elements must not depend on each other.
template <class F> void stream_elements(void* out, size_t element_size, size_t n, F&& f) {
  // In bytes, except `min_count`. f computes at least `min_count` elements per call, because it might use other code
  // for fewer.
  constexpr size_t buffer_size = 4096, cache_line = 64, min_count = 16;
  if (n * element_size < min_streamed_bytes) return f(out, size_t{0}, n);
  alignas(cache_line) std::byte buffer[buffer_size + min_count * sizeof(uint64_t)];
  const stream_kernel stream = for_this_processor(stream_bytes);
  std::byte* destination = static_cast<std::byte*>(out);
  // The first block ends at the end of a cache line, so that all other blocks consist of complete cache lines.
  size_t count = (buffer_size - reinterpret_cast<uintptr_t>(destination) % cache_line) / element_size;
  for (size_t first = 0; first < n;
       first += count, destination += count * element_size, count = buffer_size / element_size) {
    if (n - first < count + min_count) count = n - first;
    f(static_cast<void*>(buffer), first, count);
    stream(destination, buffer, count * element_size);
  }
  _mm_sfence();
}

}  // namespace velt
