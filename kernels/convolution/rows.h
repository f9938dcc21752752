// Converts rows of images to fp32 rows, from which sums are computed, and back.
#pragma once

#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>

namespace velt {

struct row_view {
  void* data;
  ptrdiff_t row_stride, column_stride;   // in elements of the image
  size_t row_count, row_length;
};

// Convert rows of an image to fp32 rows, and back. `out_stride` and `in_stride` are the strides of the fp32 rows, in
// floats.
void read_rows_as_fp32(const element_conversion& to_fp32, const row_view& rows, float* out, size_t out_stride);
void write_fp32_rows(const element_conversion& from_fp32, const float* in, size_t in_stride, const row_view& rows);

// choose_chunk_height returns the number of output rows to sum as one long row, so that their staged input stays in L2.
// count_staged_floats(n) returns the size of the staged input for n rows.
inline constexpr size_t max_staged_floats = size_t{1} << 16;
template <class F> size_t choose_chunk_height(size_t max_rows, size_t row_length, F&& count_staged_floats) {
  constexpr size_t target_length = 1 << 12;
  size_t rows = std::clamp<size_t>(target_length / row_length, 1, max_rows);
  while (count_staged_floats(rows) > max_staged_floats && rows > 1) rows = (rows + 1) / 2;
  return rows;
}

}  // namespace velt
