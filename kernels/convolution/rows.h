// Copies between rows of a plane, of any type, and lines of floats, in which sums are made.
#pragma once

#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>

namespace velt {

struct plane_rows {
  void* data;
  ptrdiff_t row, column;                 // elements from one row, and one element, to the next
  size_t count, length;
};

// Lines are `pitch` floats apart.
void read_rows(const element_conversion& widen, const plane_rows& from, float* lines, size_t pitch);
void write_rows(const element_conversion& narrow, const float* lines, size_t pitch, const plane_rows& to);

// How many rows of results are summed as one line, while what they read stays in the second cache. `staged` answers the
// floats of their input.
inline constexpr size_t most_staged = size_t{1} << 16;
template <class F> size_t rows_together(size_t most_rows, size_t row, F&& staged) {
  constexpr size_t usual_line = 1 << 12;
  size_t rows = std::clamp<size_t>(usual_line / row, 1, most_rows);
  while (staged(rows) > most_staged && rows > 1) rows = (rows + 1) / 2;
  return rows;
}

}  // namespace velt
