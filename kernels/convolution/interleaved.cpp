// Single channels of small images: a line of one of them wouldn't fill the lanes, and each would have to be set up on
// its own. So neighbouring channels are summed together, a lane for each.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/interleaved_kernels.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/ways.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

constexpr size_t worth_sharing = size_t{1} << 16;        // products

// Elements of an axis that are staged, with the padding that windows see.
int64_t staged_length(const window_axis& axis) {
  return std::max(axis.before + axis.in, (axis.out - 1) * axis.step + window_span(axis));
}

class interleaved_convolution {
 public:
  explicit interleaved_convolution(const convolution& of)
      : of_(of) {
    elements_.reserve(static_cast<size_t>(of.rows.in * of.columns.in));
    windows_.reserve(static_cast<size_t>(of.rows.out * of.columns.out));
    for (int64_t y = 0; y < of.rows.in; ++y)
      for (int64_t x = 0; x < of.columns.in; ++x)
        elements_.push_back(place_of(y + of.rows.before, x + of.columns.before));
    for (int64_t y = 0; y < of.rows.out; ++y) {
      const auto [first, count, at] = taps_inside(of.rows, y);
      const auto first_row = static_cast<int32_t>(first),
                 end_row = static_cast<int32_t>(std::min(first + count, of.rows.window));
      for (int64_t x = 0; x < of.columns.out; ++x)
        windows_.push_back({place_of(y * of.rows.step, x * of.columns.step), first_row, end_row});
    }
  }

  void run() const {
    const size_t sets = ceil_div(of_.groups * of_.outputs, interleaved_channels), all = of_.images * sets,
                 work = windows_.size() * of_.taps() * interleaved_channels,
                 together = std::clamp<size_t>(worth_sharing / work, 1, all);
    parallel_apply(ceil_div(all, together), of_.threads, [&](size_t piece, size_t) {
      const auto staged = static_cast<size_t>(staged_length(of_.rows) * staged_length(of_.columns)),
                 positions = staged + of_.taps() + windows_.size() + std::max(elements_.size(), windows_.size());
      auto* const memory = static_cast<float*>(thread_scratch(positions * interleaved_channels * sizeof(float)));
      std::fill_n(memory, staged * interleaved_channels, 0.0f);
      for (size_t i = piece * together; i < std::min(all, (piece + 1) * together); ++i)
        add(i / sets, i % sets * interleaved_channels, memory, memory + staged * interleaved_channels);
    });
  }

 private:
  int32_t place_of(int64_t row, int64_t column) const {
    return static_cast<int32_t>((row * staged_length(of_.columns) + column) * int64_t{interleaved_channels});
  }

