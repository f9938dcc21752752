// Non-temporal stores, which bypass the caches. For large results, they are faster than ordinary stores, which first
// read each cache line from memory. For results that are needed soon, they are slower, because the results have to be
// read from memory again.
#pragma once

#include "foundation/config.h"
#include "kernels/data_movement/streaming_kernels.h"

#include <xmmintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

// Whether non-temporal stores pay for a result of `bytes` bytes, because it is too large to stay in the caches until it
// is read. `threads` is the number of threads that write the result, or 0 for all cores.
inline bool exceeds_caches(size_t bytes, size_t threads) {
  return bytes > cached_bytes_per_core * resolve_thread_count(threads);
}

// Copies bytes with non-temporal stores. A fence after the stores makes other threads see them in order. Source and
// destination must not overlap.
inline void stream_copy(void* destination, const void* source, size_t bytes) {
  select_kernels_for_cpu(stream_bytes)(static_cast<std::byte*>(destination), static_cast<const std::byte*>(source),
                                       bytes);
  _mm_sfence();
}

// Minimum size in bytes of a run that is written with non-temporal stores.
inline constexpr size_t min_streamed_bytes = 8192;

// Writes an array to `out` with non-temporal stores. compute_elements(result, first, count) must compute `count`
// elements of the array, beginning with element `first`, and store them in `result`. Elements must not depend on each
// other.
template <class F> void stream_elements(void* out, size_t element_size, size_t element_count, F&& compute_elements) {
  constexpr size_t buffer_bytes = 4096, cache_line = 64;
  // `compute_elements` computes at least this many elements per call, because it might use another code path for fewer
  // elements. So a short rest is added to the last chunk.
  constexpr size_t min_chunk_length = 16;
  if (element_count * element_size < min_streamed_bytes) return compute_elements(out, size_t{0}, element_count);
  alignas(cache_line) std::byte buffer[buffer_bytes + min_chunk_length * sizeof(uint64_t)];
  const stream_kernel stream_copy = select_kernels_for_cpu(stream_bytes);
  std::byte* destination = static_cast<std::byte*>(out);
  // The first chunk ends at the end of a cache line, so that all other chunks consist of complete cache lines.
  size_t chunk_length = (buffer_bytes - reinterpret_cast<uintptr_t>(destination) % cache_line) / element_size;
  for (size_t first_element = 0; first_element < element_count;) {
    const size_t remaining_count = element_count - first_element;
    if (remaining_count < chunk_length + min_chunk_length) chunk_length = remaining_count;
    compute_elements(static_cast<void*>(buffer), first_element, chunk_length);
    stream_copy(destination, buffer, chunk_length * element_size);
    first_element += chunk_length;
    destination += chunk_length * element_size;
    chunk_length = buffer_bytes / element_size;
  }
  _mm_sfence();
}

}  // namespace velt
