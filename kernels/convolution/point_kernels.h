// The innermost loop of kernels of one element: a product of two matrices that are read where they lie.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/functions.h>

#include <cstddef>

namespace velt {

// One side of the product: neighbours from `data` on, those of the next input channel `step` floats further. `last` has
// one more term of every sum: biases on one side, ones on the other.
struct point_factors {
  const float* data;
  ptrdiff_t step;
  const float* last;
};

struct point_sums {
  point_factors wide, one;      // panel_width neighbours, and a value for every column
  size_t columns;
  size_t count;                 // of input channels, at least 1
  float* sums;                  // [columns][panel_width], `column` floats from one column to the next
  size_t column;
  VELTActivationFunction function;     // of the sums: identity, ReLU or ReLU6
  size_t lanes;                 // that anybody reads: the first ones; others may stay as they are
  const float* next = nullptr;  // the panel of weights that is wanted after this one, and fetched in the meantime
};                              // sums[i] = the sum of wide * one[i] in the order of channels, rounded apart

using point_kernel = void (*)(const point_sums&);
VELT_BUILDS(point_kernel, add_points);

}  // namespace velt
