// Many short pieces of memory at equal distances.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Longer pieces, in bytes, are better moved one by one.
inline constexpr size_t longest_piece = 4096;

// Rows of pieces, with the distances from piece to piece and from row to row, in bytes. They may be negative or 0.
struct piece_rows {
  size_t bytes, count, rows;                     // of a piece; pieces in a row
  struct side { ptrdiff_t step, row; } source, destination;
};
struct line_movers {
  void (*line)(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step, std::byte* destination,
               ptrdiff_t destination_step);
  void (*rows)(const piece_rows&, const std::byte* source, std::byte* destination);
};
namespace sse { extern const line_movers move_lines; }
namespace avx { extern const line_movers move_lines; }
namespace avx512 { extern const line_movers move_lines; }
inline constexpr builds move_lines{sse::move_lines, avx::move_lines, avx512::move_lines};

// Moves `count` pieces of `bytes` bytes: piece i from source + i * source_step to destination + i *
// destination_step. Both sides lie apart.
inline void move_line(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step,
                      std::byte* destination, ptrdiff_t destination_step) {
  for_this_processor(move_lines).line(bytes, count, source, source_step, destination, destination_step);
}

}  // namespace velt
