// The order of terms called `by_place`: which of two orders a sum has depends on the place of its result. So this is
// several convolutions with a single order each.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// Most sums go kernel row by kernel row. Input channel by input channel go those of the first `by_channel` output
// channels in the first `width` results of a row, and behind these those of the first `outputs % 4` channels.
struct row_orders {
  size_t width, by_channel;
  bool operator==(const row_orders&) const = default;
};

row_orders orders_of(const convolution& of, size_t y) {
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  // Where rows follow each other on both sides, they are one long row.
  const bool are_one = of.input.row == elements_of(of.columns, of.column_gap) * of.input.column &&
                       (of.output.type != VELTDataTypeFloat32 || of.output.row == of.columns.out) &&
                       of.columns.window == 1 && of.rows.step == 1 && of.columns.in == of.columns.out * of.columns.step;
  const size_t all = (are_one ? height * width : width) % 16, first = are_one ? all - std::min(all, y * width) : all,
               by_channel = are_one || y < height % 6 ? of.outputs : of.outputs % 16, others = of.outputs % 4;
  if (first == 0 || by_channel == others) return {width, others};
  return {std::min(first, width), by_channel};
}

// Into how many parts the panels, rows and images of a group are cut, so that all threads end together.
struct group_cut { size_t panels = 1, rows = 1, images = 1; };
group_cut cut_group(const convolution& of) {
  constexpr float least_shared = 1 << 18;                // products
  const layer_size size(of);
  const bool is_shared = size.planes * size.outputs * size.positions * size.weights >= least_shared;
  const size_t panels = ceil_div(of.outputs, panel_width), height = static_cast<size_t>(of.rows.out),
               all_images = of.images / static_cast<size_t>(of.slices.out),            // of which slices are a part
               threads = is_shared ? available_threads(thread_count_for(of.threads)) : 1;
  group_cut best;
  size_t least = SIZE_MAX;
  for (size_t p = 1; p <= std::min(panels, threads); ++p)
    for (size_t i = 1; i <= std::min(all_images, threads); ++i) {
      const size_t parts = of.groups * p * i, rows = std::clamp<size_t>(threads / parts, 1, height),
                   seen = ceil_div(height, rows) + static_cast<size_t>(of.rows.window),
                   time = time_of_chunks(parts * rows, threads) * ceil_div(panels, p) * ceil_div(all_images, i) *
                          seen;
      if (time < least) least = time, best = {p, rows, i};
    }
  return best;
}

}  // namespace

term_order single_order(const convolution& of) {
  if (of.order != term_order::by_place) return of.order;
  // Both orders are one for a single channel, and for kernels of one row.
  if (of.inputs == 1 || of.rows.window == 1) return term_order::row_channel_column;
  const row_orders first = orders_of(of, 0), last = orders_of(of, static_cast<size_t>(of.rows.out) - 1);
  if (first != last || first.width < static_cast<size_t>(of.columns.out)) return term_order::by_place;
  return first.by_channel == 0            ? term_order::row_channel_column
         : first.by_channel == of.outputs ? term_order::channel_row_column
                                          : term_order::by_place;
}

void convolve_by_place(const convolution& given) {
  platform::float_buffer all_panels;
  const convolution of = given.are_turned && !given.are_panels ? with_panels(given, all_panels) : given;
  const group_cut parts = cut_group(of);
  const auto slices = static_cast<size_t>(of.slices.out), width = static_cast<size_t>(of.columns.out);
  parallel_apply(of.groups * parts.panels * parts.rows * parts.images, of.threads, [&](size_t i, size_t) {
    const auto share = [&](size_t all, size_t count) {
      return even_chunk(all, std::exchange(i, i / count) % count, count);
    };
    const range rows = share(static_cast<size_t>(of.rows.out), parts.rows),
                panels = share(ceil_div(of.outputs, panel_width), parts.panels),
                images = share(of.images / slices, parts.images);
    const size_t group = i, first = panels.begin * panel_width, channel = group * of.outputs + first;
    convolution piece = of;
    piece.groups = piece.threads = 1, piece.behind = nullptr;
    piece.images = (images.end - images.begin) * slices;
    piece.outputs = std::min(of.outputs, panels.end * panel_width) - first;
    piece.input.data = of.input.at(images.begin, group * (of.inputs / static_cast<size_t>(of.slices.window)), 0, 0);
    piece.weights = weights_of(of, group) + first * of.terms();
    if (of.bias) piece.bias += channel;
    platform::float_buffer own_panels;
    if (!of.are_panels && fastest_way(piece).has(reads_panels)) piece = with_panels(piece, own_panels);

    const auto sum = [&](range y, range x, size_t by_channel) {
      if (x.begin == x.end) return;
      convolution part = piece;
      const auto take = [](window_axis& axis, range wanted) {
        axis.before -= static_cast<int64_t>(wanted.begin) * axis.step;
        axis.out = static_cast<int64_t>(wanted.end - wanted.begin);
      };
      take(part.rows, y), take(part.columns, x);
      part.output.data = of.output.at(images.begin, channel, y.begin, x.begin);
      by_channel = std::clamp(by_channel, first, first + piece.outputs) - first;
      // Where some channels go another way, all are summed first: so these begin with a panel.
      part.order = term_order::row_channel_column;
      if (by_channel < piece.outputs) convolve_by(fastest_way(part), part);
      part.order = term_order::channel_row_column, part.outputs = by_channel;
      if (by_channel > 0) convolve_by(fastest_way(part), part);
    };
    for (size_t y = rows.begin, end; y < rows.end; y = end) {
      const row_orders orders = orders_of(of, y);
      for (end = y + 1; end < rows.end && orders_of(of, end) == orders;) ++end;
      sum({y, end}, {0, orders.width}, orders.by_channel);
      sum({y, end}, {orders.width, width}, of.outputs % 4);
    }
  });
}

}  // namespace velt
