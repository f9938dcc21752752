// The kernel for convolutions with 1 x 1 kernels: a product of two matrices that are read in place.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/functions.h>

#include <cstddef>

namespace velt {

// The weights or the input of a convolution with a 1 x 1 kernel, which is a matrix product. Each input channel has
// contiguous values, and `channel_stride` is the number of floats from one input channel to the next. The product of
// both operands' `bias_factors` is added at the end: the biases, and ones.
struct pointwise_operand {
  const float* data;
  ptrdiff_t channel_stride;
  const float* bias_factors;
};

// The arguments for computing sums[i] = activation(vectors * scalars[i]) for each column i, summed over the input
// channels in order. Products are rounded before they are added.
struct pointwise_args {
  // For each input channel, `vectors` has panel_width values, and `scalars` has `column_count` values.
  pointwise_operand vectors, scalars;
  size_t column_count;
  size_t input_channels;        // at least 1
  float* sums;                  // [columns][panel_width], with `column_stride` floats from one column to the next
  size_t column_stride;
  VELTActivationFunction function;     // activation of the sums: identity, ReLU or ReLU6
  size_t active_lanes;          // used lanes of each column; the sums of the other lanes are undefined
  const float* prefetched_panel = nullptr;  // weight panel to prefetch, or null
};

using pointwise_kernel = void (*)(const pointwise_args&);
VELT_BUILDS(pointwise_kernel, multiply_pointwise);

}  // namespace velt
