// Converts rows of images to fp32 rows, from which sums are computed, and back.
#pragma once

#include "kernels/conversion/conversion.h"
#include "kernels/convolution/convolution.h"

#include <algorithm>

namespace velt {

struct row_view {
  void* data;
  ptrdiff_t row_stride = 0, column_stride = 1;         // in elements of the image
  size_t row_count = 1, row_length = 0;
};

// read_rows_as_fp32 converts rows of an image to fp32, and write_fp32_rows converts fp32 rows to the type of an image.
// `out_stride` and `in_stride` are the strides of the fp32 rows, in floats.
void read_rows_as_fp32(const element_conversion& to_fp32, const row_view& rows, float* out, size_t out_stride);
void write_fp32_rows(const element_conversion& from_fp32, const float* in, size_t in_stride, const row_view& rows);
// Converts `row_length` contiguous fp32 values, and stores them with a stride of `column_stride` elements.
void write_fp32_row(const element_conversion& from_fp32, const float* in, size_t row_length, void* out,
                    ptrdiff_t column_stride);

// Maximum input floats that are copied to a buffer at a time, so that they stay in L2.
inline constexpr size_t max_staged_floats = size_t{1} << 16;
// Returns the number of output rows to sum as one long row, so that the copied input of these rows has at most
// max_staged_floats. count_staged_floats(n) returns the number of floats that are copied for n rows.
template <class F> size_t choose_chunk_height(size_t max_rows, size_t row_length, F&& count_staged_floats) {
  constexpr size_t target_length = 1 << 12;            // results in the long row
  size_t rows = std::clamp<size_t>(target_length / row_length, 1, max_rows);
  while (count_staged_floats(rows) > max_staged_floats && rows > 1) rows = (rows + 1) / 2;
  return rows;
}

}  // namespace velt
