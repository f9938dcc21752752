// Output channels in the lanes: 32 of them times a few positions are summed at once. The input is staged channels last.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "foundation/work_split.h"
#include "kernels/convolution/bands.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>
#include <vector>

namespace velt {
namespace {

constexpr size_t most_listed = 256;                    // positions of a part that are summed at once
// Floats of the input in a strip. Twice what the second cache holds: the strip is read slowly enough for the next one
// to bring it again, while rows that are staged twice, and weights that are read for few positions, cost time.
constexpr size_t most_input = 2 * most_strip;

size_t input_span(const window_axis& axis, size_t outputs, int64_t gap) {
  return ceil_div((outputs - 1) * static_cast<size_t>(axis.step) + static_cast<size_t>(window_span(axis)),
                   static_cast<size_t>(gap));
}

band_plan plan_band(const convolution& of, size_t images, size_t rows, size_t columns, bool leaves_out) {
  const auto span = [&](const window_axis& axis, size_t outputs, int64_t gap) {
    const size_t all = input_span(axis, outputs, gap);
    return leaves_out ? std::min(all, static_cast<size_t>(axis.in)) : all;
  };
  return {.images = images,
          .rows = rows,
          .columns = columns,
          .strip_rows = span(of.rows, rows, of.row_gap),
          .strip_columns = span(of.columns, columns, of.column_gap),
          // Positions that are a power of two apart would share their places in the cache.
          .pitch = of.inputs % 256 ? of.inputs : of.inputs + 16,
          .leaves_out = leaves_out};
}

// Floats of a strip that may come from the input. The others are zeros, which are hardly read where they are many.
size_t input_in(const convolution& of, const band_plan& plan) {
  const auto most = [](const window_axis& axis, int64_t gap) { return static_cast<size_t>(elements_of(axis, gap)); };
  return plan.images * std::min(plan.strip_rows, most(of.rows, of.row_gap)) *
         std::min(plan.strip_columns, most(of.columns, of.column_gap)) * plan.pitch;
}

size_t terms_of(const convolution& of) {               // of a result, on the average
  const auto skipped = std::min(of.row_gap, of.rows.window) * std::min(of.column_gap, of.columns.window);
  return ceil_div(of.terms(), static_cast<size_t>(skipped));
}

// About the time that a thread needs for a band, where 32 products take 1: staging, sums and writing. Weights that are
// read for the first time hold up as much as three positions, or ten where panels are made of them, and each plane of
// results that is shared with the threads of other rows costs as much as 400 products.
size_t cost_of(const convolution& of, const band_plan& plan, size_t panels) {
  const bool shares_planes = plan.rows < static_cast<size_t>(of.rows.out);
  return plan.strip() / 3 + shares_planes * panels * panel_width * 400 +
         panels * ((of.are_panels ? 3 : 10) * of.terms() + plan.positions() * (terms_of(of) + 16));
}

// Small images share a band.
size_t images_together(const convolution& of) {
  return std::min(of.images, ceil_div(most_positions / 2, static_cast<size_t>(of.rows.out * of.columns.out)));
}

size_t threads_for(const convolution& of) {
  const size_t results = of.images * of.groups * of.outputs * static_cast<size_t>(of.rows.out * of.columns.out);
  return results * terms_of(of) < 2 * least_products ? 1 : available_threads(thread_count_for(of.threads));
}

// Cut so that all threads end together, and stage little twice.
band_plan plan_bands(const convolution& of, bool leaves_out) {
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  const size_t panels = ceil_div(of.outputs, panel_width), threads = threads_for(of);
  size_t columns = width <= most_positions ? width : ceil_div(width, ceil_div(width, most_positions));
  while (input_in(of, plan_band(of, 1, 1, columns, leaves_out)) > most_input && columns > 12)
    columns = (columns + 1) / 2;
  const size_t across = ceil_div(width, columns);
  band_plan best;
  size_t least = SIZE_MAX;
  const auto consider = [&](size_t images, size_t rows) {
    band_plan plan = plan_band(of, images, rows, columns, leaves_out);
    if (input_in(of, plan) > most_input && (images > 1 || rows > 1)) return;
    const size_t bands = ceil_div(of.images, images) * ceil_div(height, rows) * across * of.groups;
    for (size_t each = panels, last = 0; each != last; last = each, each = threads > 1 ? (each + 1) / 2 : each) {
      const size_t parts = ceil_div(panels, each),
                   cost = time_of_chunks(bands * parts, threads) * cost_of(of, plan, each);
      if (cost < least) least = cost, best = plan, best.parts = parts;
    }
  };
  for (size_t images = images_together(of); images > 1; --images) consider(images, height);
  // More bands than keep all threads busy only stage more rows twice.
  for (size_t n = 1, rows = 0; n <= height && (n <= 4 * threads || least == SIZE_MAX); ++n)
    if (std::exchange(rows, ceil_div(height, n)) != ceil_div(height, n)) consider(1, rows);
  return best;
}

// Results whose sums have the same terms: all of them, unless the input has gaps or terms outside are left out.
struct result_part {
  axis_part rows, columns;
  size_t terms;                          // of a sum
};
std::vector<result_part> combine(const convolution& of, const std::vector<axis_part>& rows,
                                 const std::vector<axis_part>& columns) {
  std::vector<result_part> parts;
  for (const axis_part& y : rows)
    for (const axis_part& x : columns)
      parts.push_back({y, x, of.inputs * static_cast<size_t>(y.axis.window * x.axis.window)});
  return parts;
}

// The parts without the terms outside of the input, or none where that doesn't pay.
struct inner_parts {
  std::vector<result_part> parts;
  std::vector<size_t> unseen;            // places of the kernel that are outside in every window
};

// With few channels, lists of terms take longer than they win.
bool may_leave_out(const convolution& of) { return of.inputs >= 32 && !has_gaps(of) && of.start == sum_start::zero; }

// A part takes as long as if it had two more positions for each set that is summed at once, and 32 more terms. Each
// band lists the terms of all parts first, which takes as long as three products of each.
inner_parts parts_without_outside(const convolution& of) {
  if (!may_leave_out(of)) return {};
  const size_t images = images_together(of), all = images * static_cast<size_t>(of.rows.out * of.columns.out),
               sets = ceil_div(all, most_positions), width = static_cast<size_t>(of.columns.window);
  // Parts have more results where sums go row by row of the kernel.
  const bool by_row = of.order != term_order::channel_row_column;
  inner_parts inner{combine(of, parts_inside(of.rows, by_row), parts_inside(of.columns, false)), {}};
  std::vector<bool> seen(of.taps());
  size_t time = 0, listed = 0;
  for (const auto& [rows, columns, terms] : inner.parts) {
    time += (terms + 32) * (images * static_cast<size_t>(rows.axis.out * columns.axis.out) + 2 * sets);
    listed += terms;
    for (int64_t k = 0; k < rows.axis.window; ++k)
      std::fill_n(seen.begin() + static_cast<ptrdiff_t>(rows.place_at(k) * width + columns.place),
                  columns.axis.window, true);
  }
  for (size_t place = 0; place < seen.size(); ++place)
    if (!seen[place]) inner.unseen.push_back(place);
  time += 3 * inner.unseen.size() * of.inputs;
  const size_t planes = ceil_div(of.images, images) * of.groups, panels = planes * ceil_div(of.outputs, panel_width),
               lists = 3 * std::max(planes, threads_for(of));
  if (inner.parts.empty() || panels * time + lists * listed >= of.terms() * (panels * all + lists)) return {};
  return inner;
}

// The memory of a thread that computes a band.
struct band_memory {
  float *strip, *panel;                  // the input, and weights unless they lie in panels
  float *sums, *lines;                   // two times the sums of some positions
  term* terms;                           // of every part
  const float** starts;                  // of the positions' windows in the strip
  size_t next_starts;                    // those of the next part: only without terms outside has each its own
};

class panel_convolution : bands {
 public:
  // `inner`: parts without the terms outside, if these are left out.
  panel_convolution(const convolution& of, const inner_parts& inner)
      : bands(of, plan_bands(of, !inner.parts.empty())),
        parts_(plan_.leaves_out ? inner.parts
                                : combine(of, parts_of(of.rows, of.row_gap), parts_of(of.columns, of.column_gap))) {
    if (inner.unseen.empty()) return;
    for (const size_t place : inner.unseen)
      for (size_t c = 0; c < of.inputs; ++c)
        unseen_.push_back({static_cast<int32_t>((c * of.taps() + place) * panel_width), 0});
    unseen_.insert(unseen_.end(), terms_read_ahead, term(unseen_.back()));
  }

