// Output channels in the lanes: 32 of them times a few positions are summed at once. The input is staged channels last.
#include "kernels/convolution/bands.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/places.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Computes a convolution in bands of positions, each small enough that its staged input, the
// strip, stays near a size limit. The plan comes first, because the term lists and the window
// starts both turn places into strip offsets with its pitch and row length. Each band then stages
// its input, notes where every window begins, and sums panel by panel over the same term list.
// Orders that depend on the place use a second list, and each result takes its lanes from one or
// both.
constexpr size_t usual_positions = 96;     // of a band: the rows between two bands are staged twice

// The last output starts (outputs - 1) steps in and still needs a full reach: 5 outputs at step 2
// with a reach of 3 span 11. Zero outputs would wrap around.
size_t input_span(const window_axis& axis, size_t outputs) {
  return (outputs - 1) * static_cast<size_t>(axis.step) + static_cast<size_t>(reach(axis));
}

band_plan plan_bands(const convolution& of) {
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out);
  band_plan plan;
  // Positions that are a power of two apart would share their places in the cache.
  plan.pitch = of.inputs % 256 ? of.inputs : of.inputs + 16;
  // Each trial is written into the plan, so the last one tried stays, even if it did not fit.
  const auto fit = [&](size_t rows, size_t columns) {
    plan.rows = rows;
    plan.columns = columns;
    plan.strip_rows = input_span(of.rows, rows);
    plan.strip_columns = input_span(of.columns, columns);
    return plan.strip() <= most_strip;
  };
  // Widths up to 192 stay whole. Wider ones are cut evenly, to avoid a narrow rest: 200 gives 3
  // pieces of at most 67.
  const size_t columns = width <= 2 * usual_positions ? width : pieces_of(width, pieces_of(width, usual_positions));
  size_t rows = std::min(height, pieces_of(usual_positions, columns));
  while (!fit(rows, columns) && rows > 1) rows = (rows + 1) / 2;
  // Columns shrink only once a single row is still too much. Halving ends at 12 or fewer, so the
  // strip can remain above the limit.
  for (size_t c = columns; !fit(rows, c) && c > 12;) c = (c + 1) / 2;
  // Only a band that covers a whole image may take several: with 25 positions an image, it stops
  // at 4 images, or sooner at the strip limit.
  if (plan.rows == height && plan.columns == width)
    while (plan.images < of.images && plan.positions() < usual_positions &&
           plan.strip() / plan.images * (plan.images + 1) <= most_strip)
      ++plan.images;
  return plan;
}

// The steps of a sum in its order, from the first weight of a panel and from the window's first element in the strip.
std::vector<term> list_terms(const convolution& of, term_order order, const band_plan& plan) {
  const size_t height = static_cast<size_t>(of.rows.window), width = static_cast<size_t>(of.columns.window);
  std::vector<term> terms;
  terms.reserve(of.inputs * height * width + terms_read_ahead);
  for_each_term(of, order, [&](size_t c, size_t y, size_t x) {
    const size_t row = y * static_cast<size_t>(of.rows.dilation), column = x * static_cast<size_t>(of.columns.dilation);
    // Weights keep the layout channel, row, column whatever the order of the terms; only the
    // list's sequence changes. In a 3 by 3 window, c = 1, y = 0, x = 2 is weight 11 of a lane, at
    // offset 11 * panel_width. Dilation moves only the input offset.
    terms.push_back({static_cast<int32_t>(((c * height + y) * width + x) * panel_width),
                     static_cast<int32_t>((row * plan.strip_columns + column) * plan.pitch + c)});
  });
  // Copies of the last term keep reads ahead inside the list. They are no part of the sum, so
  // users of the size must subtract them.
  terms.insert(terms.end(), terms_read_ahead, terms.back());
  return terms;
}

class panel_convolution : bands {
 public:
  explicit panel_convolution(const convolution& of)
      : bands(of, plan_bands(of)), terms_(list_terms(of, of.order, plan_)) {
    // Stays empty for every other order, which is how compute tells the two cases apart.
    if (of.order == term_order::by_place) by_channel_ = list_terms(of, term_order::channel_row_column, plan_);
  }

  void run() const {
    for_each(terms_.size() - terms_read_ahead, [this](const band& b) { compute(b); });
  }

