#include "kernels/gemm/packed_matrix.h"

#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t panels_of(size_t depth) { return (depth + gemm_depth - 1) / gemm_depth; }
constexpr size_t slivers_of(size_t rows) { return (rows + gemm_sliver - 1) / gemm_sliver; }

}  // namespace

std::optional<size_t> packed_columns::floats(size_t depth, size_t count) {
  return checked_mul(checked_mul(panels_of(depth), count), gemm_depth);
}

void packed_columns::put(size_t first, size_t n, size_t column, const float* values) const {
  while (n > 0) {
    const size_t now = std::min(n, gemm_depth - first % gemm_depth);
    std::copy_n(values, now, at(first, column));
    first += now, values += now, n -= now;
  }
}

std::optional<size_t> packed_matrix::floats(size_t rows, size_t depth) {
  return checked_mul(checked_mul(panels_of(depth), slivers_of(rows)), gemm_sliver_size);
}

void packed_matrix::pack(const view& rows, size_t threads) const {
  const matrix from(rows, rows.stride[0], rows.stride[1]);
  constexpr size_t together = 64;
  parallel_apply(pieces_of(rows.size[0], together) * panels_of(depth_), threads, [&](size_t piece, size_t) {
    const size_t panel = piece % panels_of(depth_), p = panel * gemm_depth, depth = std::min(gemm_depth, depth_ - p),
                 i = piece / panels_of(depth_) * together, n = std::min(together, rows.size[0] - i);
    float* const out = data_ + (panel * slivers_of(rows_) + i / gemm_sliver) * gemm_sliver_size;
    if (n % gemm_sliver != 0) std::fill_n(out + n / gemm_sliver * gemm_sliver_size, gemm_sliver_size, 0.0f);
    velt::pack(from.part(i, p),
               {.u = depth, .v = n, .out = out, .out_step = gemm_sliver, .out_group = gemm_sliver_size});
  });
}

void packed_matrix::add_product(range rows, const packed_columns& columns, size_t n, float* c, size_t column,
                                const float* start) const {
  const auto accumulate = for_this_processor(gemm_table).accumulate;
  for (size_t j = 0; j < n && start; ++j) std::copy_n(start, rows.end - rows.begin, c + j * column);
  if (unpacked_.data) return add_lines(rows, columns, n, c, column);
  for (size_t panel = 0; panel < panels_of(depth_) && n > 0; ++panel)
    for (size_t i = rows.begin; i < rows.end; i += gemm_strip)
      accumulate({{.m = std::min(gemm_strip, rows.end - i),
                   .n = n,
                   .depth = std::min(gemm_depth, depth_ - panel * gemm_depth),
                   .b = columns.data + panel * columns.count * gemm_depth,
                   .to = gemm_target::running(c + i - rows.begin, column, true)},
                  data_ + (panel * slivers_of(rows_) + i / gemm_sliver) * gemm_sliver_size});
}

void packed_matrix::add_lines(range rows, const packed_columns& columns, size_t n, float* c, size_t column) const {
  constexpr size_t most_sums = 1 << 13;
  alignas(64) float room[most_sums];
  const auto lines = for_this_processor(gemm_table).of[unpacked_.type].lines;
  const size_t end = std::min(rows.end, rows_),
               at_once = most_sums / std::max<size_t>(n, 1) / gemm_sliver * gemm_sliver;
  for (size_t i = rows.begin; i < end && n > 0; i += at_once, c += at_once) {
    const size_t m = std::min(at_once, end - i);
    // Groups of 16 rows, each with all columns; those of a single column lie there already.
    float* const sums = n == 1 ? c : room;
    const auto each_group = [&](auto&& f) {
      for (size_t j = 0; j < n && n > 1; ++j)
        for (size_t k = 0; k < m; k += gemm_sliver) f(c + j * column + k, room + k * n + j * gemm_sliver);
    };
    each_group([](float* own, float* sum) { std::copy_n(own, gemm_sliver, sum); });
    for (size_t panel = 0; panel < panels_of(depth_); ++panel)
      lines({{{.m = m,
               .n = n,
               .depth = std::min(gemm_depth, depth_ - panel * gemm_depth),
               .b = columns.data + panel * columns.count * gemm_depth,
               .to = gemm_target::running(sums, 0, true)},
              unpacked_.at(i, panel * gemm_depth),
              unpacked_.stride[1]}});
    each_group([](float* own, float* sum) { std::copy_n(sum, gemm_sliver, own); });
  }
}

}  // namespace velt
