// The kernel of 1 x 1 convolutions: a product of two matrices that are read in place.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/functions.h>

#include <cstddef>

namespace velt {

// One side of the product: contiguous values from `data` on, and `channel_stride` floats further those of the next
// input channel. `bias_term` is the last term of each sum: biases on one side, ones on the other.
struct pointwise_operand {
  const float* data;
  ptrdiff_t channel_stride;
  const float* bias_term;
};

// Computes sums[i] = vectors * scalars[i], summed over the input channels in order. Products are rounded before they
// are added.
struct pointwise_args {
  pointwise_operand vectors, scalars;  // panel_width contiguous values; one value for each column
  size_t columns;
  size_t input_channels;        // at least 1
  float* sums;                  // [columns][panel_width], with `column_stride` floats from one column to the next
  size_t column_stride;
  VELTActivationFunction function;     // applied to the sums: identity, ReLU or ReLU6
  size_t lanes;                 // used lanes; the others may not be stored
  const float* next_panel = nullptr;  // the weight panel to prefetch, or null
};

using pointwise_kernel = void (*)(const pointwise_args&);
VELT_BUILDS(pointwise_kernel, multiply_pointwise);

}  // namespace velt
