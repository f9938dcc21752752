#include "ops/data_movement/pad/band_part.h"

#include "foundation/element.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/segment_copy.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// A row of a matrix, whose elements are `stride` bytes apart.
struct strided_row { std::byte* data; ptrdiff_t stride; };

void copy_elements(size_t element_size, size_t count, const strided_row& in, const strided_row& out,
                   size_t first_index) {
  const auto find_first_element = [&](const strided_row& row) {
    return row.data + static_cast<ptrdiff_t>(first_index) * row.stride;
  };
  const auto packed_stride = static_cast<ptrdiff_t>(element_size);
  if (count == 0) return;
  if (in.stride == packed_stride && out.stride == packed_stride)
    std::memcpy(find_first_element(out), find_first_element(in), count * element_size);
  else copy_segments(element_size, count, find_first_element(in), in.stride, find_first_element(out), out.stride);
}

void zero_elements(size_t element_size, size_t count, const strided_row& out, size_t first_index) {
  static constexpr uint64_t zero = 0;
  std::byte* const first_element = out.data + static_cast<ptrdiff_t>(first_index) * out.stride;
  if (count == 0) return;
  if (out.stride == static_cast<ptrdiff_t>(element_size)) std::memset(first_element, 0, count * element_size);
  else copy_segments(element_size, count, reinterpret_cast<const std::byte*>(&zero), 0, first_element, out.stride);
}

}  // namespace

void copy_band(int32_t lower_bandwidth, int32_t upper_bandwidth, const view& out, const view& in, bool single_thread) {
  const size_t element_size = element_bytes(out.data_type), row_axis = out.rank - 2, column_axis = out.rank - 1;
  const auto element_stride = static_cast<ptrdiff_t>(element_size);
  const size_t column_count = out.size[column_axis];
  const auto signed_column_count = static_cast<int64_t>(column_count);
  loop_nest<2> row_nest;
  for (size_t k = column_axis; k-- > 0;) row_nest.add_dimension(out.size[k], {out.stride[k], in.stride[k]});
  const bool in_place = out.data == in.data && std::equal(out.stride, out.stride + out.rank, in.stride);
  work_split split = refine_split(split_copy(row_nest.run_count(), column_count, single_thread), column_count);
  split.run_chunk_length = column_count;
  for_each_chunk(split, column_count, size_t{single_thread}, [&](range chunk, size_t, size_t) {
    auto row = static_cast<int64_t>(chunk.begin % out.size[row_axis]);
    // Each inner loop iterates over the rows of one matrix, since the rows are the innermost dimension of `row_nest`.
    for_each_inner_loop(row_nest, chunk, [&](const auto& loop_offsets, size_t count) {
      strided_row out_row{element_ptr(out, loop_offsets[0]), out.stride[column_axis] * element_stride},
          in_row{element_ptr(in, loop_offsets[1]), in.stride[column_axis] * element_stride};
      for (; count != 0; --count, ++row) {
        const int64_t first_band_column =
                          lower_bandwidth < 0 ? 0 : std::clamp<int64_t>(row - lower_bandwidth, 0, signed_column_count),
                      end_band_column = upper_bandwidth < 0 ? signed_column_count
                                                            : std::min(row + upper_bandwidth + 1, signed_column_count);
        const auto band_begin = static_cast<size_t>(first_band_column),
                   band_end = static_cast<size_t>(std::max(first_band_column, end_band_column));
        zero_elements(element_size, band_begin, out_row, 0);
        if (!in_place) copy_elements(element_size, band_end - band_begin, in_row, out_row, band_begin);
        zero_elements(element_size, column_count - band_end, out_row, band_end);
        out_row.data += out.stride[row_axis] * element_stride;
        in_row.data += in.stride[row_axis] * element_stride;
      }
      row = 0;
    });
  });
}

}  // namespace velt
