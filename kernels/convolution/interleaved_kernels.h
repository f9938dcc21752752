// Windows over a single channel, for neighbouring channels at the same time: each has a lane of its own.
#pragma once

#include "foundation/kernel_builds.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace velt {

inline constexpr size_t interleaved_channels = 16;

// Places count floats: at each of them lies an element of every channel.
struct interleaved_sums {
  size_t channels;                       // that are there, at least 1
  const float* in;
  float* out;
  ptrdiff_t in_channel, out_channel;     // floats from a plane to the next one; its elements lie side by side
  const float* weights;                  // [channel][tap],
  bool are_turned;                       // or the last tap first
  std::span<const int32_t> elements;     // where those of a plane are staged,
  std::span<const int32_t> windows;      // where that of each result begins there,
  std::span<const int32_t> taps;         // and how far behind lie the elements that it sees, in the order of the sum
  const float *start, *last;             // of each channel's sums, and what is added to them
  bool is_rectified;                     // then results lie between 0, which replaces NaN, and `most`
  float most;
  float* staged;                         // zeros, where there are no elements
  float* memory;                         // for places of all taps and results
};

struct interleaved_kernels {
  void (*add)(const interleaved_sums&);
};

VELT_BUILDS(interleaved_kernels, interleaved_table);

}  // namespace velt
