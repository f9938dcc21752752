// The innermost loop of weights' gradients: sums over pixels of some channels, side by side, times a few on the other
// side of the layer, or times as many there, lane by lane. A sum is parted into chains of pixels, whose sums are joined
// in the end.
#pragma once

#include "kernels/convolution/term_kernels.h"

namespace velt {

inline constexpr size_t pixels_read_ahead = 8;          // chains are short: further ahead would miss more of each

// What becomes of a chain, for all columns at once. Sums stand in tiles of [columns][panel_width].
struct pixel_chain {
  int32_t wide, one;            // floats from the two bases to its first pixel,
  uint32_t first, count;        // and its terms, which are counted from there
  int16_t start;                // the tile from which it goes on; none: 0
  uint16_t place;               // its own tile. So many of those before it are added, the nearest first, and the result
  uint16_t joined;              // takes the place of the first of them
};
inline constexpr int16_t no_tile = -1;

struct pixel_sums {
  const float* wide;            // panel_width channels of a pixel at wide + term.wide
  const float* one;             // `columns` channels of a pixel at one + term.one
  size_t columns;
  const term* terms;            // pixels_read_ahead more can be read
  const pixel_chain* chains;
  size_t count;                 // of chains
  float* sums;
  size_t apart = 0;             // `add_by_lanes`: panel_width channels for each column, so many floats further
  size_t tile = 0;              // floats from one tile to the next, where there are more than its columns take
};

// What a column of a window sees, and the sum it adds to: floats from the row's first ones.
struct window_tap { int32_t image, sum; };

// The windows of some outputs in a row: sum += delta * element for each row and column of the window and each image,
// panel_width channels at a time.
struct window_sums {
  const float *deltas, *images;          // an output's deltas, and a position's elements, follow those before
  float* sums;                           // those of the window's rows follow each other
  const window_tap* taps;                // [output][column]
  size_t outputs, rows, columns;
  size_t count;                          // of images
  size_t line, next_delta, next_image;   // floats from one row of the window, and from one image, to the next
};

// Two lines that are read where they lie, and the sums of eight neighbouring columns: sums += deltas * image.
struct line_pair {
  const float *deltas, *image;
  float* sums;
};
struct line_places { size_t deltas, image; };            // floats from the first eight columns to others

struct pixel_kernels {
  void (*add)(const pixel_sums&), (*add_by_lanes)(const pixel_sums&);
  void (*add_windows)(const window_sums&);
  void (*add_lines)(const line_pair* pairs, size_t count, const line_places* places, size_t places_of_each);
};

namespace sse { extern const pixel_kernels pixel_table; }
namespace avx { extern const pixel_kernels pixel_table; }
namespace avx512 { extern const pixel_kernels pixel_table; }
inline constexpr builds pixel_table{sse::pixel_table, avx::pixel_table, avx512::pixel_table};

}  // namespace velt