  // Neighbouring channels. Planes that aren't floats are copied.
  void add(size_t image, size_t channel, float* staged, float* memory) const {
    struct float_planes {
      float* first;
      ptrdiff_t apart;
    };
    const size_t count = std::min(interleaved_channels, of_.groups * of_.outputs - channel), in = elements_.size(),
                 out = windows_.size(), input = channel / of_.outputs;
    float* const copies = memory + (of_.taps() + out) * interleaved_channels;
    const auto floats = [&](const image_planes& planes, size_t first, size_t size) -> float_planes {
      if (planes.type != VELTDataTypeFloat32) return {copies, static_cast<ptrdiff_t>(size)};
      return {static_cast<float*>(planes.at(image, first, 0, 0)), planes.channel};
    };
    const float_planes from = floats(of_.input, input, in), to = floats(of_.output, channel, out);
    const result_bounds bounds = bounds_of(of_.activation);
    float start[interleaved_channels] = {}, last[interleaved_channels] = {};
    for (size_t c = 0; c < count; ++c) start[c] = first_value(of_, channel + c), last[c] = last_value(of_, channel + c);
    const auto input_of = [&](size_t c) { return (channel + std::min(c, count - 1)) / of_.outputs - input; };
    const float* planes[interleaved_channels];
    for (size_t c = 0; c < interleaved_channels; ++c)
      planes[c] = from.first + static_cast<ptrdiff_t>(input_of(c)) * from.apart;
    if (from.first == copies)
      read_rows(widen_, {of_.input.at(image, input, 0, 0), of_.input.channel, 1, input_of(count) + 1, in}, copies, in);
    kernels_.add({.channels = count,
                  .in = planes,
                  .out = to.first,
                  .out_channel = to.apart,
                  .weights = of_.weights + channel * of_.taps(),
                  .are_turned = of_.are_turned,
                  .rows = of_.rows,
                  .columns = of_.columns,
                  .elements = elements_,
                  .windows = windows_,
                  .line = staged_length(of_.columns) * static_cast<ptrdiff_t>(interleaved_channels),
                  .start = start,
                  .last = last,
                  .skips_outside = of_.start == sum_start::zero && (of_.rows.before > 0 || padding_after(of_.rows) > 0),
                  .is_rectified = bounds.is_rectified,
                  .most = bounds.most,
                  .staged = staged,
                  .memory = memory});
    for (size_t c = 0; !bounds.are_known && c < count; ++c) {
      float* const plane = to.first + static_cast<ptrdiff_t>(c) * to.apart;
      apply_bias_and_activation(VELTDataTypeFloat32, plane, plane, of_.activation, out, -0.0f);
    }
    void* const results = of_.output.at(image, channel, 0, 0);
    if (to.first == copies) write_rows(narrow_, copies, out, {results, of_.output.channel, 1, count, out});
    finish_results(of_, channel, results, out, count);
  }

  const convolution& of_;
  const interleaved_kernels& kernels_ = for_this_processor(interleaved_table);
  const element_conversion widen_{of_.input.type, VELTDataTypeFloat32}, narrow_{VELTDataTypeFloat32, of_.output.type};
  std::vector<int32_t> elements_;
  std::vector<staged_window> windows_;
};

bool has_small_planes(const convolution& of) {
  const auto is_dense = [](const image_planes& planes, int64_t height, int64_t width) {
    return planes.column == 1 && (height == 1 || planes.row == width);
  };
  const double staged = static_cast<double>(staged_length(of.rows)) * static_cast<double>(staged_length(of.columns));
  return of.inputs == 1 && is_dense(of.input, of.rows.in, of.columns.in) &&
         is_dense(of.output, of.rows.out, of.columns.out) && staged * interleaved_channels <= most_staged;
}

// A set of channels keeps one thread busy. With a few of them, others would have nothing to do. What the first cache
// doesn't hold is brought again for each few results. Rows outside are left out.
float time_of_interleaved(const convolution& of, const layer_size& size) {
  constexpr int64_t most_near = 768;                     // staged elements of a plane in the first cache
  const float inside = of.start == sum_start::zero && lie_mostly_outside(of) ? part_inside(of.rows) : 1;
  const auto elements = static_cast<float>(of.rows.in * of.columns.in),
             read = size.positions * inside * static_cast<float>(of.rows.window * (of.columns.window + 7)),
             copies = of.input.type != VELTDataTypeFloat32 ? 0.9f * (elements + size.positions) : 0,
             far = staged_length(of.rows) * staged_length(of.columns) > most_near ? 2.1f * elements + 0.05f * read : 0,
             each = 2.2f * elements + size.positions * (0.26f * inside * size.weights + 5.4f) +
                    1.4f * size.weights + 72,
             shares = size.planes * size.outputs * size.positions * size.weights / (2 * worth_sharing);
  auto sets = static_cast<float>(of.images * ceil_div(of.groups * of.outputs, interleaved_channels));
  if (shares > sets)
    sets = std::max(sets, std::min(shares, static_cast<float>(available_threads(thread_count_for(of.threads)))));
  return for_this_processor(interleaved_table).slower * sets * (each + far + copies) + elements + size.positions + 300;
}

}  // namespace

constexpr convolution_way interleaved{"interleaved", convolve_as<interleaved_convolution>,
                                      takes_starts | takes_turned | normalizes, time_of_interleaved, has_small_planes};

}  // namespace velt
