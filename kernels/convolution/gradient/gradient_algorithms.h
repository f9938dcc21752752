// The algorithms for weight gradients. They differ in what is in the SIMD lanes. All of them add the products in the
// same order (see partial_sums.h), and throw std::bad_alloc if memory is exhausted. If neither of the two algorithms
// below is fast for a layer, weight_gradient.cpp computes it with input or output channels in the lanes.
#pragma once

#include "kernels/convolution/gradient/weight_gradient.h"

namespace velt {

// compute_plane_gradient has eight adjacent columns of a plane in the SIMD lanes. It is for layers with too few
// channels to fill the lanes, or with a single input channel. is_plane_gradient_fast returns whether it is the right
// algorithm for a layer. It reads planes in place, unless the column step isn't 1, or the planes would map to the same
// L1 sets.
bool is_plane_gradient_fast(const convolution_shape& shape);
void compute_plane_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result);

// compute_group_gradient has up to 32 groups in the SIMD lanes. It is for layers with many groups of few channels, and
// is_group_gradient_fast returns whether it is the right algorithm for a layer.
bool is_group_gradient_fast(const convolution_shape& shape);
void compute_group_gradient(const convolution_shape& shape, const float* input, const float* dy, float* result);

}  // namespace velt
