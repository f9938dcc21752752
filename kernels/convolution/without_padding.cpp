// Convolutions that omit the products with padding. These products only matter if a weight is infinite or NaN, so this
// algorithm isn't optimized.
#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

namespace velt {
namespace {

// Returns the input position under a tap, including the zeros of the dilation. It may be in the padding.
int64_t position_under_tap(const window_axis& axis, size_t output, size_t tap) {
  return static_cast<int64_t>(output) * axis.step - axis.padding_before + static_cast<int64_t>(tap) * axis.dilation;
}
// Whether the element at an input position is stored, instead of being a zero of the padding or the dilation.
bool is_stored(const window_axis& axis, int64_t input_dilation, int64_t position) {
  return position >= 0 && position < axis.in_size && position % input_dilation == 0;
}

// Returns the sum of a result, without products with padding and with the zeros of dilated input. Adds the partial sums
// of the input channels if each of them has its own.
float sum_without_padding(const convolution& conv, const element_conversion& to_fp32, size_t image, size_t channel,
                          size_t y, size_t x) {
  const size_t group = channel / conv.output_channels, output_channel = channel % conv.output_channels;
  float preceding_sums = 0;                              // of the input channels before `current_channel`
  float sum = channel_initial_sum(conv, channel);
  size_t current_channel = 0;                            // input channel that `sum` belongs to
  for_each_weight(conv, conv.accumulation, [&](size_t c, size_t kernel_row, size_t kernel_column) {
    if (conv.initial_sum == sum_start::bias_by_channel && c != current_channel) {
      preceding_sums += sum;
      sum = 0;
      current_channel = c;
    }
    const int64_t row = position_under_tap(conv.y_axis, y, kernel_row);
    const int64_t column = position_under_tap(conv.x_axis, x, kernel_column);
    if (!is_stored(conv.y_axis, conv.input_row_dilation, row)) return;
    if (!is_stored(conv.x_axis, conv.input_column_dilation, column)) return;
    const void* const element = input_ptr(conv, image, group * conv.input_channels + c,
                                          static_cast<size_t>(row / conv.input_row_dilation),
                                          static_cast<size_t>(column / conv.input_column_dilation));
    if (!element) return;                                // the slice is in the padding
    float value;
    to_fp32.convert(1, element, &value);
    sum += value * weight_at(conv, group, output_channel, c, kernel_row * conv.kernel_width() + kernel_column);
  });
  const bool has_preceding_sums = current_channel > 0;   // otherwise, adding 0 would turn a sum of -0 into 0
  return has_preceding_sums ? sum + preceding_sums : sum;
}

// Computes one result after another.
void convolve_naively(const convolution& conv) {
  const element_conversion to_fp32(conv.input.type, VELTDataTypeFloat32);
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.all_output_channels();
  parallel_apply(conv.images * channels, conv.threads, [&](size_t plane, size_t) {
    const size_t image = plane / channels, channel = plane % channels;
    for (size_t y = 0; y < conv.output_height(); ++y)
      for (size_t x = 0; x < conv.output_width(); ++x) {
        float result = sum_without_padding(conv, to_fp32, image, channel, y, x);
        apply_bias_and_activation(&result, conv.activation, 1, final_bias(conv, channel));
        from_fp32.convert(1, &result, output_ptr(conv, image, channel, y, x));
      }
  });
}

}  // namespace

constexpr convolution_algorithm without_padding = {
    .name = "without outside",
    .compute = convolve_naively,
    .traits = supports_all,
    .supports_shape = [](const convolution& conv) { return conv.skips_padding; }};

}  // namespace velt
