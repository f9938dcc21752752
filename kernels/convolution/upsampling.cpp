// Windows over single channels whose elements lie apart, as in layers that upsample. Neighbouring results meet
// different parts of the kernel: each part is summed on its own, and their sums are joined in registers.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace velt {
namespace {

constexpr size_t least_upsampled = size_t{1} << 15;    // results that are worth handing over

// One axis of the results, and the elements that are staged for some of them.
struct parted_axis {
  std::vector<axis_part> parts;
  size_t elements;
  size_t results = 0, before = 0, behind = 0;          // of the largest part, and around as many elements

  parted_axis(const window_axis& axis, int64_t gap)
      : parts(parts_of(axis, gap)), elements(static_cast<size_t>(elements_of(axis, gap))) {
    const auto raise = [](size_t& x, int64_t least) {
      x = std::max(x, static_cast<size_t>(std::max<int64_t>(0, least)));
    };
    std::ranges::sort(parts, {}, &axis_part::first);
    for (const axis_part& part : parts) {
      raise(results, part.axis.out);
      raise(before, part.axis.before);
      raise(behind, window_span(part.axis) - 1 - part.axis.before);
    }
  }
  size_t staged(size_t count) const { return before + count + behind; }
};

class upsampled {
 public:
  explicit upsampled(const convolution& of)
      : of_(of), rows_(of.rows, of.row_gap), columns_(of.columns, of.column_gap),
        pitch_(columns_.staged(columns_.results)),
        band_(rows_together(rows_.results, pitch_, [&](size_t rows) { return rows_.staged(rows) * pitch_; })) {
    for (const axis_part& y : rows_.parts)
      for (const axis_part& x : columns_.parts) list_terms(y, x);
  }

  void run() const {
    const size_t planes = of_.images * of_.groups,
                 results = planes * static_cast<size_t>(of_.rows.out * of_.columns.out),
                 threads = results < least_upsampled ? 1 : available_threads(thread_count_for(of_.threads)),
                 shares = std::min(planes, threads == 1 ? 1 : 4 * threads);
    parallel_apply(shares, threads, [&](size_t i, size_t) {
      const auto [begin, end] = even_chunk(planes, i, shares);
      for (size_t k = begin; k < end; ++k)
        for (size_t first = 0; first < rows_.results; first += band_) add(k / of_.groups, k % of_.groups, first);
    });
  }

 private:
  // Of results that meet the same places of the kernel.
  struct summed_part {
    std::vector<term> terms;
    ptrdiff_t start;                     // of the first result's window, from the first staged element on
  };

  void list_terms(const axis_part& y, const axis_part& x) {
    const auto pitch = static_cast<ptrdiff_t>(pitch_);
    summed_part part{{}, (static_cast<ptrdiff_t>(rows_.before) - y.axis.before) * pitch +
                             static_cast<ptrdiff_t>(columns_.before) - x.axis.before};
    for (int64_t i = 0; i < y.axis.window; ++i)
      for (int64_t j = 0; j < x.axis.window; ++j) {
        const size_t place = y.place_at(i) * static_cast<size_t>(of_.columns.window) + x.place_at(j);
        part.terms.push_back({static_cast<int32_t>(i * y.axis.dilation * pitch + j * x.axis.dilation),
                              static_cast<int32_t>(&weight_at(of_, 0, 0, 0, place) - of_.weights)});
      }
    parts_.push_back(std::move(part));
  }

