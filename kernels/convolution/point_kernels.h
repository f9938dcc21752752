// The kernel for convolutions with 1 x 1 kernels: a product of two matrices that are read in place.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/functions.h>

#include <cstddef>

namespace velt {

// An operand of the product. It has contiguous values for each input channel, and `channel_stride` floats from one
// input channel to the next. `bias_term` is the last term of each sum: the operand with the weights has the biases
// there, and the other operand has ones.
struct pointwise_operand {
  const float* data;
  ptrdiff_t channel_stride;
  const float* bias_term;
};

// Computes sums[i] = activation(vectors * scalars[i]) for each column i, summed over the input channels in order.
// Products are rounded before they are added.
struct pointwise_args {
  pointwise_operand vectors, scalars;  // per channel, `vectors` has panel_width values, and `scalars` has `columns`
  size_t columns;
  size_t input_channels;        // at least 1
  float* sums;                  // [columns][panel_width], with `column_stride` floats from one column to the next
  size_t column_stride;
  VELTActivationFunction function;     // activation of the sums: identity, ReLU or ReLU6
  size_t lanes;                 // used lanes of each column; the sums of the other lanes are undefined
  const float* next_panel = nullptr;  // weight panel to prefetch, or null
};

using pointwise_kernel = void (*)(const pointwise_args&);
VELT_BUILDS(pointwise_kernel, multiply_pointwise);

}  // namespace velt
