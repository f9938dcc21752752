// Layers that lead from bytes to bytes through exact sums.
#pragma once

#include "ops/convolution/classic/convolution_filter.h"

namespace velt {

// `weights` are those of the layer, as floats in order. Throws std::bad_alloc.
void convolve_integers(const convolution_filter& filter, const filter_call& call, const float* weights);

}  // namespace velt
