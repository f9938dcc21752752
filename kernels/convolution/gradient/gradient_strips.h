// Splits images into strips, whose pixels stay in the caches while they are used for all weights. Partial sums continue
// from one strip to the next.
#pragma once

#include "kernels/convolution/gradient/area_packer.h"
#include "kernels/convolution/gradient/partial_sums.h"

#include <algorithm>
#include <vector>

namespace velt {

// input_index returns the input element under a tap, for the window of an output. outputs_of_tap returns the outputs
// for which a tap is inside the input.
inline size_t input_index(const window_axis& axis, size_t output, size_t tap) {
  return static_cast<size_t>(static_cast<int64_t>(output) * axis.step - axis.before +
                             static_cast<int64_t>(tap) * axis.dilation);
}
range outputs_of_tap(const window_axis& axis, size_t tap);

range inputs_of_outputs(const window_axis& axis, range outputs);  // elements under their windows

// Returns the outputs after the full groups of eight: from the first one for any tap, to the end of the last group of
// four.
range outputs_after_eights(const window_axis& axis);

struct pixel_strip {
  pixel_area outputs, inputs;            // some outputs, and the input elements under their windows
  size_t pass;                           // of the order: see pass_count
  bool is_first;                         // no partial sums were finished before
  bool starts_sums, finishes_sums;       // unfinished sums are kept for the next strip
};

// Orders that go image by image have one image in each strip, or some of its rows if it exceeds L2. Other orders have
// some images, or some rows of all images: `max_pixels` pixels, or a single image or row if that has more. They ignore
// `images`, and use all images.
std::vector<pixel_strip> split_into_strips(const convolution_shape& shape, range images, gradient_order order,
                                           size_t max_pixels);

constexpr size_t cached_pixels = 1 << 12;              // of a strip, if the image exceeds L2
inline bool splits_images(const convolution_shape& shape, gradient_order order) {
  return order == gradient_order::large && shape.out_plane() > 2 * cached_pixels;
}

// Returns the largest number of pixels that a strip has on one side. Throws std::bad_alloc if these pixels, with
// `channels` floats each, exceed the 32-bit offsets of terms.
size_t max_strip_pixels(const std::vector<pixel_strip>& strips, pixel_area pixel_strip::*side, size_t channels);

// The operands of a layer, as an order reads them.
struct layer_planes {
  convolution_shape shape;                             // without input elements that no window covers
  channel_planes images, deltas;

  layer_planes(const convolution_shape& original, gradient_order order, const float* images, const float* deltas);
};

}  // namespace velt
