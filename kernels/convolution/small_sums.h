// Kernels of 3 x 3 and 5 x 5 for one channel have orders of their own. Columns of the kernel are summed apart, from top
// to bottom, and then added; or there is one sum, whose rows take their columns in an order that the place of the
// result decides. Rows of the kernel outside of the input are left out.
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
