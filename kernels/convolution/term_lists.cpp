/*
 * Splits the results of a convolution into parts that share their terms, and writes the terms of a
 * part as pairs of offsets, into a weight panel and into the input strip. result_parts_of pairs
 * each row part with each column part, and list_terms then walks the window of one such pair in
 * the requested order. The caller's array needs room for part.terms + terms_read_ahead entries.
 */
#include "kernels/convolution/term_lists.h"

#include <algorithm>
#include <tuple>

namespace velt {

std::vector<result_part> result_parts_of(const convolution& of, bool leaves_out) {
  const std::vector<axis_part> rows = leaves_out ? parts_inside(of.rows, true) : parts_of(of.rows, of.row_gap),
                               columns = leaves_out ? parts_inside(of.columns, false)
                                                    : parts_of(of.columns, of.column_gap);
  std::vector<result_part> parts;
  parts.reserve(rows.size() * columns.size());
  for (const axis_part& y : rows)
    for (const axis_part& x : columns) parts.emplace_back(of, y, x);
  return parts;
}

void list_terms(const convolution& of, const result_part& part, term_order order, const band_plan& plan, term* next) {
  // Floats from one round to the next. The slices of a volume's channels lie apart: see bands.
  struct loop {
    size_t count, wide, one, slices = 1;
    // With 6 channels in 2 slices, i = 0, 1, 2, 3 gives 0, 3, 1, 4. This ignores `one`, which is 1
    // for channels, the only loop with slices.
    size_t at(size_t i) const { return slices == 1 ? i * one : i % slices * (count / slices) + i / slices; }
  };
  const auto size = [](int64_t x) { return static_cast<size_t>(x); };
  const size_t height = size(of.rows.window), width = size(of.columns.window);
  const auto& [y, x] = std::tie(part.rows, part.columns);
  const loop rows{size(y.axis.window), y.place_step * width * panel_width,
                  size(y.axis.dilation) * plan.strip_columns * plan.pitch},
      columns{size(x.axis.window), x.place_step * panel_width, size(x.axis.dilation) * plan.pitch},
      channels{of.inputs, height * width * panel_width, 1, size(of.slices.window)};
  const size_t start = (y.place * width + x.place) * panel_width,
               skipped = (y.skipped * plan.strip_columns + x.skipped) * plan.pitch;
  const bool begins_with_channels = order == term_order::channel_row_column,
             ends_with_channels = order == term_order::row_column_channel;
  // Any other order nests rows, channels, columns.
  const loop outer = begins_with_channels ? channels : rows,
             middle = begins_with_channels ? rows : ends_with_channels ? columns : channels,
             inner = ends_with_channels ? channels : columns;
  for (size_t i = 0; i < outer.count; ++i)
    for (size_t j = 0; j < middle.count; ++j, next += inner.count) {
      // Slices change only the strip offset; weights advance linearly with the channel.
      const size_t wide = start + i * outer.wide + j * middle.wide, one = skipped + outer.at(i) + middle.at(j);
      for (size_t k = 0; k < inner.count; ++k)
        next[k] = {static_cast<int32_t>(wide + k * inner.wide), static_cast<int32_t>(one + inner.at(k))};
    }
  // `next` is now past the last term, so next[-1] repeats it. This needs at least one term.
  std::fill_n(next, terms_read_ahead, next[-1]);
}

}  // namespace velt
