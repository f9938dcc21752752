#include "ops/data_movement/pad/band_part.h"

#include "foundation/element.h"
#include "foundation/work_split.h"
#include "kernels/data_movement/lines.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Part of a row: `step` bytes from element to element.
struct row { std::byte* data; ptrdiff_t step; };

void copy_elements(size_t bytes, size_t count, const row& from, const row& to, size_t first) {
  const auto at = [&](const row& side) { return side.data + static_cast<ptrdiff_t>(first) * side.step; };
  const auto packed = static_cast<ptrdiff_t>(bytes);
  if (count == 0) return;
  if (from.step == packed && to.step == packed) std::memcpy(at(to), at(from), count * bytes);
  else move_line(bytes, count, at(from), from.step, at(to), to.step);
}

void clear_elements(size_t bytes, size_t count, const row& to, size_t first) {
  static constexpr uint64_t zero = 0;
  std::byte* const at = to.data + static_cast<ptrdiff_t>(first) * to.step;
  if (count == 0) return;
  if (to.step == static_cast<ptrdiff_t>(bytes)) std::memset(at, 0, count * bytes);
  else move_line(bytes, count, reinterpret_cast<const std::byte*>(&zero), 0, at, to.step);
}

}  // namespace

void keep_band(int32_t lower, int32_t upper, const view& to, const view& from, bool single_thread) {
  const size_t bytes = element_bytes(to.data_type), row_axis = to.rank - 2, column_axis = to.rank - 1;
  const auto size = static_cast<ptrdiff_t>(bytes);
  const size_t width = to.size[column_axis];
  const auto columns = static_cast<int64_t>(width);
  loop_nest<2> rows;
  for (size_t k = column_axis; k-- > 0;) rows.add(to.size[k], {to.stride[k], from.stride[k]});
  const bool in_place = to.data == from.data && std::equal(to.stride, to.stride + to.rank, from.stride);
  work_split split = refined(split_runs(rows.run_count(), width, single_thread), width);
  split.columns_per_chunk = width;
  for_each_chunk(split, width, size_t{single_thread}, [&](range piece, size_t, size_t) {
    auto i = static_cast<int64_t>(piece.begin % to.size[row_axis]);
    for_each_inner_loop(rows, piece, [&](const auto& offset, size_t count) {       // of each matrix
      row target{element_ptr(to, offset[0]), to.stride[column_axis] * size},
          source{element_ptr(from, offset[1]), from.stride[column_axis] * size};
      for (; count != 0; --count, ++i) {
        const int64_t first = lower < 0 ? 0 : std::clamp<int64_t>(i - lower, 0, columns),
                      last = upper < 0 ? columns : std::min(i + upper + 1, columns);
        const auto begin = static_cast<size_t>(first), end = static_cast<size_t>(std::max(first, last));
        clear_elements(bytes, begin, target, 0);
        if (!in_place) copy_elements(bytes, end - begin, source, target, begin);
        clear_elements(bytes, width - end, target, end);
        target.data += to.stride[row_axis] * size;
        source.data += from.stride[row_axis] * size;
      }
      i = 0;
    });
  });
}

}  // namespace velt
