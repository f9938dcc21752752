// The kernel of depthwise convolutions of small images. It computes 16 adjacent channels together, one per SIMD lane.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

inline constexpr size_t interleaved_channels = 16;

// The window of a result: its offset in the buffer `staged`, which has a copy of the input with padding, and the range
// of kernel rows that are inside the input.
struct staged_window {
  int32_t offset, first_row, end_row;
};

// The arguments for convolving up to 16 channels. The kernel first copies the input to the buffer `staged`, where the
// elements of 16 channels are contiguous at each position. Offsets and strides are in floats. `in`, `initial_sums` and
// `final_biases` need 16 elements even if there are fewer channels.
struct interleaved_args {
  size_t channel_count;                  // number of channels: 1 to interleaved_channels
  const float* const* in;                // for each channel, an input plane with contiguous elements
  float* out;
  ptrdiff_t out_channel_stride;          // from one output plane to the next
  const float* weights;                  // [channel][row][column]
  bool has_flipped_weights;              // rows and columns of `weights` are reversed
  const window_axis &y_axis, &x_axis;
  std::span<const int32_t> element_offsets;  // offset in `staged` for each element of a plane
  std::span<const staged_window> windows;                // one window for each result, row by row
  ptrdiff_t row_stride;                  // from one row of `staged` to the next
  // For each channel, the value that sums start with, and the value that is added to finished sums.
  const float *initial_sums, *final_biases;
  bool skips_padding;                   // omits kernel rows in the padding, unless a weight is infinite or NaN
  bool is_clamped;                       // clamps results to [0, max_value], and replaces NaN by 0
  float max_value;
  float* staged;                         // buffer for the copied input; the caller sets the padding to 0
  // Buffer for the weights and results of all channels: interleaved_channels floats for each tap and for each window.
  float* scratch;
};

// Kernels add the products of a result kernel row by kernel row, so that all algorithms return the same bits.
struct interleaved_kernels {
  void (*convolve)(const interleaved_args&);
  float slowdown;                        // time per result, relative to the time with AVX-512
};

VELT_BUILDS(interleaved_kernels, interleaved_table);

}  // namespace velt
