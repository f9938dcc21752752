// Depthwise convolutions with a single result for each channel, whose window is inside the input. The sums are scalar
// loops, since a sum adds one product after another, and there are no adjacent results for the SIMD lanes.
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
  const auto has_single_unpadded_window = [](const window_axis& axis) {
    return axis.out_size == 1 && axis.padding_before <= 0 && padding_after(axis) == 0;
  };
  return conv.input_channels == 1 && has_single_unpadded_window(conv.y_axis) &&
         has_single_unpadded_window(conv.x_axis) && conv.input.type == VELTDataTypeFloat32;
}

float estimate_single_windows_time(const convolution&, const layer_size& size) {
  return size.images_times_groups * size.output_channels * (0.8f * size.weights_per_output + 4) + 80;
}

void convolve_single_windows(const convolution& conv) {
  constexpr size_t min_task_macs = size_t{1} << 16;
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.groups * conv.output_channels, weights_per_channel = conv.tap_count(),
               channels_per_task = std::clamp<size_t>(min_task_macs / weights_per_channel, 1, channels),
               tasks_per_image = ceil_div(channels, channels_per_task);
  parallel_apply(conv.images * tasks_per_image, conv.threads, [&](size_t i, size_t) {
    const size_t image = i / tasks_per_image, first_channel = i % tasks_per_image * channels_per_task,
                 channel_count = std::min(channels_per_task, channels - first_channel);
    auto* const sums = static_cast<float*>(thread_scratch(channel_count * sizeof(float)));
    for (size_t c = 0; c < channel_count; ++c) {
      const auto* const plane =
          static_cast<const float*>(conv.input.element_ptr(image, (first_channel + c) / conv.output_channels, 0, 0));
      const float* weight = conv.weights + (first_channel + c) * weights_per_channel;
      float sum = channel_initial_sum(conv, first_channel + c);
      for (int64_t y = 0; y < conv.y_axis.window_size; ++y)
        for (int64_t x = 0; x < conv.x_axis.window_size; ++x)
          sum += plane[y * conv.y_axis.dilation * conv.input.row_stride +
                       x * conv.x_axis.dilation * conv.input.column_stride] *
                 *weight++;
      sums[c] = sum + final_bias(conv, first_channel + c);
    }
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv.activation, channel_count, -0.0f);
    write_fp32_rows(
        from_fp32, sums, 0,
        {conv.output.element_ptr(image, first_channel, 0, 0), 0, conv.output.channel_stride, 1, channel_count});
  });
}

}  // namespace

constexpr convolution_algorithm single_windows{"single windows", convolve_single_windows, supports_initial_bias,
                                               estimate_single_windows_time, has_single_windows};

}  // namespace velt