  // False, if terms were left out that count: zeros outside do where a weight is infinite or no number.
  bool run() {
    for_each(terms_of(of_), [this](const band& b) { compute(b); });
    return is_right_;
  }

 private:
  void compute(const band& b) {
    // Parts of the results are summed on their own: each of them should fill the registers, and the first, which may
    // have a row more than others, has to fit into a list.
    const auto row_gap = static_cast<size_t>(of_.row_gap), column_gap = static_cast<size_t>(of_.column_gap);
    const size_t parts = std::min(row_gap, b.height()) * std::min(column_gap, b.width()),
                 most = most_positions * std::min<size_t>(parts, 4),
                 listed = most_listed / ceil_div(b.width(), column_gap) * row_gap,
                 fitting = std::clamp<size_t>(most / b.width(), 1, listed),
                 rows = ceil_div(b.height(), ceil_div(b.height(), fitting));
    const band_memory m = arrange_memory(b, b.positions() / b.height() * rows);
    term* next = m.terms;
    for (const result_part& part : parts_) {
      list_terms(part, next);
      next += part.terms + terms_read_ahead;
    }
    place_windows(b, m);
    for (size_t panel = b.panels.begin; panel < b.panels.end; ++panel) {
      const float* const weights = panel_of(of_, b.group, panel, m.panel);
      if (!unseen_.empty() && b.images.begin + b.rows.begin + b.columns.begin == 0) meet_zeros(weights);
      for (size_t y = b.rows.begin; y < b.rows.end; y += rows) {
        band piece = b;
        piece.rows = {y, std::min(y + rows, b.rows.end)};
        sum_positions(piece, panel, weights, m.starts + (y - b.rows.begin) * b.width(), m);
        finish(piece, panel, m.sums, m.lines);
      }
    }
  }

