// Kernels for weight gradients. The gradient of a weight is a sum over all pixels at which the weight was used: the
// input element times `dy`, the gradient of the result. This sum is split into partial sums, which are merged at the
// end: see gradient/partial_sums.h.
#pragma once

#include "kernels/convolution/term_kernels.h"

namespace velt {

// How many multiply-accumulates (MACs) ahead operands are prefetched. Partial sums are short, and with a longer
// distance, more of their first operands wouldn't be prefetched.
inline constexpr size_t pixel_prefetch_distance = 8;

// A partial sum of products, for all columns of a kernel call. The kernel stores the sums in numbered tiles
// [column][panel_width].
inline constexpr int16_t no_tile = -1;
struct partial_sum {
  int32_t vector_offset = 0, scalar_offset = 0;  // offsets of the first pixel's operands, in floats
  // Multiply-accumulates of this sum in mac_list, with offsets relative to the first pixel.
  uint32_t first_mac = 0, mac_count = 0;
  int16_t initial_tile_index = no_tile;  // tile with the initial values, or no_tile for 0
  uint16_t result_tile_index = 0;        // tile for the result if merged_tile_count is 0
  // Number of preceding tiles to add to the result. The total is stored in the first of these tiles.
  uint16_t merged_tile_count = 0;
};

// The arguments for multiplying panel_width channels in the SIMD lanes by `column_count` other channels, pixel by
// pixel, and summing the products. One operand has input channels, and the other has output channels.
struct pixel_product_args {
  const float* vectors;         // panel_width channels of a pixel from vectors + vector_offset on
  const float* scalars;         // `column_count` channels of a pixel from scalars + scalar_offset on
  size_t column_count;
  const mac_offsets* mac_list;  // must be followed by at least pixel_prefetch_distance other MACs
  const partial_sum* partial_sums;
  size_t partial_sum_count;
  float* sums;
  size_t active_lanes = panel_width;  // used lanes of a panel
};

// For an input element and a column of the window: the offset of the element, and the offset of the sum that its
// product with `dy` is added to. In floats.
struct window_tap { int32_t input_offset, sum_offset; };

// The arguments for summing the weight gradients of a window: adds the products of `dy` (the gradient of the results)
// and the input to the sum of each window row and column. Does this for some adjacent outputs, and for each of them in
// all images. `dy`, input and sums have panel_width channels.
struct window_gradient_args {
  const float *dy, *input;               // panel_width floats for each output, and for each input position
  float* sums;                           // the sums of a window column are contiguous: [row][panel_width]
  const window_tap* taps;                // [output][window column]
  size_t output_count = 1, window_rows = 1, window_columns = 1;
  size_t image_count = 1;                // at least 1
  // In floats. row_stride: from one row of `input` to the next. dy_stride, image_stride: from one image to the next, in
  // `dy` and in `input`.
  size_t row_stride = 0, dy_stride = 0, image_stride = 0;
};

// The arguments for adding the products of `dy` (the gradient of the results) and the input to the gradients of some
// weights. The planes don't need to be packed. The outer loop is over rows, and the inner ones are over columns and
// images.
// - A tap_planes has the planes and sums for the weights at one tap, between one input channel and `output_channels`
//   output channels.
// - Each output channel has 8 sums. There has to be memory for an even number of output channels.
// - is_interleaved: columns are distributed to the 8 sums in turn, and their number is a multiple of 4. Otherwise all
//   columns are added to the first sum.
struct tap_planes { const float *dy, *input; float* sums; };
struct plane_offsets { size_t dy, input; };
struct plane_gradient_args {
  const tap_planes* taps = nullptr;
  size_t tap_count = 0;
  // output_stride: floats from one output channel of `dy` to the next
  size_t output_channels = 1, output_stride = 0;
  bool is_interleaved = false;
  size_t row_count = 0, column_count = 0, image_count = 1;
  plane_offsets row_strides{}, image_strides{}; // in floats
};

struct pixel_kernels {
  void (*add_outer_products)(const pixel_product_args&);
  void (*accumulate_window_gradients)(const window_gradient_args&);
  void (*accumulate_plane_gradients)(const plane_gradient_args&);
};

VELT_BUILDS(pixel_kernels, pixel_table);

}  // namespace velt
