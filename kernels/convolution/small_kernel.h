// Convolutions with 3 x 3 and 5 x 5 kernels between a single input and a single output channel. Their products are
// added in an order of their own:
// - Each column of the kernel is summed from top to bottom, and then the sums of the columns are added.
// - 5 x 5 kernels with a step of 1 have a single sum instead, which adds one kernel row after another. The position of
//   the result determines the order of the columns in each row.
//
// Products of kernel rows in the padding are omitted.
#pragma once

#include "kernels/convolution/convolution.h"
#include "kernels/convolution/term_kernels.h"

#include <span>

namespace velt {

struct small_kernel_args {
  const convolution& conv;
  std::span<const mac_offsets> mac_list;  // one for each weight, row by row
  const float *staged_input, *weights;
  float *sums, *scratch;                 // `sums` gets the results; `scratch` has three buffers
  size_t scratch_stride;                 // floats from one buffer in `scratch` to the next
  size_t row_stride;                     // floats from one row of results to the next
  size_t first_row, row_count;           // output rows to compute
};

// Computes the results of some output rows, including bias and activation.
void convolve_small_kernel(const small_kernel_args& args);

// Applies the activation to finished sums. Unlike in other layers, ReLU keeps results of -0.
void apply_small_kernel_activation(const VELTActivation& activation, float* values, size_t n);

}  // namespace velt
