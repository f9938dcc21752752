// Convolutions of bytes: sums are exact, in 32 bits.
#pragma once

#include "foundation/filter.h"
#include "ops/convolution/layer.h"

namespace velt {

// int8 or uint8 on both sides, `weights` [output channel][input channel][row][column]. Sums wrap round; the integer
// activation multiplies, adds and shifts them; then they are kept within the output's range. Throws std::bad_alloc.
void convolve_integers(const conv_layer_parameters& layer, const int16_t* weights, const filter_call& call,
                       size_t threads);

}  // namespace velt
