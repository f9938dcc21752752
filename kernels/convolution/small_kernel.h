// 3 x 3 and 5 x 5 kernels between a single input and a single output channel have their own order of additions:
// - Each column of the kernel is summed from top to bottom, and then the sums of the columns are added.
// - 5 x 5 kernels with a step of 1 have a single sum, which goes row by row. The position of the result decides in
//   which order the columns of a row are added.
//
// Kernel rows in the padding are omitted.
#pragma once

#include "kernels/convolution/convolution.h"
#include "kernels/convolution/term_kernels.h"

#include <span>

namespace velt {

struct small_kernel_args {
  const convolution& conv;
  std::span<const term> terms;           // of the kernel, row by row
  const float *staged, *weights;
  float *sums, *scratch;                 // the results; three buffers
  size_t scratch_stride;                 // floats from one buffer to the next
  size_t row_stride;                     // floats from one row of results to the next
  size_t first_row, rows;                // of the output
};

// Computes the results, including bias and activation.
void convolve_small_kernel(const small_kernel_args& args);

}  // namespace velt
