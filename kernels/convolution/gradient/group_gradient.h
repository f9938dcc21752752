// Weights between the channels of small groups: 32 groups fill the lanes, where the channels of one leave most of them
// empty.
#pragma once

#include "kernels/convolution/gradient/gradient_strips.h"

namespace velt {

bool fills_lanes_with_groups(const convolution_shape& shape);
void gather_group_gradient(const layer_planes& of, float* result);     // throws std::bad_alloc

}  // namespace velt
