// Many short pieces of memory at equal distances.
#pragma once

#include <cstddef>

namespace velt {

// Moves `count` pieces of `bytes` bytes: piece i from source + i * source_step to destination + i *
// destination_step. Steps are in bytes and may be negative or 0; both sides lie apart.
void move_line(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step,
               std::byte* destination, ptrdiff_t destination_step);

}  // namespace velt
