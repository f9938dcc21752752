// Small windows over single channels: lines of the input are read where they lie, if these are floats.
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/depthwise_kernels.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace velt {
namespace {

constexpr size_t least_shared = size_t{1} << 16, long_share = size_t{1} << 20;       // products
constexpr size_t most_results = size_t{1} << 13, most_copied = size_t{1} << 14;      // of a call, for each channel

// Floats of neighbouring channels.
struct channel_lines {
  float* data;
  ptrdiff_t line, channel;

  float* at(size_t c, size_t y) const {
    return data + static_cast<ptrdiff_t>(c) * channel + static_cast<ptrdiff_t>(y) * line;
  }
};

class depthwise_convolution {
 public:
  explicit depthwise_convolution(const convolution& of)
      : of_(of), width_(static_cast<size_t>(of.columns.in)), out_height_(static_cast<size_t>(of.rows.out)),
        out_width_(static_cast<size_t>(of.columns.out)) {
    if (!kernels_.has_masks) {
      before_ = static_cast<size_t>(std::max<int64_t>(0, of.columns.before));
      line_ = before_ + static_cast<size_t>(std::max(
                            of.columns.in, (of.columns.out + 7) * of.columns.step + 8 - of.columns.window +
                                               window_span(of.columns) - of.columns.before));
    }
    line_ = std::max<size_t>(1, line_);                  // there is an address for no elements, too
    zeros_.resize(line_);
    if (!of.are_turned) return;
    turned_.resize(of.groups * of.outputs * of.taps());
    for (size_t i = 0; i < turned_.size(); i += of.taps())
      std::reverse_copy(of.weights + i, of.weights + i + of.taps(), &turned_[i]);
  }

  void run() const {
    const size_t channels = of_.groups * of_.outputs, planes = of_.images * channels;
    const auto results = static_cast<size_t>(of_.rows.out * of_.columns.out);
    const size_t products = planes * results * of_.taps(),
                 threads = products < least_shared ? 1 : available_threads(thread_count_for(of_.threads));
    // A few large planes are cut, so that each thread gets as many rows.
    const size_t most_cuts = std::clamp<size_t>(products / planes / least_shared, 1, out_height_),
                 cuts = planes < 4 * threads ? std::min(threads / std::gcd(planes, threads), most_cuts) : 1;
    // All threads end together, unless something else holds one of them up: then the others take parts of a long share.
    const size_t shares = std::min(planes * cuts, threads * (1 + products / threads / long_share));
    // What is normalized should still be in the first cache.
    const size_t together = of_.outputs > 1 || cuts > 1 ? 1 : std::max<size_t>(1, most_results / results);
    parallel_apply(shares, threads, [&](size_t i, size_t) {
      const auto [begin, end] = even_chunk(planes * cuts, i, shares);
      for (size_t k = begin, n; k < end; k += n) {
        const size_t plane = k / cuts;
        n = std::min({together, end - k, channels - plane % channels});
        add(plane / channels, plane % channels, n, even_chunk(out_height_, k % cuts, cuts));
      }
    });
  }

 private:
  // Neighbouring channels; where several share an input, one at a time.
  void add(size_t image, size_t channel, size_t count, range rows) const {
    const size_t height = rows.end - rows.begin, copied = line_ * static_cast<size_t>(of_.rows.step),
                 together = is_staged_ ? std::clamp<size_t>(most_copied / copied, 1, height) : height;
    for (size_t y = rows.begin; y < rows.end; y += together)
      add_rows(image, channel, count, {y, std::min(rows.end, y + together)});
    finish_results(of_, channel, of_.output.at(image, channel, rows.begin, 0), height * out_width_, count);
  }

  channel_lines results_at(size_t image, size_t channel, size_t row) const {
    return {static_cast<float*>(of_.output.at(image, channel, row, 0)), of_.output.row, of_.output.channel};
  }

  // Some rows of results. Unless all are floats, their input is copied.
  void add_rows(size_t image, size_t channel, size_t count, range rows) const {
    const size_t height = rows.end - rows.begin;
    const seen_input seen = see_input(of_.rows, rows.begin,
                                      (height - 1) * static_cast<size_t>(of_.rows.step) +
                                          static_cast<size_t>(window_span(of_.rows)));
    const size_t lines = seen.real.end - seen.real.begin;
    window_axis axis = of_.rows;
    axis.in = static_cast<int64_t>(lines), axis.out = static_cast<int64_t>(height);
    axis.before = static_cast<int64_t>(seen.real.begin);
    void* const from = of_.input.at(image, channel / of_.outputs, seen.begin, 0);
    if (!is_staged_)
      return add({static_cast<float*>(from), of_.input.row, of_.input.channel}, results_at(image, channel, rows.begin),
                 axis, channel, count);
    const size_t plane = stages_output_ ? height * out_width_ : 0;
    auto* const memory = static_cast<float*>(thread_scratch(count * (lines * line_ + plane) * sizeof(float)));
    const channel_lines in{memory + before_, static_cast<ptrdiff_t>(line_), static_cast<ptrdiff_t>(lines * line_)},
        out = stages_output_ ? channel_lines{memory + count * lines * line_, static_cast<ptrdiff_t>(out_width_),
                                             static_cast<ptrdiff_t>(plane)}
                             : results_at(image, channel, rows.begin);
    if (!kernels_.has_masks) std::fill_n(memory, count * lines * line_, 0.0f);
    // Planes that follow each other are one.
    const auto together = [&](const image_planes& planes, size_t height) {
      return planes.channel == static_cast<ptrdiff_t>(height) * planes.row ? count : 1;
    };
    for (size_t c = 0, n = together(of_.input, lines); c < count; c += n)
      read_rows(widen_,
                {of_.input.at(image, channel / of_.outputs + c, seen.begin, 0), of_.input.row, 1, n * lines, width_},
                in.at(c, 0), line_);
    add(in, out, axis, channel, count);
    for (size_t c = 0, n = together(of_.output, height); stages_output_ && c < count; c += n)
      write_rows(narrow_, out.at(c, 0), out_width_,
                 {of_.output.at(image, channel + c, rows.begin, 0), of_.output.row, 1, n * height, out_width_});
  }

  // Each set of rows that lie as far apart as those of a window.
  void add(const channel_lines& in, const channel_lines& out, const window_axis& rows, size_t channel,
           size_t count) const {
    const int64_t apart = rows.dilation;
    for (int64_t first = 0; first < std::min(apart, rows.out); ++first) {
      const auto [axis, seen] = without_dilation(rows, first);
      add_dense({in.data + seen * in.line, in.line * apart, in.channel},
                {out.data + first * out.line, out.line * apart, out.channel}, axis, channel, count);
    }
  }

  void add_dense(const channel_lines& in, const channel_lines& out, const window_axis& rows, size_t channel,
                 size_t count) const {
    const result_bounds bounds = bounds_of(of_.activation);
    kernels_.add[(of_.columns.window - 3) / 2][of_.columns.step - 1](
        {.in = in.data,
         .outside = zeros_.data() + before_,
         .out = out.data,
         .in_line = in.line,
         .out_line = out.line,
         .in_channel = in.channel,
         .out_channel = out.channel,
         .rows = rows,
         .columns = of_.columns,
         .channels = count,
         .weights = (of_.are_turned ? turned_.data() : of_.weights) + channel * of_.taps(),
         .bias = of_.bias ? of_.bias + channel : nullptr,
         .begins_with_bias = of_.start != sum_start::zero,
         .is_rectified = bounds.is_rectified,
         .most = bounds.most});
    if (bounds.are_known) return;
    for (size_t c = 0; c < count; ++c)
      for (size_t y = 0; y < static_cast<size_t>(rows.out); ++y)
        apply_bias_and_activation(VELTDataTypeFloat32, out.at(c, y), out.at(c, y), of_.activation, out_width_, 0);
  }

  const convolution& of_;
  const size_t width_, out_height_, out_width_;
  const depthwise_kernels& kernels_ = for_this_processor(depthwise_table);
  const element_conversion widen_{of_.input.type, VELTDataTypeFloat32}, narrow_{VELTDataTypeFloat32, of_.output.type};
  const bool stages_output_ = of_.output.type != VELTDataTypeFloat32,
             is_staged_ = stages_output_ || !kernels_.has_masks || of_.input.type != VELTDataTypeFloat32;
  size_t before_ = 0, line_ = width_;    // of staged lines: where they begin, and floats from one to the next
  std::vector<float> zeros_, turned_;    // `turned_`: weights in plain order
};

bool has_small_windows(const convolution& of) {
  const auto is_small = [&](const window_axis& axis) {
    return axis.window == of.columns.window && axis.step == of.columns.step && (axis.dilation == 1 || axis.step == 1);
  };
  // Where there are no masks, the sums of 7 x 7 don't fit into the registers either.
  const bool has_kernel = of.columns.window == 3 || of.columns.window == 5 ||
                          (of.columns.window == 7 && for_this_processor(depthwise_table).has_masks);
  return of.inputs == 1 && has_kernel && of.columns.step <= 2 && is_small(of.rows) && is_small(of.columns) &&
         of.input.column == 1 && of.output.column == 1;
}

// Planes that fit into a register, and short lines of 8 rows, are summed at once, but each call lists first what their
// windows see. Of other windows, some rows are seen by a few results alone.
float time_of_depthwise(const convolution& of, const layer_size& size) {
  const bool are_short = of.columns.in <= 16 && of.columns.out <= 8,
             are_registers = of.columns.step == 1 && of.rows.in * of.columns.in <= 16;
  const auto step = static_cast<float>(of.columns.step), window = static_cast<float>(of.columns.window),
             registers = static_cast<float>(ceil_div(static_cast<size_t>(of.columns.out), 16)),
             sets = static_cast<float>(std::min(of.rows.dilation, of.rows.out)), images = static_cast<float>(of.images),
             block = (are_registers ? 0.9f : 1.4f) + 0.018f * size.weights,
             sums = are_short ? std::ceil(size.rows / 8) * size.weights * block
                              : 0.13f * (1 + step) * (size.rows + window / step) * registers * (size.weights + 4),
             copies = of.input.type != VELTDataTypeFloat32 ? 0.06f * static_cast<float>(of.rows.in * of.columns.in) : 0,
             calls = of.outputs > 1 ? size.planes * size.outputs
                                    : std::max(images, size.planes * std::min(1.0f, size.positions / most_results));
  const float again = of.outputs > 1 ? 1.4f : 1;         // each output reads its input anew
  return size.planes * size.outputs * (again * sums + copies) +
         sets * calls * (are_short ? 60 + 5 * size.weights : 45) + 120;
}

}  // namespace

constexpr convolution_way depthwise{"depthwise", convolve_as<depthwise_convolution>,
                                    takes_starts | takes_turned | normalizes, time_of_depthwise, has_small_windows};

}  // namespace velt
