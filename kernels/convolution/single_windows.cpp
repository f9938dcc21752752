// Channels with a few results, whose windows lie inside of the input: lanes would stay empty, and staging would take
// longer than these sums. So they are plain loops, in which neighbouring results take turns.
#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/rows.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr int64_t most_results = 64;                     // of a channel
constexpr size_t most_turns = 8;                         // of results that wait for their last addition

bool has_single_windows(const convolution& of) {
  const auto is_inside = [](const window_axis& axis) { return axis.before <= 0 && padding_after(axis) <= 0; };
  return of.inputs == 1 && is_inside(of.rows) && is_inside(of.columns) && of.input.type == VELTDataTypeFloat32 &&
         of.rows.out * of.columns.out <= most_results;
}

float time_of_single_windows(const convolution&, const layer_size& size) {
  const float each = size.positions < most_turns ? 1 : 0.5f;
  return size.planes * size.outputs * size.positions * (each * size.weights + 6) + 100;
}

// Results of a channel from number `first` on.
template <size_t turns>
void add_windows(const convolution& of, size_t image, size_t channel, size_t first, float* sums) {
  const auto width = static_cast<size_t>(of.columns.out);
  const auto* const plane = static_cast<const float*>(of.input.at(image, channel / of.outputs, 0, 0));
  const float* windows[turns];
  for (size_t i = 0; i < turns; ++i) {
    const auto y = static_cast<ptrdiff_t>((first + i) / width), x = static_cast<ptrdiff_t>((first + i) % width);
    windows[i] = plane + (y * of.rows.step - of.rows.before) * of.input.row +
                 (x * of.columns.step - of.columns.before) * of.input.column;
  }
  const float* weight = of.weights + channel * of.taps();
  float x[turns];
  std::fill_n(x, turns, first_value(of, channel));
  for (int64_t row = 0; row < of.rows.window; ++row)
    for (int64_t column = 0; column < of.columns.window; ++column, ++weight) {
      const ptrdiff_t at = row * of.rows.dilation * of.input.row + column * of.columns.dilation * of.input.column;
#pragma GCC unroll 8
      for (size_t i = 0; i < turns; ++i) x[i] += windows[i][at] * *weight;
    }
  for (size_t i = 0; i < turns; ++i) sums[first + i] = x[i] + last_value(of, channel);
}

void convolve_single_windows(const convolution& of) {
  constexpr size_t least_work = size_t{1} << 16;         // products that are worth handing over
  const element_conversion narrow(VELTDataTypeFloat32, of.output.type);
  const auto height = static_cast<size_t>(of.rows.out), width = static_cast<size_t>(of.columns.out),
             plane = height * width, channels = of.groups * of.outputs;
  const size_t together = std::clamp<size_t>(least_work / (of.taps() * plane), 1, channels),
               pieces = pieces_of(channels, together);
  parallel_apply(of.images * pieces, of.threads, [&](size_t i, size_t) {
    const size_t image = i / pieces, first = i % pieces * together, n = std::min(together, channels - first);
    auto* const sums = static_cast<float*>(thread_memory(n * plane * sizeof(float)));
    for (size_t c = 0; c < n; ++c) {
      float* const own = sums + c * plane;
      // The last ones are computed again with some before them, where there are enough.
      for (size_t k = 0; plane >= most_turns && k < plane; k += most_turns)
        add_windows<most_turns>(of, image, first + c, std::min(k, plane - most_turns), own);
      for (size_t k = 0; plane < most_turns && k < plane; ++k) add_windows<1>(of, image, first + c, k, own);
    }
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of.activation, n * plane, -0.0f);
    if (plane == 1) return write_rows(narrow, sums, 0, {of.output.at(image, first, 0, 0), 0, of.output.channel, 1, n});
    for (size_t c = 0; c < n; ++c)
      write_rows(narrow, sums + c * plane, width,
                 {of.output.at(image, first + c, 0, 0), of.output.row, of.output.column, height, width});
  });
}

}  // namespace

constexpr convolution_way single_windows{"single windows", convolve_single_windows, takes_starts,
                                         time_of_single_windows, has_single_windows};

}  // namespace velt
