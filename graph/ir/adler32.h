// The Adler-32 checksum of RFC 1950.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

inline constexpr uint32_t adler32_of_no_bytes = 1;

// Returns the checksum of `data`. `initial` is `adler32_of_no_bytes`, or the checksum of the preceding data.
uint32_t compute_adler32(uint32_t initial, std::span<const std::byte> data);

}  // namespace velt