  // The terms of a part's sums, and `terms_read_ahead` more. Places count from the first weight of a panel and from the
  // first element under a window.
  void list_terms(const result_part& part, term* next) const {
    const axis_part &y = part.rows, &x = part.columns;
    const auto height = static_cast<size_t>(of_.rows.window), width = static_cast<size_t>(of_.columns.window),
               down = static_cast<size_t>(y.axis.dilation), across = static_cast<size_t>(x.axis.dilation),
               slices = static_cast<size_t>(of_.slices.window), channels = of_.inputs / slices;
    convolution own = of_;
    own.rows.window = y.axis.window, own.columns.window = x.axis.window;
    for_each_term(own, of_.order, [&, pitch = plan_.pitch, line = plan_.strip_columns](size_t c, size_t i, size_t j) {
      const size_t weight = (c * height + y.place + i * y.place_step) * width + x.place + j * x.place_step,
                   position = i * down * line + j * across,
                   channel = slices == 1 ? c : c % slices * channels + c / slices;           // as they are staged
      *next++ = {static_cast<int32_t>(weight * panel_width), static_cast<int32_t>(position * pitch + channel)};
    });
    std::fill_n(next, terms_read_ahead, next[-1]);
  }

  band_memory arrange_memory(const band& b, size_t positions) const {
    const size_t strip = round_up(plan_.strip(), 16), panel = panel_floats(of_), results = positions * panel_width;
    const size_t next_starts = plan_.leaves_out ? b.positions() : 0,
                 starts = std::max(b.positions(), parts_.size() * next_starts);
    size_t terms = 0;
    for (const result_part& part : parts_) terms += part.terms + terms_read_ahead;
    auto* const start = static_cast<float*>(thread_scratch((strip + panel + 2 * results) * sizeof(float) +
                                                          terms * sizeof(term) +
                                                          starts * sizeof(float*)));
    float* const sums = start + strip + panel;
    auto* const list = reinterpret_cast<term*>(sums + 2 * results);
    return {start, start + strip, sums, sums + results, list, reinterpret_cast<const float**>(list + terms),
            next_starts};
  }

