// The innermost loop of kernels of one element: a product of two matrices that are read where they lie.
#pragma once

#include "foundation/kernel_builds.h"

#include <velt/functions.h>

#include <cstddef>

namespace velt {

struct point_sums {
  const float* wide;            // panel_width neighbours, for every input channel `wide_step` floats further
  ptrdiff_t wide_step;
  const float* one;             // a value for every column, side by side, for every input channel `one_step` further
  ptrdiff_t one_step;
  size_t columns;
  size_t count;                 // of input channels, at least 1
  const float *last_wide, *last_one;   // one more term of every sum: as biases times 1 they lie on either side
  float* sums;                  // [columns][panel_width], `column` floats from one column to the next
  size_t column;
  VELTActivationFunction function = VELTActivationFunctionIdentity;    // or ReLU or ReLU6, of the sums
};                              // sums[i] = the sum of wide * one[i] in the order of channels, rounded apart

using point_kernel = void (*)(const point_sums&);
namespace sse { extern const point_kernel add_points; }
namespace avx { extern const point_kernel add_points; }
namespace avx512 { extern const point_kernel add_points; }
inline constexpr builds add_points{sse::add_points, avx::add_points, avx512::add_points};

}  // namespace velt
