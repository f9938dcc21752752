// Splits the gradient of the weights into chunks. The thread that computes a chunk also packs the pixels for it:
// loading pixels that were packed by other threads from their caches would take longer.
#pragma once

#include "kernels/convolution/gradient/gradient_strips.h"

#include <vector>

namespace velt {

// Some weights of a group that have the same order of additions.
struct gradient_chunk {
  gradient_part part;
  size_t group;
  range vector_channels, scalar_channels;  // channels in the lanes, and those of the other operand
  range taps, images;                    // images: all, or a single one, whose gradient is added at the end
};

struct gradient_chunks {
  bool are_outputs_in_lanes = false;     // otherwise input channels are
  size_t scalar_channels_at_once = 0;    // in a kernel call
  size_t strip_pixels = 0;
  std::vector<gradient_chunk> chunks;
};
gradient_chunks split_gradient(const convolution_shape& shape);

}  // namespace velt
