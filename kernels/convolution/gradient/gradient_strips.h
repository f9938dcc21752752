// The pixels that weights meet, strip after strip: so many at a time that they stay near while all weights read them.
#pragma once

#include "kernels/convolution/gradient/arranged_pixels.h"
#include "kernels/convolution/gradient/pixel_chains.h"

#include <vector>

namespace velt {

// The element under one place of an output's window; the outputs that have one there; and the elements that the windows
// of some outputs cover.
inline size_t input_at(const window_axis& axis, size_t output, size_t place) {
  return static_cast<size_t>(static_cast<int64_t>(output) * axis.step - axis.before +
                             static_cast<int64_t>(place) * axis.dilation);
}
range outputs_meeting(const window_axis& axis, size_t place);
range inputs_under(const window_axis& axis, range outputs);

struct pixel_strip {
  pixel_area outputs, inputs;
  size_t pass;                           // of the order
  bool is_first;                         // of the first images
  bool begins_chains, ends_chains;       // else sums go on from strip to strip, and are joined behind the last one
};

// Of these images some at a time, or some rows of all, as the chains of an order go. A strip has `most` pixels, or a
// single image or row; of images that are large even for the second cache, some rows at a time.
std::vector<pixel_strip> strips_of(const convolution_shape& shape, range images, gradient_order order, bool is_point,
                                   size_t most);

constexpr size_t cut_pixels = 1 << 12;
inline bool cuts_images(const convolution_shape& shape, gradient_order order) {
  return order == gradient_order::large && shape.out_plane() > 2 * cut_pixels;
}
inline bool are_joined(const std::vector<pixel_strip>& strips) { return !strips.empty() && strips[0].ends_chains; }

// What is read of a layer.
struct layer_planes {
  const convolution_shape shape;                       // without what no tap meets
  const bool is_point;
  const channel_planes images, deltas;

  layer_planes(const convolution_shape& given, const float* images, const float* deltas);
};

}  // namespace velt
