// The gradient of large planes, which are read where they lie: rearranged, they would outgrow the caches.
#pragma once

#include "kernels/convolution/gradient/weight_gradient.h"

namespace velt {

bool reads_planes(const convolution_shape& shape);
void gather_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

}  // namespace velt
