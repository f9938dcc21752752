// The innermost loops of weights' gradients. The gradient of a weight is a sum, over the pixels that it met, of an
// element of the image times the gradient of a result. Each sum is parted into chains of pixels, whose sums are added
// in the end: see gradient/pixel_chains.h.
#pragma once

#include "kernels/convolution/term_kernels.h"

namespace velt {

inline constexpr size_t pixels_read_ahead = 8;          // chains are short: further ahead would miss more of each

// A chain, for all columns of a call at once. Sums stand in tiles of [columns][panel_width], which are numbered.
struct pixel_chain {
  int32_t wide, one;            // floats from the two bases to its first pixel,
  uint32_t first, count;        // and its terms, whose places count from that pixel
  int16_t start;                // the tile that holds what it begins with, or `no_tile`: with 0
  uint16_t place;               // the tile that its sum goes to,
  uint16_t joined;              // or, added to so many tiles before that, to the first of these
};
inline constexpr int16_t no_tile = -1;

// `add` multiplies panel_width channels of one side of the layer, in the lanes, by each of a few channels of the other.
struct pixel_sums {
  const float* wide;            // panel_width channels of a pixel at wide + term.wide
  const float* one;             // `columns` channels of a pixel at one + term.one
  size_t columns;
  const term* terms;            // pixels_read_ahead more can be read
  const pixel_chain* chains;
  size_t count;                 // of chains
  float* sums;
  size_t lanes = panel_width;   // that anybody reads: the first ones of each panel
};

// The element under a column of a window, and the sum that it adds to: floats from the first ones of a row.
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

// Rows of planes, read where they lie, for some weights at once: sum += delta * element, row by row, and for each
// column image by image. Columns go to eight neighbouring sums in turn, and come in fours; or all go to the first one.
// Each pair stands for the weights of some outputs, whose sums follow each other: there is room for an even number.
struct plane_pair { const float *deltas, *image; float* sums; };
struct plane_places { size_t deltas, image; };
struct plane_sums {
  const plane_pair* pairs = nullptr;
  size_t count = 0;                      // of pairs
  size_t outputs = 1, next_output = 0;   // floats between their deltas
  bool in_turn = false;
  size_t rows = 0, columns = 0, images = 1;
  plane_places next_row{}, next_image{}; // floats from one to the next
};

struct pixel_kernels {
  void (*add)(const pixel_sums&);
  void (*add_windows)(const window_sums&);
  void (*add_planes)(const plane_sums&);
};

VELT_BUILDS(pixel_kernels, pixel_table);

}  // namespace velt
