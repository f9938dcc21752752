// The transformations of Winograd's algorithm. It computes 6 x 6 results of a 3 x 3 kernel with 64 products instead of
// 324: transforms a window of 8 x 8 input elements and the kernel to 64 elements each, multiplies these element by
// element, and transforms the products to results. Channels are in the SIMD lanes.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Transformed elements are numbered column by column. Weights are transformed for a pair of columns at a time, with
// elements_per_column_pair elements, since these columns share most of the computation.
inline constexpr size_t winograd_elements = 64, winograd_output_tile = 6, elements_per_column_pair = 16;

struct winograd_kernels {
  // Transforms a window of 8 x 8 positions. `row_stride` and `pixel_stride` are in floats. `channels` has to be a
  // multiple of 16. Transformed element p is stored at transformed + p * element_stride.
  void (*transform_input)(const float* window, size_t row_stride, size_t pixel_stride, size_t channels,
                          float* transformed, size_t element_stride);
  // Transforms the nine taps of 32 output channels, for all input channels, to one pair of columns. For input channel
  // c, element p of this pair is stored at transformed + p * element_stride + 32 * c.
  void (*transform_weights)(const float* taps, size_t channels, size_t column_pair, float* transformed,
                            size_t element_stride);
  // Computes `height` x `width` results, at most 6 x 6, of 32 output channels. The result in row y and column x is
  // stored at results + (y * row_stride + x) * 32.
  void (*transform_output)(const float* transformed, size_t element_stride, float* results, size_t row_stride,
                           size_t height, size_t width);
};

VELT_BUILDS(winograd_kernels, winograd_table);

}  // namespace velt
