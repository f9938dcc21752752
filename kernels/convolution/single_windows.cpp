// Channels with a single result, whose window covers the input: lanes would stay empty, so these sums are plain loops.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/ways.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

bool has_single_windows(const convolution& of) {
  const auto is_inside = [](const window_axis& axis) {
    return axis.out == 1 && axis.before <= 0 && padding_after(axis) == 0;
  };
  return of.inputs == 1 && is_inside(of.rows) && is_inside(of.columns) && of.input.type == VELTDataTypeFloat32;
}

float time_of_single_windows(const convolution&, const layer_size& size) {
  return size.planes * size.outputs * (0.8f * size.weights + 4) + 80;
}

void convolve_single_windows(const convolution& of) {
  constexpr size_t least_work = size_t{1} << 16;         // products that are worth handing over
  const element_conversion narrow(VELTDataTypeFloat32, of.output.type);
  const size_t channels = of.groups * of.outputs, each = of.taps(),
               together = std::clamp<size_t>(least_work / each, 1, channels), pieces = ceil_div(channels, together);
  parallel_apply(of.images * pieces, of.threads, [&](size_t i, size_t) {
    const size_t image = i / pieces, first = i % pieces * together, n = std::min(together, channels - first);
    auto* const sums = static_cast<float*>(thread_scratch(n * sizeof(float)));
    for (size_t c = 0; c < n; ++c) {
      const auto* const plane = static_cast<const float*>(of.input.at(image, (first + c) / of.outputs, 0, 0));
      const float* weight = of.weights + (first + c) * each;
      float sum = first_value(of, first + c);
      for (int64_t y = 0; y < of.rows.window; ++y)
        for (int64_t x = 0; x < of.columns.window; ++x)
          sum += plane[y * of.rows.dilation * of.input.row + x * of.columns.dilation * of.input.column] * *weight++;
      sums[c] = sum + last_value(of, first + c);
    }
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, of.activation, n, -0.0f);
    write_rows(narrow, sums, 0, {of.output.at(image, first, 0, 0), 0, of.output.channel, 1, n});
  });
}

}  // namespace

constexpr convolution_way single_windows{"single windows", convolve_single_windows, takes_starts,
                                         time_of_single_windows, has_single_windows};

}  // namespace velt
