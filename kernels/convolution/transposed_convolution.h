// Transposed convolutions: multiplies each input element by the kernel, and adds the products to the outputs in the
// element's window. Along an axis, the window of element i starts at output i * step - padding_before. It has
// `window_size` outputs, which are `dilation` apart. Weights are [group][input channel][output
// channel][slice][row][column].
#pragma once

#include "kernels/convolution/convolution.h"

namespace velt {

// Computes a transposed convolution. Sums the input channels for each tap, and then adds these sums in the order of the
// taps. Results are rounded once. Ignores the bias and the activation.
void convolve_transposed_by_taps(const convolution& conv);

// Computes a transposed convolution, but adds the products in another order than convolve_transposed_by_taps. Each sum
// starts with the bias. Then the products of the first input channel are added one by one, then those of the second
// channel, and so on. For wide kernels, this is faster than convolve_transposed_by_taps. Supports fp32 images, and
// kernels with a single row and without dilation. Each output row is computed from the input row with the same index.
void convolve_transposed_by_channels(const convolution& conv);

}  // namespace velt
