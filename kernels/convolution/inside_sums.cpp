#include "kernels/convolution/inside_sums.h"

#include "kernels/convolution/engines.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

// How many terms of an axis' windows lie inside of the input, and how many sets of neighbouring windows reach equally
// far beyond it.
struct inside_terms { int64_t count, sets_at_border = 0; };
inside_terms count_inside(const window_axis& axis) {
  inside_terms inside{axis.out * axis.window};
  int64_t left = axis.out;
  const auto walk = [&](int64_t at, int64_t step) {
    for (int64_t before = 0, missing; left > 0; --left, at += step, before = missing) {
      missing = axis.window - taps_inside(axis, at).count;
      if (missing == 0) return;
      inside.count -= missing, inside.sets_at_border += missing != before;
    }
  };
  walk(0, 1);
  walk(axis.out - 1, -1);
  return inside;
}

// Whether so many terms lie outside that adding up row by row of the kernel pays. Each row costs about as much as 32
// terms; and each set of columns at the border, which needs the weights again, as two more of the positions that are
// summed at once, or eight where these weights don't stay in the second cache.
bool is_worth_leaving_out(const convolution& of, const band_plan& plan) {
  if (of.order == term_order::channel_row_column || of.start != sum_start::zero || has_gaps(of)) return false;
  const inside_terms rows = count_inside(of.rows), columns = count_inside(of.columns);
  const int64_t positions = of.rows.out * of.columns.out, taps = of.rows.window * of.columns.window,
                outside = positions * taps - rows.count * columns.count, inputs = static_cast<int64_t>(of.inputs),
                at_once = static_cast<int64_t>(std::min(plan.positions(), most_positions)),
                again = inputs * of.columns.window * static_cast<int64_t>(panel_width) > int64_t{most_strip} ? 8 : 2,
                apart = again * columns.sets_at_border * taps * inputs / at_once;
  return outside * inputs > (32 * of.rows.window + apart) * positions;
}

}  // namespace

inside_sums::inside_sums(const convolution& of, const band_plan& plan) : of_(of), plan_(plan) {
  if (!is_worth_leaving_out(of, plan)) return;
  group_columns();
  for (int64_t y = 0; y < of.rows.out; ++y) rows_seen_.push_back(taps_inside(of.rows, y));
}

void inside_sums::group_columns() {
  axis_part row{of_.rows}, seen{of_.columns};
  row.axis.window = 1;
  for (size_t x = 0; x < static_cast<size_t>(of_.columns.out); ++x) {
    const auto taps = taps_inside(of_.columns, static_cast<int64_t>(x));
    const auto first = static_cast<size_t>(taps.first);
    if (x == 0 || seen.place != first || seen.axis.window != taps.count) {
      seen.place = first, seen.axis.window = taps.count;
      groups_.push_back({{x, x}, result_part(of_, row, seen)});
    }
    ++groups_.back().columns.end;
  }
}

size_t inside_sums::terms() const {
  size_t all = 0;
  for (const column_group& group : groups_) all += group.row.terms + terms_read_ahead;
  return all;
}

void inside_sums::list(term* lists) const {
  for (const column_group& group : groups_) {
    if (group.row.terms > 0) list_terms(of_, group.row, of_.order, plan_, lists);
    lists += group.row.terms + terms_read_ahead;
  }
}

// A row of the kernel at a time, for columns that see the same part of it. An infinite weight shows in any sum that it
// takes part in.
bool inside_sums::add(const position_list& all, const float* weights, const term* list) const {
  for (size_t i = 0; i < all.count; ++i) std::fill_n(all.sums[i], panel_width, 0.0f);
  const auto width = static_cast<size_t>(of_.columns.window);
  std::vector<const float*> witnesses(static_cast<size_t>(of_.rows.window) * width);       // a sum for each weight
  for (const auto& [columns, part] : groups_) {
    const size_t shift = part.columns.place * static_cast<size_t>(of_.columns.dilation) * plan_.pitch,
                 next = static_cast<size_t>(of_.rows.dilation) * plan_.strip_columns * plan_.pitch;
    std::array<size_t, position_list::most> own;
    size_t count = 0;
    for (size_t i = 0; i < all.count; ++i)
      if (all.columns[i] >= columns.begin && all.columns[i] < columns.end) own[count++] = i;
    for (int64_t row = 0; part.terms > 0 && row < of_.rows.window; ++row) {
      std::array<const float*, position_list::most> one;
      std::array<float*, position_list::most> sums;
      size_t n = 0;
      for (size_t k = 0; k < count; ++k) {
        const auto& rows = rows_seen_[all.rows[own[k]]];
        one[n] = all.one[own[k]] + static_cast<size_t>(row) * next + shift;
        sums[n] = all.sums[own[k]];
        n += row >= rows.first && row < rows.first + rows.count;
      }
      if (n == 0) continue;
      const size_t first = static_cast<size_t>(row) * width;
      std::fill_n(witnesses.data() + first + part.columns.place, part.columns.axis.window, sums[0]);
      kernels_.add_terms({.wide = weights + first * panel_width,
                          .one = one.data(),
                          .columns = n,
                          .terms = list,
                          .count = part.terms,
                          .sums = nullptr,
                          .keep = true,
                          .apart = sums.data()});
    }
    list += part.terms + terms_read_ahead;
  }
  witnesses.erase(std::unique(witnesses.begin(), witnesses.end()), witnesses.end());
  return std::ranges::all_of(witnesses, [](const float* sums) {
    return sums && std::all_of(sums, sums + panel_width, [](float sum) { return std::isfinite(sum); });
  });
}

}  // namespace velt
