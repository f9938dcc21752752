// The kernel of depthwise convolutions with small images. It computes 16 adjacent channels together, one in each lane.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

inline constexpr size_t interleaved_channels = 16;

// The window of a result: its offset in the staged elements, and which of its rows are inside the input.
struct staged_window {
  int32_t offset, first_row, end_row;
};

// Offsets and strides are in floats. The staged elements of all channels at one position are contiguous.
struct interleaved_args {
  size_t channels;                       // 1 to interleaved_channels
  const float* const* in;                // for each channel, a plane with contiguous elements
  float* out;
  ptrdiff_t out_channel_stride;          // from one plane to the next
  const float* weights;                  // [channel][row][column],
  bool has_flipped_weights;              // or with rows and columns reversed
  const window_axis &rows, &columns;
  std::span<const int32_t> element_offsets;  // of a plane, in `staged`
  std::span<const staged_window> windows;                // one for each result
  ptrdiff_t row_stride;                  // of `staged`
  const float *initial_values, *final_biases;  // for each channel: what sums start with, and what is added at the end
  bool skips_padding;                    // omits kernel rows in the padding, unless weights are infinite or NaN
  bool is_clamped;                       // clamps results to [0, max_value], and replaces NaN by 0
  float max_value;
  float* staged;                         // has to be 0 where there are no elements
  float* scratch;                        // for the weights and results of all channels
};

struct interleaved_kernels {
  void (*convolve)(const interleaved_args&);
  float slowdown;                        // compared with AVX-512, relative to other kernels
};

VELT_BUILDS(interleaved_kernels, interleaved_table);

}  // namespace velt
