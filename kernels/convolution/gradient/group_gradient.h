// The gradient of weights in small groups. The few channels of a group would leave most lanes empty, so 32 groups fill
// them.
#pragma once

#include "kernels/convolution/gradient/gradient_strips.h"

namespace velt {

bool fills_lanes_with_groups(const convolution_shape& shape);
void gather_group_gradient(const convolution_shape& shape, const float* images, const float* deltas,
                           float* result);             // throws std::bad_alloc

}  // namespace velt
