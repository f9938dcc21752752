// Transposed convolutions: each input element is multiplied by the kernel, and added to the outputs under its window.
// Along an axis, the window of element i starts at output i * step - before, and has `window` outputs, `dilation`
// apart. Weights are [group][input channel][output channel][slice][row][column].
#pragma once

#include "kernels/convolution/convolution.h"

namespace velt {

// Computes a sum over the input channels for each tap, and adds these sums in the order of the taps. Results are
// rounded once. Returns 0, or -1 if memory is exhausted.
int convolve_transposed_by_taps(const convolution& conv);

// For fp32 images and kernels with a single row, without dilation. This is worth it for wide kernels. Sums start with
// the bias, and add the input channel by channel, element by element. Each output row depends on a single input row.
// Throws std::bad_alloc.
void convolve_transposed_by_channels(const convolution& conv);

}  // namespace velt
