// Kernels of depthwise convolutions, in which each output channel is computed from a single input channel. While a
// vector of the input is in a register, it is used for several output rows.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <limits>

namespace velt {

// The arguments for convolving adjacent channels. Padding counts as 0. The elements of a row are contiguous.
struct depthwise_args {
  const float* in;
  const float* zeros;                    // a row of padding, as long as an input row
  float* out;
  ptrdiff_t in_row_stride, out_row_stride, in_channel_stride, out_channel_stride;
  const window_axis &y_axis, &x_axis;
  size_t channel_count;
  const float* weights;                  // [channel][row][column]
  const float* bias;                     // one value for each channel, or null
  bool starts_with_bias;                 // whether sums start with the bias; otherwise it is added at the end
  bool is_clamped;                       // clamps results to [0, max_value], and replaces NaN by 0
  float max_value = std::numeric_limits<float>::infinity();

  // Return the value that the sums of a channel start with, and the one that is added to the finished sums. Adding -0
  // changes nothing.
  float initial_sum(size_t channel) const { return starts_with_bias ? bias_of(channel) : 0; }
  float final_bias(size_t channel) const { return starts_with_bias ? -0.0f : bias_of(channel); }
  float bias_of(size_t channel) const { return bias ? bias[channel] : 0; }
};

// The functions are for 3 x 3, 5 x 5 and 7 x 7 kernels, and for steps of 1 and 2. Rows mustn't be dilated.
struct depthwise_kernels {
  // Adds the products of a result kernel row by kernel row, so that all algorithms return the same bits.
  void (*convolve[3][2])(const depthwise_args&);
  // For layers with has_small_kernel_order, which have a single channel and no 7 x 7 kernels.
  void (*convolve_small[2][2])(const depthwise_args&);
  bool has_masked_loads;                               // if false, the input needs zeros around its rows
};

VELT_BUILDS(depthwise_kernels, depthwise_table);

}  // namespace velt