 private:
  void compute(const band& b) const {
    const size_t strip_size = round_up(plan_.strip(), 16), results = b.positions() * panel_width;
    // One block holds strip, sums, lines and window starts, in this order. The pointers come last,
    // after a multiple of 16 floats, so they need no padding of their own.
    float* const strip = static_cast<float*>(
        thread_memory((strip_size + 2 * results) * sizeof(float) + b.positions() * sizeof(float*)));
    float *const sums = strip + strip_size, *const lines = sums + results;
    const float** const starts = reinterpret_cast<const float**>(lines + results);
    place_windows(b, strip, starts);
    const size_t count = terms_.size() - terms_read_ahead, panels = pieces_of(of_.outputs, panel_width);
    for (size_t panel = b.panels.begin; panel < b.panels.end; ++panel) {
      if (!by_channel_.empty()) {
        add_by_place(b, panel, starts, sums, lines);
        finish(b, panel, sums, lines);
        continue;
      }
      const bool has_start = of_.start != sum_start::zero;
      if (has_start) begin_sums(b, panel, sums);
      // The first chain goes straight into the sums, on top of the start values if there are any.
      // Later chains are summed apart in lines and then added, which keeps the grouping of the
      // additions.
      for_each_chain(of_, count, [&](size_t first, size_t length) {
        kernels_.add_terms({.wide = of_.weights + (b.group * panels + panel) * count * panel_width,
                            .one = starts,
                            .columns = b.positions(),
                            .terms = terms_.data() + first,
                            .count = length,
                            .sums = first ? lines : sums,
                            .keep = !first && has_start});
        for (size_t i = 0; first && i < results; ++i) sums[i] += lines[i];
      });
      finish(b, panel, sums, lines);
    }
  }

  // Sums of some positions in one order, then of the others in the other one; a panel may need both for one position.
  void add_by_place(const band& b, size_t panel, const float* const* starts, float* sums, float* lines) const {
    const place_order places(of_);
    const size_t count = terms_.size() - terms_read_ahead, panels = pieces_of(of_.outputs, panel_width);
    std::vector<const float*> chosen(b.positions());
    std::vector<range> lanes(b.positions());
    for (const bool by_channel : {true, false}) {
      size_t n = 0, position = 0;
      for_each_position(b, [&](size_t y, size_t x) {
        const size_t first = panel * panel_width,
                     limit = std::clamp(places.channels_at(y, x), first, first + panel_width) - first;
        // With 40 channels at a place, panel 1 covers 32 to 63, so limit is 8: lanes 0 to 7 are
        // taken in the first pass and 8 to 31 in the second. Panel 0 is done wholly in the first.
        lanes[position] = by_channel ? range{0, limit} : range{limit, panel_width};
        if (lanes[position].begin < lanes[position].end) chosen[n++] = starts[position];
        ++position;
      });
      if (n == 0) continue;
      kernels_.add_terms({.wide = of_.weights + (b.group * panels + panel) * count * panel_width,
                          .one = chosen.data(),
                          .columns = n,
                          .terms = (by_channel ? by_channel_ : terms_).data(),
                          .count = count,
                          .sums = lines});
      const float* from = lines;
      // The kernel's results are packed for the chosen positions only, so from advances just for
      // those, while i counts all positions.
      for (size_t i = 0; i < position; ++i) {
        const auto [begin, end] = lanes[i];
        if (begin < end) std::copy(from + begin, from + end, sums + i * panel_width + begin), from += panel_width;
      }
    }
  }

  // Must visit positions in the order in which place_windows lists their starts, as callers match
  // the two by a running index.
  template <class F> static void for_each_position(const band& b, F&& f) {
    for (size_t i = b.images.begin; i < b.images.end; ++i)
      for (size_t y = b.rows.begin; y < b.rows.end; ++y)
        for (size_t x = b.columns.begin; x < b.columns.end; ++x) f(y, x);
  }

  // Start values depend on the channel alone, so one position is filled and copied to the rest.
  // Lanes past the last channel get zero: with 40 outputs, panel 1 has 8 values and 24 zeros.
  void begin_sums(const band& b, size_t panel, float* sums) const {
    const size_t first = panel * panel_width, channels = std::min(panel_width, of_.outputs - first);
    std::fill_n(sums, panel_width, 0.0f);
    for (size_t c = 0; c < channels; ++c) sums[c] = first_value(of_, b.group * of_.outputs + first + c);
    for (size_t i = 1; i < b.positions(); ++i) std::copy_n(sums, panel_width, sums + i * panel_width);
  }

  // Stages the input, and lists where the window of each position begins.
  void place_windows(const band& b, float* strip, const float** start) const {
    // Images lie one after another in the strip, each with an equal share of its planned size,
    // even when the band holds fewer images than planned.
    for (size_t i = b.images.begin; i < b.images.end; ++i, strip += plan_.strip() / plan_.images) {
      stage(b, i, strip);
      for (size_t y = 0; y < b.height(); ++y)
        for (size_t x = 0; x < b.width(); ++x)
          *start++ = strip + (y * static_cast<size_t>(of_.rows.step) * plan_.strip_columns +
                              x * static_cast<size_t>(of_.columns.step)) * plan_.pitch;
    }
  }

  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const std::vector<term> terms_;
  std::vector<term> by_channel_;         // for orders that depend on the place
};

}  // namespace

void convolve_by_panels(const convolution& of) { panel_convolution(of).run(); }

}  // namespace velt
