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

// Whether the input element under a tap is stored, instead of a zero of the padding or the dilation. Sets `input_index`
// to its index.
bool find_input_index(const window_axis& axis, int64_t input_dilation, size_t output, size_t tap, size_t& input_index) {
  const int64_t dilated_index =
      static_cast<int64_t>(output) * axis.step - axis.padding_before + static_cast<int64_t>(tap) * axis.dilation;
  input_index = static_cast<size_t>(dilated_index / input_dilation);
  return dilated_index >= 0 && dilated_index < axis.in_size && dilated_index % input_dilation == 0;
}

void convolve_naively(const convolution& conv) {
  const element_conversion to_fp32(conv.input.type, VELTDataTypeFloat32),
      from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.groups * conv.output_channels;
  parallel_apply(conv.images * channels, conv.threads, [&](size_t i, size_t) {
    const size_t image = i / channels, channel = i % channels, group = channel / conv.output_channels;
    for (size_t y = 0; y < static_cast<size_t>(conv.y_axis.out_size); ++y)
      for (size_t x = 0; x < static_cast<size_t>(conv.x_axis.out_size); ++x) {
        float previous_channel_sums = 0, sum = channel_initial_sum(conv, channel);
        size_t current_channel = 0;                          // input channel that `sum` belongs to
        for_each_weight(conv, conv.accumulation, [&](size_t c, size_t ky, size_t kx) {
          if (conv.initial_sum == sum_start::bias_by_channel && c != current_channel)
            previous_channel_sums += sum, sum = 0, current_channel = c;
          size_t row, column;
          if (!find_input_index(conv.y_axis, conv.input_row_dilation, y, ky, row) ||
              !find_input_index(conv.x_axis, conv.input_column_dilation, x, kx, column))
            return;
          const void* const element = input_ptr(conv, image, group * conv.input_channels + c, row, column);
          if (!element) return;
          float value;
          to_fp32.convert(1, element, &value);
          const size_t tap = ky * static_cast<size_t>(conv.x_axis.window_size) + kx;
          sum += value * weight_at(conv, group, channel % conv.output_channels, c, tap);
        });
        if (current_channel) sum += previous_channel_sums;
        apply_bias_and_activation(VELTDataTypeFloat32, &sum, &sum, conv.activation, 1, final_bias(conv, channel));
        from_fp32.convert(1, &sum, output_ptr(conv, image, channel, y, x));
      }
  });
}

}  // namespace

constexpr convolution_algorithm without_padding{"without outside", convolve_naively, supports_all, nullptr,
                                                [](const convolution& conv) { return conv.skips_padding; }};

}  // namespace velt
