// Weights between the channels of small groups: 32 groups fill the lanes, where the channels of one leave most of them
// empty.
#pragma once

#include "kernels/convolution/gradient/gradient_strips.h"

namespace velt {

bool fills_lanes_with_groups(const convolution_shape& shape);
// They throw std::bad_alloc. The other one is for a single channel on either side, and windows of several rows.
void gather_group_gradient(const layer_planes& of, float* result);
void gather_depthwise_gradient(const layer_planes& of, float* result);

}  // namespace velt
