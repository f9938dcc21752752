// Transposed convolutions whose every element of the input is spread over the outputs under its window: it gives to
// output `place * step - before` of an axis, and to `window` outputs from there on, `dilation` apart. Weights lie
// [input channel][output channel][slice][row][column], group after group.
#pragma once

#include "kernels/convolution/convolution.h"

namespace velt {

// For every place of the kernel, a sum over the input channels; these sums are added in the order of their places, and
// the result is rounded once. 0; -1 without memory.
int spread_by_places(const convolution& of);

// For kernels of one row without gaps, which are worth it when they are wide, and fp32 images: sums begin with the bias
// and go on channel by channel, element by element. Rows lead to rows. Throws std::bad_alloc.
void spread_by_channels(const convolution& of);

}  // namespace velt
