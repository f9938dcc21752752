// Non-temporal stores, which bypass the caches. They are faster for large results, since an ordinary store first reads
// its cache line from memory. But if the results are needed soon, they have to be read from memory again.
#pragma once

#include "foundation/config.h"
#include "kernels/data_movement/streaming_kernels.h"

#include <xmmintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

// Whether a result of `bytes` bytes, written by `threads` threads (0: all), is evicted from the caches before it is
// read.
inline bool exceeds_caches(size_t bytes, size_t threads) {
  return bytes > cached_bytes_per_core * thread_count_for(threads);
}

// Copies bytes with non-temporal stores, followed by a fence, so that other threads see them in order. Source and
// destination don't overlap.
inline void stream_copy(void* destination, const void* source, size_t bytes) {
  for_this_processor(stream_bytes)(static_cast<std::byte*>(destination), static_cast<const std::byte*>(source), bytes);
  _mm_sfence();
}

inline constexpr size_t min_streamed_bytes = 8192;  // in bytes; shorter runs are written with ordinary stores

// Computes n elements with f(result, first, count), which stores `count` elements from number `first` on in `result`,
// and writes them with non-temporal stores. Elements must not depend on each other.
template <class F> void stream_elements(void* out, size_t element_size, size_t n, F&& f) {
  // Sizes are in bytes. `f` always gets at least `min_count` elements, since it may compute fewer with other code.
  constexpr size_t buffer_size = 4096, cache_line = 64, min_count = 16;
  if (n * element_size < min_streamed_bytes) return f(out, size_t{0}, n);
  alignas(cache_line) std::byte buffer[buffer_size + min_count * sizeof(uint64_t)];
  const stream_kernel stream = for_this_processor(stream_bytes);
  std::byte* destination = static_cast<std::byte*>(out);
  // The first block ends at the end of a cache line, so that all others consist of whole lines.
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
