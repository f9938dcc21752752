// Transposed convolutions whose every element of the input is spread over the outputs under its window.
#pragma once

#include "kernels/convolution/convolution.h"

namespace velt {

struct spread_convolution {
  size_t images = 1, groups = 1;
  size_t inputs = 1, outputs = 1;        // channels of a group
  // An element gives to output `place * step - before`, and to `window` outputs from there on, `dilation` apart.
  window_axis slices{}, rows{}, columns{};
  image_planes input{}, output{};        // apart from each other
  const float* weights = nullptr;        // [input channel][output channel][slice][row][column], group after group
  size_t threads = 0;                    // at the most; 0: one per core
};

// For every place of the kernel, a sum over the input channels; these sums are added in the order of their places, and
// the result is rounded once. 0; -1 without memory.
int spread_by_places(const spread_convolution& of);

// For kernels of one row without gaps, which are worth it when they are wide, and fp32 images: sums begin with the bias
// and go on channel by channel, element by element. Rows lead to rows. Throws std::bad_alloc.
void spread_by_channels(const spread_convolution& of, const float* bias, const VELTActivation& activation = {});

}  // namespace velt