  // `starts` are those of m, from the band's first position on.
  void sum_positions(const band& b, size_t panel, const float* weights, const float* const* starts,
                     const band_memory& m) {
    if (has_gaps(of_) || plan_.leaves_out) return sum_parts(b, panel, weights, starts, m);
    const size_t results = b.positions() * panel_width, lanes = lanes_of_panel(panel);
    const bool has_start = of_.start != sum_start::zero || lanes < panel_width;        // the other lanes stay 0
    if (has_start) begin_sums(b, panel, m.sums);
    for_each_chain(of_, parts_.front().terms, [&](size_t first, size_t length) {
      kernels_.add_terms({.wide = weights,
                          .one = starts,
                          .columns = b.positions(),
                          .terms = m.terms + first,
                          .count = length,
                          .sums = first ? m.lines : m.sums,
                          .keep = !first && has_start,
                          .lanes = lanes});
      for (size_t i = 0; first && i < results; ++i) m.sums[i] += m.lines[i];
    });
  }

  // Part by part, since each has terms of its own.
  void sum_parts(const band& b, size_t panel, const float* weights, const float* const* starts, const band_memory& m) {
    begin_sums(b, panel, m.sums);                        // some have no terms
    const term* list = m.terms;
    for (const result_part& part : parts_) {
      const float* one[most_listed];
      float* sums[most_listed];
      size_t count = 0;
      for_each_position(b, part, [&](size_t i, size_t, size_t) {
        one[count] = starts[i], sums[count++] = m.sums + i * panel_width;
      });
      starts += m.next_starts;
      const term* const terms = std::exchange(list, list + part.terms + terms_read_ahead);
      if (count == 0) continue;
      kernels_.add_terms({.wide = weights,
                          .one = one,
                          .columns = count,
                          .terms = terms,
                          .count = part.terms,
                          .sums = nullptr,
                          .keep = true,
                          .apart = sums,
                          .lanes = lanes_of_panel(panel)});
      if (plan_.leaves_out) check(sums[0]);
    }
  }

  // An infinite weight shows in any sum that it takes part in.
  void check(const float* sums) {
    if (!std::all_of(sums, sums + panel_width, [](float sum) { return std::isfinite(sum); })) is_right_ = false;
  }

  // Weights that are outside in every window have a sum of their own, in the first band.
  void meet_zeros(const float* weights) {
    const float zero = 0, *const one = &zero;
    float sums[panel_width];
    kernels_.add_terms({.wide = weights,
                        .one = &one,
                        .columns = 1,
                        .terms = unseen_.data(),
                        .count = unseen_.size() - terms_read_ahead,
                        .sums = sums});
    check(sums);
  }

  // Calls f(place in the band, row, column) for the band's positions that belong to a part.
  template <class F> static void for_each_position(const band& b, const result_part& part, F&& f) {
    const size_t rows = std::min(b.rows.end, part.rows.end()), columns = std::min(b.columns.end, part.columns.end());
    size_t line = 0;
    for (size_t i = b.images.begin; i < b.images.end; ++i, line += b.height() * b.width())
      for (size_t y = part.rows.first_from(b.rows.begin); y < rows; y += part.rows.apart)
        for (size_t x = part.columns.first_from(b.columns.begin); x < columns; x += part.columns.apart)
          f(line + (y - b.rows.begin) * b.width() + x - b.columns.begin, y, x);
  }

  size_t lanes_of_panel(size_t panel) const { return std::min(panel_width, of_.outputs - panel * panel_width); }

  void begin_sums(const band& b, size_t panel, float* sums) const {
    const size_t first = panel * panel_width, channels = lanes_of_panel(panel);
    std::fill_n(sums, panel_width, 0.0f);
    for (size_t c = 0; c < channels; ++c) sums[c] = first_value(of_, b.group * of_.outputs + first + c);
    for (size_t i = 1; i < b.positions(); ++i) std::copy_n(sums, panel_width, sums + i * panel_width);
  }

