#include "ops/data_movement/pad/band_part.h"

#include "foundation/element.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/segment_copy.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// A row of a matrix, whose elements are `stride` bytes apart.
struct strided_row {
  std::byte* data;
  ptrdiff_t stride;
  std::byte* element(size_t column) const { return data + static_cast<ptrdiff_t>(column) * stride; }
};

void copy_elements(size_t element_size, range columns, const strided_row& in, const strided_row& out) {
  if (columns.begin == columns.end) return;
  const size_t count = columns.size();
  const auto packed_stride = static_cast<ptrdiff_t>(element_size);
  const std::byte* const first_in = in.element(columns.begin);
  std::byte* const first_out = out.element(columns.begin);
  if (in.stride == packed_stride && out.stride == packed_stride) std::memcpy(first_out, first_in, count * element_size);
  else copy_segments({.bytes = element_size, .count = count}, {first_in, in.stride}, {first_out, out.stride});
}

void zero_elements(size_t element_size, range columns, const strided_row& out) {
  if (columns.begin == columns.end) return;
  const size_t count = columns.size();
  std::byte* const first_out = out.element(columns.begin);
  if (out.stride == static_cast<ptrdiff_t>(element_size)) {
    std::memset(first_out, 0, count * element_size);
    return;
  }
  static constexpr std::byte zero[sizeof(uint64_t)] = {};
  constexpr ptrdiff_t repeated = 0;                // the source stride, so that all elements are copied from `zero`
  copy_segments({.bytes = element_size, .count = count}, {zero, repeated}, {first_out, out.stride});
}

// Returns the columns of a row that belong to the band (see `copy_band`).
range find_band_columns(size_t row_index, size_t column_count, int32_t lower_bandwidth, int32_t upper_bandwidth) {
  const auto row = static_cast<int64_t>(row_index);
  const auto max_column = static_cast<int64_t>(column_count);
  const int64_t begin = lower_bandwidth < 0 ? 0 : std::clamp<int64_t>(row - lower_bandwidth, 0, max_column);
  const int64_t end = upper_bandwidth < 0 ? max_column : std::min(row + upper_bandwidth + 1, max_column);
  return {static_cast<size_t>(begin), static_cast<size_t>(std::max(begin, end))};
}

}  // namespace

// Copies a diagonal band of each matrix, row by row, and sets the elements before and after the band to 0. In row i,
// the band has the columns from i - lower_bandwidth to i + upper_bandwidth. A negative bandwidth keeps all elements on
// that side. In place, the band needn't be copied. Large tensors are split into chunks of rows for several threads.
void copy_band(int32_t lower_bandwidth, int32_t upper_bandwidth, const view& out, const view& in, bool single_thread) {
  const size_t row_axis = out.rank - 2, column_axis = out.rank - 1;
  const size_t column_count = out.size[column_axis];
  const size_t element_size = element_bytes(out.data_type);
  const auto element_stride = static_cast<ptrdiff_t>(element_size);
  const bool in_place = out.data == in.data && std::equal(out.stride, out.stride + out.rank, in.stride);
  loop_nest<2> row_nest;
  for (size_t k = column_axis; k-- > 0;) row_nest.add_dimension(out.size[k], {out.stride[k], in.stride[k]});

  const work_split split = split_copy(
      {.run_count = row_nest.run_count(), .run_length = column_count, .single_thread = single_thread});
  const auto copy_rows = [&](range chunk) {
    size_t row_index = chunk.begin % out.size[row_axis];
    // Each inner loop iterates over the rows of one matrix, since the rows are the innermost dimension of `row_nest`.
    for_each_inner_loop(row_nest, chunk, [&](const auto& loop_offsets, size_t row_count) {
      strided_row out_row{element_ptr(out, loop_offsets[0]), out.stride[column_axis] * element_stride};
      strided_row in_row{element_ptr(in, loop_offsets[1]), in.stride[column_axis] * element_stride};
      for (size_t i = 0; i < row_count; ++i) {
        const range band = find_band_columns(row_index + i, column_count, lower_bandwidth, upper_bandwidth);
        zero_elements(element_size, {0, band.begin}, out_row);
        if (!in_place) copy_elements(element_size, band, in_row, out_row);
        zero_elements(element_size, {band.end, column_count}, out_row);
        out_row.data += out.stride[row_axis] * element_stride;
        in_row.data += in.stride[row_axis] * element_stride;
      }
      row_index = 0;                               // the next inner loop begins with the first row of a matrix
    });
  };
  // `refine_split` makes smaller chunks, so that more threads can share the work.
  for_each_chunk_of_runs(refine_split(split, column_count), copy_rows, thread_limit(single_thread));
}

}  // namespace velt
