#include "graph/ir/adler32.h"

#include <algorithm>

namespace velt {

uint32_t compute_adler32(uint32_t initial, std::span<const std::byte> data) {
  constexpr uint32_t modulus = 65521;
  constexpr size_t block = 5504;                // both sums fit into 32 bits that long
  constexpr uint32_t step = 64;
  uint32_t low = initial & 0xffff, high = initial >> 16;
  while (!data.empty()) {
    auto part = data.first(std::min(block, data.size()));
    data = data.subspan(part.size());
    // Every byte of a step counts once more for each byte behind it: weights 64 down to 1.
    for (; part.size() >= step; part = part.subspan(step)) {
      uint32_t sum = 0, weighted = 0;
      for (uint32_t i = 0; i < step; ++i) {
        const auto byte = static_cast<uint32_t>(part[i]);
        sum += byte;
        weighted += (step - i) * byte;
      }
      high += step * low + weighted;
      low += sum;
    }
    for (const std::byte byte : part) {
      low += static_cast<uint32_t>(byte);
      high += low;
    }
    low %= modulus;
    high %= modulus;
  }
  return high << 16 | low;
}

}  // namespace velt
