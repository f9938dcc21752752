// Depthwise convolutions with a single result for each channel, whose window is inside the input. The sums are scalar
// loops, since there is nothing to fill the SIMD lanes with.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

bool has_single_windows(const convolution& conv) {
  const auto has_single_inside_window = [](const window_axis& axis) {
    return axis.out == 1 && axis.padding_before <= 0 && padding_after(axis) == 0;
  };
  return conv.inputs == 1 && has_single_inside_window(conv.rows) && has_single_inside_window(conv.columns) &&
         conv.input.type == VELTDataTypeFloat32;
}

float single_windows_time(const convolution&, const layer_size& size) {
  return size.image_groups * size.outputs * (0.8f * size.weights + 4) + 80;
}

void convolve_single_windows(const convolution& conv) {
  constexpr size_t min_task_macs = size_t{1} << 16;
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.groups * conv.outputs, weights_per_channel = conv.taps(),
               channels_per_task = std::clamp<size_t>(min_task_macs / weights_per_channel, 1, channels),
               tasks_per_image = ceil_div(channels, channels_per_task);
  parallel_apply(conv.images * tasks_per_image, conv.threads, [&](size_t i, size_t) {
    const size_t image = i / tasks_per_image, first = i % tasks_per_image * channels_per_task,
                 n = std::min(channels_per_task, channels - first);
    auto* const sums = static_cast<float*>(thread_scratch(n * sizeof(float)));
    for (size_t c = 0; c < n; ++c) {
      const auto* const plane =
          static_cast<const float*>(conv.input.element_ptr(image, (first + c) / conv.outputs, 0, 0));
      const float* weight = conv.weights + (first + c) * weights_per_channel;
      float sum = initial_value(conv, first + c);
      for (int64_t y = 0; y < conv.rows.window; ++y)
        for (int64_t x = 0; x < conv.columns.window; ++x)
          sum += plane[y * conv.rows.dilation * conv.input.row_stride +
                       x * conv.columns.dilation * conv.input.column_stride] *
                 *weight++;
      sums[c] = sum + final_bias(conv, first + c);
    }
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv.activation, n, -0.0f);
    write_fp32_rows(from_fp32, sums, 0,
                    {conv.output.element_ptr(image, first, 0, 0), 0, conv.output.channel_stride, 1, n});
  });
}

}  // namespace

constexpr convolution_algorithm single_windows{"single windows", convolve_single_windows, supports_initial_bias,
                                               single_windows_time, has_single_windows};

}  // namespace velt
