// The algorithms for weight gradients. All of them add in the same order (partial_sums.h), and throw std::bad_alloc if
// memory is exhausted. They differ in what is in the SIMD lanes. If neither of these two is the fastest, the lanes have
// channels of one side of the layer: see weight_gradient.cpp.
#pragma once

#include "kernels/convolution/gradient/weight_gradient.h"

namespace velt {

// Eight adjacent columns of a plane in the lanes, for layers with too few channels to fill these. Planes are read in
// place, unless the column step isn't 1, or all planes would map to the same L1 sets.
bool is_plane_gradient_fast(const convolution_shape& shape);
void compute_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

// Up to 32 groups in the lanes, if each group has few channels.
bool is_group_gradient_fast(const convolution_shape& shape);
void compute_group_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result);

}  // namespace velt
