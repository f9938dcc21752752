#include "kernels/data_movement/streaming_kernels.h"
#include "kernels/simd/cache_line.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

void stream(std::byte* to, const std::byte* from, size_t bytes) {
  const size_t head = std::min(bytes, -reinterpret_cast<uintptr_t>(to) % cache_line_size);
  std::memcpy(to, from, head);
  to += head, from += head, bytes -= head;
  for (; bytes >= cache_line_size; bytes -= cache_line_size, to += cache_line_size, from += cache_line_size)
    stream_cache_line(to, from);
  std::memcpy(to, from, bytes);
}

}  // namespace

constinit const stream_kernel stream_bytes = stream;

}  // namespace velt::VELT_ISA
