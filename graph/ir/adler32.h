// The checksum of RFC 1950.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

// Continues from `initial`, 1 at the start: the sum of the bytes in the low half, the sum of those sums above.
uint32_t compute_adler32(uint32_t initial, std::span<const std::byte> data);

}  // namespace velt
