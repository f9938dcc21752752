// Windows over a single channel: each vector of the input serves several rows of the output while it is in a register.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <limits>

namespace velt {

// The work for neighbouring channels. What windows see outside of the input counts as 0. Elements of a line lie side by
// side.
struct channel_sums {
  const float* in;
  const float* outside;                  // as many zeros as the input's lines have elements
  float* out;
  ptrdiff_t in_line, out_line, in_channel, out_channel;
  const window_axis &rows, &columns;
  size_t channels;
  const float* weights;                  // [channel][row][column] of the window
  const float* bias;                     // of each channel, or null
  bool begins_with_bias;                 // else it is added to the sums
  bool is_rectified;                     // then results lie between 0, which replaces NaN, and `most`
  float most = std::numeric_limits<float>::infinity();

  float start(size_t channel) const { return bias && begins_with_bias ? bias[channel] : 0; }
  float last(size_t channel) const { return begins_with_bias ? -0.0f : bias ? bias[channel] : 0; }
};

struct depthwise_kernels {
  void (*add[3][2])(const channel_sums&);              // [3 x 3, 5 x 5, 7 x 7][step - 1]; rows have no dilation
  bool has_masks;                                      // else the zeros beside the input's lines have to be there
};

VELT_BUILDS(depthwise_kernels, depthwise_table);

}  // namespace velt
