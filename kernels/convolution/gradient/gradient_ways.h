// The ways to the gradient of weights. All add in the same order (pixel_chains.h), and throw std::bad_alloc without
// memory. They differ in what is side by side in the lanes. Where neither of these two is the fastest, channels of one
// side of the layer are: see weight_gradient.cpp.
#pragma once

#include "kernels/convolution/gradient/weight_gradient.h"

namespace velt {

// Eight neighbouring columns of a plane: few channels would leave most lanes idle. Planes are read where they lie,
// unless windows step over columns or the first cache would have one place for all planes.
bool reads_planes(const convolution_shape& shape);
void gather_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

// 32 groups, if each has few channels.
bool fills_lanes_with_groups(const convolution_shape& shape);
void gather_group_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

}  // namespace velt
