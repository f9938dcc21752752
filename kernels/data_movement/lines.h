// Many short pieces of memory at equal distances.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

using line_mover = void (*)(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step,
                            std::byte* destination, ptrdiff_t destination_step);
namespace sse { extern const line_mover move_lines; }
namespace avx { extern const line_mover move_lines; }
namespace avx512 { extern const line_mover move_lines; }
inline constexpr builds move_lines{sse::move_lines, avx::move_lines, avx512::move_lines};

// Longer pieces, in bytes, are better moved one by one.
inline constexpr size_t longest_piece = 4096;

// Moves `count` pieces of `bytes` bytes: piece i from source + i * source_step to destination + i *
// destination_step. Steps are in bytes and may be negative or 0; both sides lie apart.
inline void move_line(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step,
                      std::byte* destination, ptrdiff_t destination_step) {
  for_this_processor(move_lines)(bytes, count, source, source_step, destination, destination_step);
}

}  // namespace velt
