// Rows of a plane as lines of floats, in which sums are made, and back.
#pragma once

#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

namespace velt {

struct plane_rows {
  void* data;
  ptrdiff_t row, column;                 // elements from one row, and one element, to the next
  size_t count, length;
};

// Lines are `pitch` floats apart.
void read_rows(const element_conversion& widen, const plane_rows& from, float* lines, size_t pitch);
void write_rows(const element_conversion& narrow, const float* lines, size_t pitch, const plane_rows& to);

}  // namespace velt
