#include "graph/ir/adler32.h"

#include <algorithm>

namespace velt {

// Adds bytes to the two sums of an Adler-32 checksum: `low` is the sum of all bytes, and `high` the sum of all values
// that `low` had. Groups of 64 bytes are added at once, which the compiler can vectorize.
static void add_bytes(std::span<const std::byte> bytes, uint32_t& low, uint32_t& high) {
  // `high` is the sum of all values that `low` had. So each byte of a group is counted once for itself, and once for
  // each byte after it.
  constexpr uint32_t group_size = 64;
  while (bytes.size() >= group_size) {
    uint32_t sum = 0, weighted_sum = 0;
    for (uint32_t i = 0; i < group_size; ++i) {
      const auto byte = static_cast<uint32_t>(bytes[i]);
      sum += byte;
      weighted_sum += (group_size - i) * byte;
    }
    high += group_size * low + weighted_sum;
    low += sum;
    bytes = bytes.subspan(group_size);
  }
  for (const std::byte byte : bytes) {
    low += static_cast<uint32_t>(byte);
    high += low;
  }
}

// Returns the Adler-32 checksum of `data`. `initial` is the checksum of the preceding data, or that of no data.
uint32_t compute_adler32(uint32_t initial, std::span<const std::byte> data) {
  constexpr uint32_t modulus = 65521;
  constexpr size_t max_chunk_size = 5504;       // `low` and `high` can't overflow while this many bytes are added
  uint32_t low = initial & 0xffff;              // sum of all bytes
  uint32_t high = initial >> 16;                // sum of all values that `low` had
  while (!data.empty()) {
    const auto chunk = data.first(std::min(max_chunk_size, data.size()));
    add_bytes(chunk, low, high);
    low %= modulus;
    high %= modulus;
    data = data.subspan(chunk.size());
  }
  return high << 16 | low;
}

}  // namespace velt
