// Splits the computation of a weight gradient into chunks, and these into tasks. A task also packs the pixels that its
// chunks need. This is faster than sharing packed pixels, which would have to be loaded from another core's caches.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/small_vector.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <bit>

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

// Returns the number of floats in a packed pixel, for a panel with some of `channels` vector channels: a power of two
// from 8 to panel_width. Fewer channels need less cache.
inline size_t packed_width(size_t channels) { return std::clamp<size_t>(std::bit_ceil(channels), 8, panel_width); }

struct gradient_chunks {
  bool are_outputs_in_lanes = false;     // whether the lanes have output channels instead of input channels
  size_t scalar_channels_at_once = 0;    // maximum channels that a kernel call multiplies by the channels in the lanes
  size_t strip_pixels = 0;
  call_vector<gradient_chunk> chunks;
  // The chunks of each task. They have the same group, vector channels, taps and images, so that the pixels of these
  // channels are packed only once.
  small_vector<range, 8> tasks;
};
gradient_chunks split_gradient_into_chunks(const convolution_shape& shape);

}  // namespace velt
