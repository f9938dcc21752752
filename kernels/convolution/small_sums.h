// Kernels of 3 x 3 and 5 x 5 that lead from one channel to one add in orders of their own: each column of the kernel is
// summed from top to bottom, and these sums are added; or, for 5 x 5 at step 1, there is one sum that goes row by row,
// and the place of the result decides in which order a row's columns come. Rows of the kernel that lie outside of the
// input are left out.
#pragma once

#include "kernels/convolution/convolution.h"
#include "kernels/convolution/term_kernels.h"

#include <span>

namespace velt {

struct small_sums {
  const convolution& of;
  std::span<const term> terms;           // of the kernel, row after row
  const float *staged, *weights;
  float *sums, *others;                  // the results, and room for three times as many
  size_t room;                           // floats from the first to the second of these
  size_t line;                           // floats from one row of results to the next
  size_t first_row, rows;                // of the output
};

// Bias and activation included.
void add_small_sums(const small_sums& s);

}  // namespace velt
