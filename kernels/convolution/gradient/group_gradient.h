// The gradient of weights in small groups. The few channels of a group would leave most lanes empty, so 32 groups fill
// them.
#pragma once

#include "kernels/convolution/gradient/gradient_strips.h"

namespace velt {

bool fills_lanes_with_groups(const convolution_shape& shape);
// Both throw std::bad_alloc. The second one is for groups of a single channel on either side, with windows of several
// rows, and called by the first.
void gather_group_gradient(const layer_planes& of, float* result);
void gather_depthwise_gradient(const layer_planes& of, float* result);

}  // namespace velt
