// The pixels that weights meet, strip after strip: so many at a time that they stay near while all weights read them.
#pragma once

#include "ops/convolution/classic/arranged_pixels.h"
#include "ops/convolution/classic/pixel_chains.h"

#include <vector>

namespace velt {

// The outputs whose window has this place inside the input, and the elements that the windows of some outputs cover.
range outputs_meeting(const window_axis& axis, size_t place);
range inputs_under(const window_axis& axis, range outputs);

struct pixel_strip {
  pixel_area outputs, inputs;
  size_t pass;                           // of the order
  bool is_first;
};

// Of these images some at a time, or some rows of all, as the chains of an order go. A strip has `most` pixels, or a
// single image or row.
std::vector<pixel_strip> strips_of(const convolution_shape& shape, range images, gradient_order order, bool is_point,
                                   size_t most);

}  // namespace velt
