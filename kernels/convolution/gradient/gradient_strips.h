// Splits the images of a layer into strips for weight gradients. A strip consists of some rows or images, whose pixels
// stay in the caches while the gradients of all weights are summed. Partial sums can continue from one strip to the
// next.
#pragma once

#include "foundation/call_memory.h"
#include "kernels/convolution/gradient/area_packer.h"
#include "kernels/convolution/gradient/partial_sums.h"

#include <algorithm>

namespace velt {

// input_index returns the index of the input element under a tap of an output's window. valid_outputs_for_tap returns
// the outputs for which a tap is inside the input.
inline size_t input_index(const window_axis& axis, size_t output, size_t tap) {
  return static_cast<size_t>(static_cast<int64_t>(output) * axis.step - axis.padding_before +
                             static_cast<int64_t>(tap) * axis.dilation);
}
range valid_outputs_for_tap(const window_axis& axis, size_t tap);

// Returns the input elements in the windows of some outputs.
range inputs_in_windows(const window_axis& axis, range outputs);

// For each tap, the outputs for which it is inside the input are divided into full groups of eight or four. Returns the
// outputs from the first one that is after the full groups of eight of any tap, to the end of the last full group of
// four of any tap.
range outputs_after_full_groups(const window_axis& axis);

struct pixel_strip {
  pixel_area output_area, input_area;    // output pixels, and the input pixels in their windows
  size_t pass;                           // pass over the rows that sums the strip, or all_passes: see pass_count
  bool adds_to_total;                    // whether the merged sums are added to the total of previous images
  // Whether the partial sums start in this strip, and whether they are merged at its end. Otherwise, they continue from
  // the previous strip, or in the next strip.
  bool starts_sums, finishes_sums;
};

// Splits the images of a layer into strips.
// - If `order` adds one image after another, a strip is one of the given `images`, or some of its rows if the image
//   exceeds L2.
// - Otherwise, a strip consists of some images, or of some rows of all images, with at most `max_pixels` pixels if a
//   single image or row isn't larger. `images` is ignored, and all images are included.
call_vector<pixel_strip> split_into_strips(const convolution_shape& shape, range images, gradient_order order,
                                           size_t max_pixels);

constexpr size_t cached_pixels = 1 << 12;              // approximate pixels of a strip if an image exceeds L2
inline bool splits_images(const convolution_shape& shape, gradient_order order) {
  return order == gradient_order::interleaved_8x8 && shape.output_plane_size() > 2 * cached_pixels;
}

// Returns the number of pixels in the largest strip. `area_member` selects whether the output area or the input area of
// the strips is counted. Throws std::bad_alloc if these pixels, with `channels_per_pixel` floats each, exceed the
// 32-bit offsets of MACs.
size_t max_strip_pixels(const call_vector<pixel_strip>& strips, pixel_area pixel_strip::* area_member,
                        size_t channels_per_pixel);

// The shape and the operands of a layer, in the form in which its gradient is summed. If the kernel is 1 x 1, images
// are flattened to rows: see with_flattened_rows.
struct layer_planes {
  convolution_shape shape;                             // omits inputs between windows of a single row or column
  channel_planes input, dy;

  layer_planes(const convolution_shape& original, gradient_order order, const float* input, const float* dy);
};

}  // namespace velt
