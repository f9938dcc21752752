// Windows over a single channel, for neighbouring channels at the same time: each has a lane of its own.
#pragma once

#include "foundation/kernel_builds.h"
#include "foundation/window.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

inline constexpr size_t interleaved_channels = 16;

// Where the window of a result begins among the staged elements, and which of its rows lie inside of the input.
struct staged_window {
  int32_t place, first_row, end_row;
};

// Places count floats: at each of them lies an element of every channel.
struct interleaved_sums {
  size_t channels;                       // that are there, at least 1
  const float* const* in;                // the plane that each channel sees; its elements lie side by side
  float* out;
  ptrdiff_t out_channel;                 // floats from a plane to the next one
  const float* weights;                  // [channel][row][column] of the window,
  bool are_turned;                       // or the last one first
  const window_axis &rows, &columns;
  std::span<const int32_t> elements;     // where those of a plane are staged
  std::span<const staged_window> windows;                // of each result
  ptrdiff_t line;                        // floats from a staged line to the next one
  const float *start, *last;             // of each channel's sums, and what is added to them
  bool skips_outside;                    // leaves out rows that meet zeros alone, unless weights are infinite
  bool is_rectified;                     // then results lie between 0, which replaces NaN, and `most`
  float most;
  float* staged;                         // zeros, where there are no elements
  float* memory;                         // for the weights and results of all channels
};

struct interleaved_kernels {
  void (*add)(const interleaved_sums&);
  float slower;                          // times than in the widest registers, where others aren't
};

VELT_BUILDS(interleaved_kernels, interleaved_table);

}  // namespace velt
