// Convolutions whose windows are mostly padding, such as layers that compute an image from a single position.
// Multiplies each input element by the kernel, and adds the products to the results whose windows contain the element.
// So no products with padding are computed. The products of a result are added in the same order as by other
// algorithms.
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/weights.h"
#include "kernels/vector/vector.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// Returns a view of the input as fp32: the input itself, or a converted copy in `fp32_copy`.
image_planes convert_input_to_fp32(const convolution& conv, platform::float_buffer& fp32_copy) {
  if (conv.input.type == VELTDataTypeFloat32) return conv.input;
  const int64_t height = conv.y_axis.in_size, width = conv.x_axis.in_size;
  const size_t channels = conv.groups * conv.input_channels, plane_size = static_cast<size_t>(height * width);
  const element_conversion to_fp32(conv.input.type, VELTDataTypeFloat32);
  fp32_copy = platform::allocate_floats(conv.images * channels * plane_size);
  for (size_t i = 0; i < conv.images * channels; ++i)
    read_rows_as_fp32(to_fp32,
                      {conv.input.element_ptr(i / channels, i % channels, 0, 0), conv.input.row_stride,
                       conv.input.column_stride, static_cast<size_t>(height), static_cast<size_t>(width)},
                      fp32_copy.get() + i * plane_size, static_cast<size_t>(width));
  return make_contiguous_planes(fp32_copy.get(), channels, height, width);
}

// Returns the range of input elements inside the window of an output.
range inputs_under_window(const window_axis& axis, int64_t output) {
  const int64_t first = output - axis.padding_before;
  return {static_cast<size_t>(std::clamp<int64_t>(first, 0, axis.in_size)),
          static_cast<size_t>(std::clamp<int64_t>(first + axis.window_size, 0, axis.in_size))};
}

void accumulate_output_row(const convolution& conv, const image_planes& input, size_t image, size_t channel, int64_t y,
                           float* sums) {
  const window_axis& x_axis = conv.x_axis;
  const size_t group = channel / conv.output_channels;
  const range rows = inputs_under_window(conv.y_axis, y);
  convolution input_as_window = conv;                  // for_each_weight then visits input elements instead of weights
  input_as_window.y_axis.window_size = static_cast<int64_t>(rows.end - rows.begin);
  input_as_window.x_axis.window_size = x_axis.in_size;
  for_each_weight(input_as_window, conv.accumulation, [&](size_t c, size_t row, size_t column) {
    const auto padded_column = static_cast<int64_t>(column) + x_axis.padding_before,
               kernel_row = static_cast<int64_t>(rows.begin + row) + conv.y_axis.padding_before - y,
               first_output = std::max<int64_t>(padded_column - x_axis.window_size + 1, 0),
               last_output = std::min(padded_column, x_axis.out_size - 1);
    if (first_output > last_output) return;
    // A tap further right contributes to a result further left. So `sums` has the results from right to left, unless
    // the weights are reversed already.
    const auto tap = static_cast<size_t>(kernel_row * x_axis.window_size + padded_column -
                                         (conv.has_transposed_weights ? first_output : last_output));
    add_scaled_vector(&weight_at(conv, group, channel % conv.output_channels, c, tap),
                      sums + (conv.has_transposed_weights ? first_output : x_axis.out_size - 1 - last_output),
                      static_cast<size_t>(last_output - first_output + 1),
                      *static_cast<const float*>(
                    input.element_ptr(image, group * conv.input_channels + c, rows.begin + row, column)));
  });
}

void scatter_input(const convolution& conv) {
  // The product of padding and an infinite or NaN weight is NaN, so another algorithm has to include the padding.
  if (!are_finite(conv.weights, conv.groups * conv.output_channels * conv.weights_per_output())) {
    convolution general_conv = conv;
    general_conv.normalization = nullptr;
    return convolve_with(many_outputs, general_conv);
  }
  platform::float_buffer fp32_copy;
  const image_planes input = convert_input_to_fp32(conv, fp32_copy);
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.groups * conv.output_channels, height = static_cast<size_t>(conv.y_axis.out_size),
               width = static_cast<size_t>(conv.x_axis.out_size), output_rows = conv.images * channels * height,
               macs = output_rows * width * conv.input_channels;
  parallel_apply(output_rows, macs < size_t{1} << 15 ? 1 : conv.threads, [&](size_t i, size_t) {
    const size_t y = i % height, channel = i / height % channels, image = i / height / channels;
    auto* const sums = static_cast<float*>(thread_scratch(width * sizeof(float)));
    std::fill_n(sums, width, 0.0f);
    accumulate_output_row(conv, input, image, channel, static_cast<int64_t>(y), sums);
    apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv.activation, width, final_bias(conv, channel));
    write_fp32_rows(from_fp32, sums, 0,
                    {conv.output.element_ptr(image, channel, y, conv.has_transposed_weights ? 0 : width - 1), 0,
                     conv.has_transposed_weights ? conv.output.column_stride : -conv.output.column_stride, 1, width});
  });
}

// Whether the windows are mostly padding, and all steps and dilations are 1. If an axis has a single input element, its
// input dilation is irrelevant.
bool has_tiny_input(const convolution& conv) {
  const auto is_undilated = [](const window_axis& axis, int64_t input_dilation) {
    return axis.in_size > 0 && axis.step == 1 && axis.dilation == 1 && (input_dilation == 1 || axis.in_size == 1);
  };
  return is_mostly_padding(conv) && is_undilated(conv.y_axis, conv.input_row_dilation) &&
         is_undilated(conv.x_axis, conv.input_column_dilation);
}

float estimate_few_elements_time(const convolution& conv, const layer_size& size) {
  const auto input_elements = static_cast<float>(conv.y_axis.in_size * conv.x_axis.in_size),
             taps_per_column = static_cast<float>(std::min(conv.y_axis.window_size, conv.y_axis.out_size)),
             taps_per_row = static_cast<float>(std::min(conv.x_axis.window_size, conv.x_axis.out_size));
  const float row_time = conv.output.type == VELTDataTypeFloat32 ? 27 : 42,
              plane_time = size.input_channels * input_elements * taps_per_column * (0.04f * taps_per_row + 16) +
                           row_time * size.output_rows + 0.5f * size.output_positions;
  return size.images_times_groups * size.output_channels * plane_time +
         0.17f * size.groups * size.output_channels * size.weights_per_output + 500;
}

}  // namespace

constexpr convolution_algorithm few_elements{"few elements", scatter_input,
                                             supports_input_dilation | supports_transposed_weights,
                                             estimate_few_elements_time, has_tiny_input};

bool prefers_unpacked_weights(const convolution& original) {
  convolution simplified_conv = simplify_convolution(original);
  if (!few_elements.supports(simplified_conv)) return false;
  const float unpacked_weights_time = few_elements.estimate_time(simplified_conv, layer_size(simplified_conv));
  simplified_conv.has_weight_panels = true;
  const convolution_algorithm& fastest_packed = fastest_algorithm(simplified_conv);
  return fastest_packed.estimate_time &&
         unpacked_weights_time < fastest_packed.estimate_time(simplified_conv, layer_size(simplified_conv));
}

}  // namespace velt
