// Kernels of weight gradients. The gradient of a weight is the sum, over all pixels at which the weight was used, of
// the input element times the gradient of the result. This sum is split into partial sums, which are merged at the end:
// see gradient/partial_sums.h.
#pragma once

#include "kernels/convolution/term_kernels.h"

namespace velt {

inline constexpr size_t pixel_prefetch_distance = 8;    // partial sums are short: a longer distance would miss more of
                                                        // each

// A partial sum, for all columns of a call. The sums are stored in numbered tiles of [column][panel_width].
struct partial_sum {
  int32_t vector_offset, scalar_offset;  // of its first pixel, in floats
  uint32_t first_term, term_count;  // its terms, whose offsets are relative to that pixel
  int16_t initial_tile;         // has the initial values; no_tile: these are 0
  uint16_t tile;                // for the result,
  uint16_t merged_tiles;        // or how many preceding tiles are added: the total goes to the first of these
};
inline constexpr int16_t no_tile = -1;

// Multiplies channels of one side of the layer, which are in the lanes, by each of a few channels of the other side.
struct pixel_product_args {
  const float* vectors;         // panel_width channels of a pixel, at vectors + term.vector_offset
  const float* scalars;         // `columns` channels of a pixel, at scalars + term.scalar_offset
  size_t columns;
  const term* terms;            // followed by at least pixel_prefetch_distance others
  const partial_sum* partial_sums;
  size_t partial_sum_count;
  float* sums;
  size_t lanes = panel_width;   // used lanes of each panel
};

// For a column of a window: offsets in floats of the input element, and of the sum that its product is added to.
struct window_tap { int32_t input_offset, sum_offset; };

// Adds delta * element to the sum of each row and column of a window, for some adjacent outputs and all images.
// Operands and sums have panel_width channels.
struct window_gradient_args {
  const float *deltas, *images;          // panel_width floats for each output, and for each input position
  float* sums;                           // those of a window column are contiguous: [row][panel_width]
  const window_tap* taps;                // [output][column]
  size_t outputs, rows, columns;
  size_t image_count;
  size_t row_stride, delta_stride, image_stride;  // in floats; row_stride is that of `images`
};

// Adds delta * element to the sums of some weights, and reads the planes in place: row by row, and for each column,
// image by image. With is_interleaved, columns are distributed to 8 adjacent sums, and their number is a multiple of 4;
// otherwise all of them are added to the first sum. Each pair is for the weights between an input channel and some
// output channels. There are 8 sums for each output channel, and memory for an even number of output channels.
struct plane_pair { const float *deltas, *image; float* sums; };
struct plane_offsets { size_t deltas, image; };
struct plane_gradient_args {
  const plane_pair* pairs = nullptr;
  size_t pair_count = 0;
  size_t outputs = 1, output_stride = 0;  // of the deltas, in floats
  bool is_interleaved = false;
  size_t rows = 0, columns = 0, images = 1;
  plane_offsets row_strides{}, image_strides{}; // in floats
};

struct pixel_kernels {
  void (*add_outer_products)(const pixel_product_args&);
  void (*accumulate_windows)(const window_gradient_args&);
  void (*accumulate_planes)(const plane_gradient_args&);
};

VELT_BUILDS(pixel_kernels, pixel_table);

}  // namespace velt
