#include "kernels/convolution/rows.h"

#include "kernels/convolution/term_kernels.h"

#include <type_traits>

namespace velt {

void read_rows(const element_conversion& widen, const plane_rows& from, float* lines, size_t pitch) {
  if (widen.moves_bytes())
    return for_this_processor(convolution_table)
        .copy_rows({static_cast<const float*>(from.data), from.row, from.column, from.count, from.length, lines,
                    pitch});
  const auto* row = static_cast<const std::byte*>(from.data);
  for (size_t i = 0; i < from.count; ++i, lines += pitch) {
    if (from.column == 1) widen.run(from.length, row, lines);
    else widen.tile(1, from.length, row, static_cast<size_t>(from.column), lines, from.length);
    row += from.row * static_cast<ptrdiff_t>(widen.source_size());
  }
}

void write_rows(const element_conversion& narrow, const float* lines, size_t pitch, const plane_rows& to) {
  if (narrow.moves_bytes() && to.column == 1 && to.count > 1)
    return for_this_processor(convolution_table)
        .copy_rows({lines, static_cast<ptrdiff_t>(pitch), 1, to.count, to.length, static_cast<float*>(to.data),
                    static_cast<size_t>(to.row)});
  auto* row = static_cast<std::byte*>(to.data);
  const auto scatter = [&](auto apart) {
    for (size_t i = 0; i < to.length; ++i) reinterpret_cast<float*>(row)[static_cast<ptrdiff_t>(i) * apart] = lines[i];
  };
  for (size_t i = 0; i < to.count; ++i, lines += pitch) {
    if (to.column == 1) narrow.run(to.length, lines, row);
    else if (!narrow.moves_bytes()) narrow.tile(to.length, 1, lines, to.length, row, static_cast<size_t>(to.column));
    else if (to.column == 2) scatter(std::integral_constant<ptrdiff_t, 2>());    // with registers, by the compiler
    else scatter(to.column);
    row += to.row * static_cast<ptrdiff_t>(narrow.destination_size());
  }
}

}  // namespace velt
