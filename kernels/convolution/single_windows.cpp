// Depthwise convolutions with a single result for each channel, whose window is inside the input. The sums are scalar
// loops, since a sum adds one product after another, and there are no adjacent results for the SIMD lanes.
#include "foundation/checked.h"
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

// Returns the result of a channel, with its bias but without the activation. Each group has a single input channel, and
// the window contains no padding: see has_single_windows. The window begins with the first element of the plane, since
// simplify_convolution has removed the elements before it.
float sum_single_window(const convolution& conv, size_t image, size_t channel) {
  const void* const input = conv.input.element_ptr(image, channel / conv.output_channels);
  const auto* const plane = static_cast<const float*>(input);
  const ptrdiff_t row_stride = conv.y_axis.dilation * conv.input.row_stride;
  const ptrdiff_t column_stride = conv.x_axis.dilation * conv.input.column_stride;
  const float* weight = conv.weights + channel * conv.tap_count();
  float sum = channel_initial_sum(conv, channel);
  for (int64_t y = 0; y < conv.y_axis.window_size; ++y)
    for (int64_t x = 0; x < conv.x_axis.window_size; ++x) {
      sum += plane[y * row_stride + x * column_stride] * *weight;
      ++weight;
      // Keeps the compiler from vectorizing the products, which takes longer than the products of a small window.
      asm volatile("");
    }
  return sum + final_bias(conv, channel);
}

// Computes layers with a single output position, such as depthwise convolutions with a kernel as large as the image.
// Each task has some adjacent channels of an image.
void convolve_single_windows(const convolution& conv) {
  constexpr size_t min_task_macs = size_t{1} << 16;
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.all_output_channels();
  const size_t channels_per_task = std::clamp<size_t>(min_task_macs / conv.tap_count(), 1, channels);
  const size_t tasks_per_image = ceil_div(channels, channels_per_task);
  parallel_apply(conv.images * tasks_per_image, conv.threads, [&](size_t task, size_t) {
    const size_t image = task / tasks_per_image;
    const range task_channels = fixed_size_chunk(channels, task % tasks_per_image, channels_per_task);
    const size_t channel_count = task_channels.size();
    auto* const results = static_cast<float*>(thread_scratch(channel_count * sizeof(float)));
    for (size_t c = 0; c < channel_count; ++c) results[c] = sum_single_window(conv, image, task_channels.begin + c);
    apply_bias_and_activation(results, conv.activation, channel_count, no_bias);
    write_fp32_row(from_fp32, results, channel_count, conv.output.element_ptr(image, task_channels.begin),
                   conv.output.channel_stride);
  });
}

}  // namespace

constexpr convolution_algorithm single_windows = {
    .name = "single windows",
    .compute = convolve_single_windows,
    .traits = supports_initial_bias,
    .estimate_time = estimate_single_windows_time,
    .supports_shape = has_single_windows};

}  // namespace velt
