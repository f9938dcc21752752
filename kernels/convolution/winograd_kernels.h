// Winograd's way to compute 6 x 6 results of a 3 x 3 kernel with 64 products instead of 324: windows of 8 x 8 elements
// and kernels are transformed to 64 places each, multiplied place by place, and transformed to results. Channels are in
// the lanes.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>

namespace velt {

// Places are numbered column by column. Weights get two columns at a time, which share most of their steps.
inline constexpr size_t winograd_places = 64, winograd_tile = 6, winograd_pair = 16;

struct winograd_kernels {
  // An 8 x 8 window of positions `pixel` floats apart, its rows `row` apart, for channels in sixteens. Place p goes to
  // places + p * step.
  void (*transform_input)(const float* window, size_t row, size_t pixel, size_t channels, float* places, size_t step);
  // Of nine taps of 32 output channels for every input channel, the places of one pair of columns: place p of them and
  // input channel c go to places + p * step + 32 * c.
  void (*transform_weights)(const float* taps, size_t channels, size_t pair, float* places, size_t step);
  // 6 x 6 results of 32 output channels, or `height` x `width` of them. Row y, column x: results + (y * row + x) * 32.
  void (*transform_output)(const float* places, size_t step, float* results, size_t row, size_t height, size_t width);
};

VELT_BUILDS(winograd_kernels, winograd_table);

}  // namespace velt