  // The results from row `first` of every part on.
  void add(size_t image, size_t channel, size_t first) const {
    const size_t gap = static_cast<size_t>(of_.row_gap), all = static_cast<size_t>(of_.rows.out),
                 width = static_cast<size_t>(of_.columns.out),
                 strip = round_up(rows_.staged(band_) * pitch_, line_unit) + 2 * line_unit;
    const bool is_direct = has_simple_floats(of_);
    auto* const staged =
        static_cast<float*>(thread_scratch((strip + (is_direct ? 0 : band_ * width)) * sizeof(float)));
    stage(image, channel, first, staged, strip);
    const result_bounds bounds = bounds_of(of_.activation);
    const float* const weights = of_.weights + channel * of_.taps();
    for (size_t phase = 0; phase < rows_.parts.size(); ++phase) {
      const size_t y = phase + first * gap, rows = y < all ? std::min(band_, ceil_div(all - y, gap)) : 0;
      const auto part = [&](size_t i) -> paired_rows::part {
        const auto& [terms, start] = parts_[2 * phase + i];
        return {staged + start, terms.data(), terms.size()};
      };
      if (rows == 0) continue;
      void* const to = of_.output.at(image, channel, y, 0);
      const ptrdiff_t row = of_.output.row * of_.row_gap;
      float* const results = is_direct ? static_cast<float*>(to) : staged + strip;
      kernels_.add_pairs({.parts = {part(0), part(1)},
                          .weights = weights,
                          .line = pitch_,
                          .rows = rows,
                          .length = width,
                          .to = results,
                          .row = is_direct ? row : static_cast<ptrdiff_t>(width),
                          .start = first_value(of_, channel),
                          .last = last_value(of_, channel),
                          .is_rectified = bounds.is_rectified,
                          .most = bounds.most});
      if (!is_direct) {
        if (!bounds.are_known)
          apply_bias_and_activation(VELTDataTypeFloat32, results, results, of_.activation, rows * width, 0);
        write_rows(narrow_, results, width, {to, row, of_.output.column, rows, width});
      }
      for (size_t r = 0; of_.behind && r < rows; ++r)
        finish_results(of_, channel, of_.output.at(image, channel, y + r * gap, 0), width);
    }
  }

  void stage(size_t image, size_t channel, size_t first, float* to, size_t size) const {
    std::fill_n(to, size, 0.0f);
    const size_t lead = rows_.before > first ? rows_.before - first : 0, begin = first + lead - rows_.before,
                 lines = rows_.staged(band_) - lead;
    if (begin >= rows_.elements) return;
    read_rows(widen_,
              {of_.input.at(image, channel, begin, 0), of_.input.row, of_.input.column,
               std::min(lines, rows_.elements - begin), std::min(columns_.elements, pitch_ - columns_.before)},
              to + lead * pitch_ + columns_.before, pitch_);
  }

  const convolution& of_;
  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const element_conversion widen_{of_.input.type, VELTDataTypeFloat32}, narrow_{VELTDataTypeFloat32, of_.output.type};
  const parted_axis rows_, columns_;
  const size_t pitch_;                   // floats from one staged line to the next
  const size_t band_;                    // rows of each part that are summed together
  std::vector<summed_part> parts_;       // of every part of the rows with both of the columns
};

// Each channel grows to twice its width, and every window has an element under it. All from the first window to the
// input is staged: it must not lie far away.
bool doubles_channels(const convolution& of) {
  const auto meets_all = [](const window_axis& axis, int64_t gap) {
    return std::gcd(axis.dilation, gap) == 1 && axis.window >= gap && axis.out >= gap &&
           axis.before < window_span(axis) && -axis.before < axis.in;
  };
  return of.inputs == 1 && of.outputs == 1 && of.column_gap == 2 && of.columns.out < 1 << 13 &&
         meets_all(of.rows, of.row_gap) && meets_all(of.columns, of.column_gap);
}

float time_of_upsampling(const convolution& of, const layer_size& size) {
  return 0.036f * size.planes * size.positions * (size.weights / static_cast<float>(2 * of.row_gap) + 7) + 900;
}

}  // namespace

constexpr convolution_way upsampling{"upsampling", convolve_as<upsampled>,
                                     takes_gaps | takes_starts | takes_turned | normalizes, time_of_upsampling,
                                     doubles_channels};

}  // namespace velt
