// Convolutions whose windows are mostly padding, such as layers that compute an image from a single position.
// Multiplies each input element by the kernel, and adds the products to the results whose windows contain the element.
// So no products with padding are computed. Each sum adds its terms in the same order as in other algorithms.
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
  const int64_t height = conv.rows.in, width = conv.columns.in;
  const size_t channels = conv.groups * conv.inputs, plane = static_cast<size_t>(height * width);
  const element_conversion to_fp32(conv.input.type, VELTDataTypeFloat32);
  fp32_copy = platform::allocate_floats(conv.images * channels * plane);
  for (size_t i = 0; i < conv.images * channels; ++i)
    read_rows_as_fp32(to_fp32,
                      {conv.input.element_ptr(i / channels, i % channels, 0, 0), conv.input.row_stride,
                       conv.input.column_stride, static_cast<size_t>(height), static_cast<size_t>(width)},
                      fp32_copy.get() + i * plane, static_cast<size_t>(width));
  return make_contiguous_planes(fp32_copy.get(), channels, height, width);
}

// Returns the range of input elements inside the window of an output.
range inputs_in_window(const window_axis& axis, int64_t output) {
  const int64_t first = output - axis.padding_before;
  return {static_cast<size_t>(std::clamp<int64_t>(first, 0, axis.in)),
          static_cast<size_t>(std::clamp<int64_t>(first + axis.window, 0, axis.in))};
}

void accumulate_output_row(const convolution& conv, const image_planes& input, size_t image, size_t channel, int64_t y,
                           float* sums) {
  const window_axis& columns = conv.columns;
  const size_t group = channel / conv.outputs;
  const range rows = inputs_in_window(conv.rows, y);
  convolution input_shape = conv;                        // for_each_term then enumerates input elements instead of taps
  input_shape.rows.window = static_cast<int64_t>(rows.end - rows.begin);
  input_shape.columns.window = columns.in;
  for_each_term(input_shape, conv.order, [&](size_t c, size_t row, size_t column) {
    const auto padded_column = static_cast<int64_t>(column) + columns.padding_before,
               kernel_row = static_cast<int64_t>(rows.begin + row) + conv.rows.padding_before - y,
               first = std::max<int64_t>(padded_column - columns.window + 1, 0),
               last = std::min(padded_column, columns.out - 1);
    if (first > last) return;
    // A tap further right contributes to a result further left. So `sums` has the results from right to left, unless
    // the weights are reversed already.
    const auto tap =
        static_cast<size_t>(kernel_row * columns.window + padded_column - (conv.has_transposed_weights ? first : last));
    vector_axpy(
        &weight_at(conv, group, channel % conv.outputs, c, tap),
        sums + (conv.has_transposed_weights ? first : columns.out - 1 - last), static_cast<size_t>(last - first + 1),
        *static_cast<const float*>(input.element_ptr(image, group * conv.inputs + c, rows.begin + row, column)));
  });
}

void scatter_input(const convolution& conv) {
  // Infinite or NaN weights have to be multiplied by the padding, too: these products are NaN.
  if (!are_finite(conv.weights, conv.groups * conv.outputs * conv.weights_per_output())) {
    convolution unoptimized = conv;
    unoptimized.normalization = nullptr;
    return convolve_with(many_outputs, unoptimized);
  }
  platform::float_buffer fp32_copy;
  const image_planes input = convert_input_to_fp32(conv, fp32_copy);
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.groups * conv.outputs, height = static_cast<size_t>(conv.rows.out),
               width = static_cast<size_t>(conv.columns.out), output_rows = conv.images * channels * height,
               macs = output_rows * width * conv.inputs;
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

// Whether the windows are mostly padding, and the step and dilations are 1. The input dilation of a single element is
// irrelevant.
bool has_few_elements(const convolution& conv) {
  const auto is_undilated = [](const window_axis& axis, int64_t input_dilation) {
    return axis.in > 0 && axis.step == 1 && axis.dilation == 1 && (input_dilation == 1 || axis.in == 1);
  };
  return is_mostly_padding(conv) && is_undilated(conv.rows, conv.input_row_dilation) &&
         is_undilated(conv.columns, conv.input_column_dilation);
}

float few_elements_time(const convolution& conv, const layer_size& size) {
  const auto input_elements = static_cast<float>(conv.rows.in * conv.columns.in),
             rows = static_cast<float>(std::min(conv.rows.window, conv.rows.out)),
             columns = static_cast<float>(std::min(conv.columns.window, conv.columns.out));
  const float row_time = conv.output.type == VELTDataTypeFloat32 ? 27 : 42,
              plane_time = size.inputs * input_elements * rows * (0.04f * columns + 16) + row_time * size.rows +
                           0.5f * size.positions;
  return size.image_groups * size.outputs * plane_time + 0.17f * size.groups * size.outputs * size.weights + 500;
}

}  // namespace

constexpr convolution_algorithm few_elements{"few elements", scatter_input,
                                             supports_input_dilation | supports_transposed_weights, few_elements_time,
                                             has_few_elements};

bool prefers_unpacked_weights(const convolution& original) {
  convolution simplified_conv = simplify_convolution(original);
  if (!few_elements.supports(simplified_conv)) return false;
  const float time = few_elements.estimate_time(simplified_conv, layer_size(simplified_conv));
  simplified_conv.has_weight_panels = true;
  const convolution_algorithm& fastest = fastest_algorithm(simplified_conv);
  return fastest.estimate_time && time < fastest.estimate_time(simplified_conv, layer_size(simplified_conv));
}

}  // namespace velt