  // Stages the input, and lists where the window of each position begins.
  void place_windows(const band& b, const band_memory& m) const {
    const size_t image = plan_.strip() / plan_.images, positions = b.height() * b.width();
    for (size_t i = b.images.begin; i < b.images.end; ++i)
      stage(b, i, plan_.strip_rows, plan_.strip_columns, m.strip + (i - b.images.begin) * image);
    const int64_t top = first_seen(staged(of_.rows, b.rows.begin), b.rows.begin, of_.row_gap),
                  left = first_seen(staged(of_.columns, b.columns.begin), b.columns.begin, of_.column_gap);
    const auto seen = [](const axis_part& part, size_t result, int64_t begin) {
      return static_cast<size_t>(first_seen(part.axis, (result - part.first) / part.apart) - begin);
    };
    const float** starts = m.starts;
    for (const result_part& part : parts_) {
      for_each_position(b, part, [&](size_t i, size_t y, size_t x) {
        starts[i] = m.strip + i / positions * image +
                    (seen(part.rows, y, top) * plan_.strip_columns + seen(part.columns, x, left)) * plan_.pitch;
      });
      starts += m.next_starts;
    }
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const std::vector<result_part> parts_;
  std::vector<term> unseen_;             // see inner_parts
  std::atomic<bool> is_right_ = true;
};

// Of windows that lie mostly outside, which is left out: the part of their places inside, and that of the weights which
// any of them reads.
struct parts_seen { float places = 1, weights = 1; };
parts_seen parts_of_windows(const convolution& of) {
  parts_seen parts;
  if (!may_leave_out(of) || !lie_mostly_outside(of)) return parts;
  for (const window_axis& axis : {of.rows, of.columns}) {
    if (axis.window <= axis.in || axis.in < 1) continue;
    parts.places *= part_inside(axis);
    parts.weights *= std::min(1.0f, static_cast<float>(axis.in + axis.out - 1) /
                                        static_cast<float>(axis.window * axis.dilation));
  }
  return parts;
}

float time_of_many_outputs(const convolution& of, const layer_size& size) {
  constexpr float near_weights = 2048;                   // of each channel, which a panel keeps in the caches
  const auto gaps = static_cast<float>(of.row_gap * of.column_gap), rows = static_cast<float>(of.rows.in);
  const parts_seen seen = parts_of_windows(of);
  const bool are_apart = seen.places < 1;                // results that see different weights, and read them for once
  const float staging = 32 * rows + 0.13f * size.inputs * rows * static_cast<float>(of.columns.in) / gaps,
              each = (are_apart ? 0.7f : 0.31f) * seen.places * size.weights / gaps + 11,
              reading = are_apart ? 3.8f * std::max(0.0f, seen.weights * size.weights - near_weights) : 0;
  return size.planes * (staging + size.panels * (size.positions * each + reading) + 350) + 0.08f * size.packed + 175;
}

// False, if that doesn't pay, or terms outside count.
bool sum_inside(const convolution& of) {
  const inner_parts inner = parts_without_outside(of);
  return !inner.parts.empty() && panel_convolution(of, inner).run();
}
void sum_all(const convolution& of) { panel_convolution(of, {}).run(); }

void convolve_many_outputs(const convolution& of) {
  // Where an image fits into a strip, sets of its rows would only read the weights again.
  const band_plan whole = plan_band(of, 1, static_cast<size_t>(of.rows.out), static_cast<size_t>(of.columns.out), true);
  if (input_in(of, whole) <= most_input) {
    if (!sum_inside(of)) compute_rows(of, sum_all);
    return;
  }
  compute_rows(of, [](const convolution& part) {
    if (!sum_inside(part)) sum_all(part);
  });
}

}  // namespace

constexpr convolution_way many_outputs{"many outputs", convolve_many_outputs, takes_all | reads_panels | normalizes,
                                       time_of_many_outputs};

}  // namespace velt
