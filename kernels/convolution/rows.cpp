#include "kernels/convolution/rows.h"

#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <cassert>
#include <type_traits>

namespace velt {
namespace {

// Rows that follow each other on both sides are one.
plane_rows joined(const plane_rows& rows, size_t pitch) {
  const bool is_one = rows.column == 1 && rows.row == static_cast<ptrdiff_t>(rows.length) && pitch == rows.length;
  return is_one ? plane_rows{rows.data, 0, 1, 1, rows.count * rows.length} : rows;
}

template <class T> void scatter(const T* from, size_t n, void* to, ptrdiff_t apart) {
  const auto write = [&](auto step) {
#pragma GCC unroll 4
    for (size_t i = 0; i < n; ++i) static_cast<T*>(to)[static_cast<ptrdiff_t>(i) * step] = from[i];
  };
  if (apart == 2) write(std::integral_constant<ptrdiff_t, 2>());           // which the compiler does with registers
  else write(apart);
}

// Elements that lie apart.
void write_apart(const element_conversion& narrow, const float* line, size_t n, std::byte* to, ptrdiff_t apart) {
  if (narrow.moves_bytes()) return scatter(line, n, to, apart);
  assert(narrow.destination_size() == sizeof(uint16_t));
  constexpr size_t piece = 512;
  uint16_t halves[piece];
  for (size_t i = 0; i < n; i += piece) {
    const size_t count = std::min(piece, n - i);
    narrow.run(count, line + i, halves);
    scatter(halves, count, to + static_cast<ptrdiff_t>(i * sizeof(uint16_t)) * apart, apart);
  }
}

// The same the other way. What lies between them is converted, too: so all are side by side.
void read_apart(const element_conversion& widen, const std::byte* from, size_t n, size_t apart, float* line) {
  constexpr size_t most = 512, largest_step = 4;
  if (apart == 0 || apart > largest_step) return widen.tile(1, n, from, apart, line, n);
  float wide[most];
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(n - i, most / apart);
    widen.run((count - 1) * apart + 1, from + i * apart * widen.source_size(), wide);
    for_this_processor(convolution_table).copy_rows({wide, 0, static_cast<ptrdiff_t>(apart), 1, count, line + i, 0});
  }
}

}  // namespace

void read_rows(const element_conversion& widen, const plane_rows& given, float* lines, size_t pitch) {
  const plane_rows from = joined(given, pitch);
  if (widen.moves_bytes())
    return for_this_processor(convolution_table)
        .copy_rows({static_cast<const float*>(from.data), from.row, from.column, from.count, from.length, lines,
                    pitch});
  const auto* row = static_cast<const std::byte*>(from.data);
  const ptrdiff_t next = from.row * static_cast<ptrdiff_t>(widen.source_size());
  for (size_t i = 0; i < from.count; ++i, lines += pitch, row += next) {
    for (size_t k = 0; k < from.length * widen.source_size(); k += 64) __builtin_prefetch(row + next + k);
    if (from.column == 1) widen.run(from.length, row, lines);
    else read_apart(widen, row, from.length, static_cast<size_t>(from.column), lines);
  }
}

void write_rows(const element_conversion& narrow, const float* lines, size_t pitch, const plane_rows& given) {
  const plane_rows to = joined(given, pitch);
  if (narrow.moves_bytes() && to.column == 1 && to.count > 1)
    return for_this_processor(convolution_table)
        .copy_rows({lines, static_cast<ptrdiff_t>(pitch), 1, to.count, to.length, static_cast<float*>(to.data),
                    static_cast<size_t>(to.row)});
  auto* row = static_cast<std::byte*>(to.data);
  for (size_t i = 0; i < to.count; ++i, lines += pitch) {
    if (to.column == 1) narrow.run(to.length, lines, row);
    else write_apart(narrow, lines, to.length, row, to.column);
    row += to.row * static_cast<ptrdiff_t>(narrow.destination_size());
  }
}

}  // namespace velt
