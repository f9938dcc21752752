// Copies of many short pieces of memory that lie at equal distances: columns, channels, every second element.
#pragma once

#include "foundation/kernel_builds.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>

namespace velt {

// Longer pieces, in bytes, are better moved one by one.
inline constexpr size_t longest_piece = 4096;

// Rows of pieces, with the distances from piece to piece and from row to row, in bytes. They may be negative or 0.
struct piece_rows {
  size_t bytes, count, rows;                     // of a piece; pieces in a row
  struct side { ptrdiff_t step, row; } source, destination;
};

// Rows of at most `longest_shuffled` bytes, one behind the other, whose bytes lie as close together in the source:
// colours in another order, pixels without one of them, images seen in a mirror.
inline constexpr size_t longest_shuffled = 16;
struct shuffled_rows {
  size_t element, bytes, rows;                   // bytes of an element, which stay together, and of a row
  ptrdiff_t step;                                // from row to row in the source; not 0
  ptrdiff_t from[longest_shuffled];              // where the bytes of a row lie, seen from its place in the source
  size_t lines = 1;                              // of such rows, at these distances
  ptrdiff_t source_line = 0, destination_line = 0;

  // Whether they are what this is for, and enough to be worth it.
  bool fit() const {
    constexpr auto close = static_cast<ptrdiff_t>(longest_shuffled);
    const auto [least, most] = std::minmax_element(from, from + bytes);
    return rows >= 32 && step != 0 && std::abs(step) <= close && *most - *least < close;
  }
};
struct line_movers {
  void (*line)(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step, std::byte* destination,
               ptrdiff_t destination_step);
  void (*rows)(const piece_rows&, const std::byte* source, std::byte* destination);
  void (*shuffle)(const shuffled_rows&, const std::byte* source, std::byte* destination);
};
VELT_BUILDS(line_movers, move_lines);

// Moves `count` pieces of `bytes` bytes: piece i from source + i * source_step to destination + i *
// destination_step. Both sides lie apart.
inline void move_line(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step,
                      std::byte* destination, ptrdiff_t destination_step) {
  for_this_processor(move_lines).line(bytes, count, source, source_step, destination, destination_step);
}

}  // namespace velt
