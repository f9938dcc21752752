/*
 * Copies a block in three parts: an ordinary head up to the destination's next line boundary,
 * streamed whole lines, and an ordinary tail.
 */
#include "kernels/data_movement/streaming_kernels.h"
#include "kernels/simd/cache_line.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

void stream_copy(std::byte* destination, const std::byte* source, size_t bytes) {
  // The unsigned negation wraps: with 64-byte lines, address 70 gives 58, and an aligned address
  // gives 0.
  const size_t bytes_to_next_line = -reinterpret_cast<uintptr_t>(destination) % cache_line_size;
  const size_t head_bytes = std::min(bytes, bytes_to_next_line);
  std::memcpy(destination, source, head_bytes);
  destination += head_bytes;
  source += head_bytes;
  bytes -= head_bytes;
  for (; bytes >= cache_line_size; bytes -= cache_line_size, destination += cache_line_size, source += cache_line_size)
    stream_cache_line(destination, source);
  std::memcpy(destination, source, bytes);
}

}  // namespace

constinit const stream_kernel stream_bytes = stream_copy;

}  // namespace velt::VELT_ISA
