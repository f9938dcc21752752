// Copies between rows of an image, of any type, and the fp32 rows that sums are computed from.
#pragma once

#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>

namespace velt {

struct row_view {
  void* data;
  ptrdiff_t row_stride, column_stride;   // in elements
  size_t row_count, row_length;
};

// Convert rows to fp32 and back. The strides of the fp32 rows are in floats.
void read_rows(const element_conversion& to_fp32, const row_view& rows, float* out, size_t out_stride);
void write_rows(const element_conversion& from_fp32, const float* in, size_t in_stride, const row_view& rows);

// Returns how many output rows to sum as one long row, so that their input stays in L2. `staged_floats` returns the
// size of this input for a number of rows.
inline constexpr size_t max_staged_floats = size_t{1} << 16;
template <class F> size_t choose_band_height(size_t max_rows, size_t row_length, F&& staged_floats) {
  constexpr size_t target_length = 1 << 12;
  size_t rows = std::clamp<size_t>(target_length / row_length, 1, max_rows);
  while (staged_floats(rows) > max_staged_floats && rows > 1) rows = (rows + 1) / 2;
  return rows;
}

}  // namespace velt
