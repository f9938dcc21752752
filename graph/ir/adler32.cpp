#include "graph/ir/adler32.h"

#include <algorithm>

namespace velt {

uint32_t compute_adler32(uint32_t initial, std::span<const std::byte> data) {
  constexpr uint32_t modulus = 65521;
  constexpr size_t max_chunk_size = 5504;       // `low` and `high` can't overflow while this many bytes are added
  constexpr uint32_t group_size = 64;
  uint32_t low = initial & 0xffff, high = initial >> 16;
  while (!data.empty()) {
    auto chunk = data.first(std::min(max_chunk_size, data.size()));
    data = data.subspan(chunk.size());
    // `high` is the sum of all values that `low` had. So each byte of a group is counted once for itself, and once for
    // each byte after it.
    for (; chunk.size() >= group_size; chunk = chunk.subspan(group_size)) {
      uint32_t sum = 0, weighted_sum = 0;
      for (uint32_t i = 0; i < group_size; ++i) {
        const auto byte = static_cast<uint32_t>(chunk[i]);
        sum += byte;
        weighted_sum += (group_size - i) * byte;
      }
      high += group_size * low + weighted_sum;
      low += sum;
    }
    for (const std::byte byte : chunk) {
      low += static_cast<uint32_t>(byte);
      high += low;
    }
    low %= modulus;
    high %= modulus;
  }
  return high << 16 | low;
}

}  // namespace velt
