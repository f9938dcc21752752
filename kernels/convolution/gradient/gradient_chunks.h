// Splits the computation of a weight gradient into chunks, one for each task. A task also packs the pixels that its
// chunk needs. This is faster than sharing packed pixels, which would have to be loaded from another core's caches.
#pragma once

#include "foundation/call_memory.h"
#include "kernels/convolution/gradient/gradient_strips.h"

namespace velt {

// Some weights of a group whose gradients are summed in the same order.
struct gradient_chunk {
  weight_subset subset;
  size_t group;
  // vector_channels: channels of the operand in the SIMD lanes. scalar_channels: channels of the other operand. One of
  // them has input channels, and the other has output channels.
  range vector_channels, scalar_channels;
  // images: all images, or a single one if the gradients of the images are added at the end.
  range taps, images;
};

struct gradient_chunks {
  bool are_outputs_in_lanes = false;     // whether the lanes have output channels instead of input channels
  size_t scalar_channels_at_once = 0;    // maximum channels that a kernel call multiplies by the channels in the lanes
  size_t strip_pixels = 0;
  call_vector<gradient_chunk> chunks;
};
gradient_chunks split_gradient_into_chunks(const convolution_shape& shape);

}  // namespace velt
