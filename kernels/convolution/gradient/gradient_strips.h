// Images are cut into strips, so that the pixels of one stay in the nearer caches while all weights read them. Chains
// go on from strip to strip.
#pragma once

#include "kernels/convolution/gradient/arranged_pixels.h"
#include "kernels/convolution/gradient/pixel_chains.h"

#include <algorithm>
#include <vector>

namespace velt {

// The element under one place of an output's window, and the outputs that have an element there.
inline size_t input_at(const window_axis& axis, size_t output, size_t place) {
  return static_cast<size_t>(static_cast<int64_t>(output) * axis.step - axis.before +
                             static_cast<int64_t>(place) * axis.dilation);
}
range outputs_meeting(const window_axis& axis, size_t place);

range inputs_under(const window_axis& axis, range outputs);    // the elements that their windows cover

// From the first output that some place of the window meets behind its last whole eight, to the end of the last four.
range behind_eights(const window_axis& axis);

struct pixel_strip {
  pixel_area outputs, inputs;            // some outputs, and the elements under their windows
  size_t pass;                           // of the order: see passes_of
  bool is_first;                         // no chains ended before
  bool begins_chains, ends_chains;       // where they don't end, their sums wait for the next strip
};

// A strip has some images, or some rows of all images, as the chains of an order go: `most` pixels, or a single image
// or row if that has more. Images that would outgrow the second cache are cut between rows, whatever the order. Only
// orders that go image by image may leave `images` out.
std::vector<pixel_strip> strips_of(const convolution_shape& shape, range images, gradient_order order, size_t most);

constexpr size_t cut_pixels = 1 << 12;                 // of a strip of an image that would outgrow the second cache
inline bool cuts_images(const convolution_shape& shape, gradient_order order) {
  return order == gradient_order::large && shape.out_plane() > 2 * cut_pixels;
}

// The most pixels that a strip has on one side, of which a copy has `width` floats each. Throws std::bad_alloc for more
// floats than terms can name.
size_t most_pixels(const std::vector<pixel_strip>& strips, pixel_area pixel_strip::*side, size_t width);

// What an order reads of a layer.
struct layer_planes {
  convolution_shape shape;                             // as if there were no elements but those that windows cover
  channel_planes images, deltas;

  layer_planes(const convolution_shape& given, gradient_order order, const float* images, const float* deltas);
};

}  // namespace velt
