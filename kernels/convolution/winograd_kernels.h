// The transformations of Winograd's algorithm, which computes 6 x 6 results of a 3 x 3 kernel with 64 products instead
// of 324. Windows of 8 x 8 input elements and the kernel are transformed to 64 elements each, multiplied element by
// element, and transformed to results. Channels are in the SIMD lanes.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Transformed elements are numbered column by column. Weights are transformed for two columns at a time, which share
// most of the computation.
inline constexpr size_t winograd_elements = 64, winograd_output_tile = 6, winograd_column_pair = 16;

struct winograd_kernels {
  // Transforms an 8 x 8 window. Its positions are `pixel_stride` floats apart, and its rows `row_stride`. `channels` is
  // a multiple of 16. Element p goes to transformed + p * element_stride.
  void (*transform_input)(const float* window, size_t row_stride, size_t pixel_stride, size_t channels,
                          float* transformed, size_t element_stride);
  // Transforms the nine taps of 32 output channels, for all input channels, to one pair of columns. Element p of these
  // columns goes to transformed + p * element_stride + 32 * c, for input channel c.
  void (*transform_weights)(const float* taps, size_t channels, size_t pair, float* transformed, size_t element_stride);
  // Computes 6 x 6 results of 32 output channels, or `height` x `width` of them. The result in row y and column x goes
  // to results + (y * row_stride + x) * 32.
  void (*transform_output)(const float* transformed, size_t element_stride, float* results, size_t row_stride,
                           size_t height, size_t width);
};

VELT_BUILDS(winograd_kernels, winograd_table);

}  // namespace velt
