// The gradient of weights between few channels. These would leave most lanes idle, so eight neighbouring columns of a
// plane fill them. It is read where it lies, unless windows step over columns.
#pragma once

#include "kernels/convolution/gradient/weight_gradient.h"

namespace velt {

bool reads_planes(const convolution_shape& shape);       // whether that is the fastest way
void gather_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

}  // namespace velt
