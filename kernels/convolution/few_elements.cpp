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
image_planes convert_input_to_fp32(const convolution& conv, float_buffer& fp32_copy) {
  if (conv.input.type == VELTDataTypeFloat32) return conv.input;
  const auto height = static_cast<size_t>(conv.y_axis.in_size), width = static_cast<size_t>(conv.x_axis.in_size);
  const size_t channels = conv.groups * conv.input_channels, plane_size = height * width;
  const element_conversion to_fp32(conv.input.type, VELTDataTypeFloat32);
  fp32_copy = allocate_floats(conv.images * channels * plane_size);
  for (size_t plane = 0; plane < conv.images * channels; ++plane) {
    const row_view rows = {.data = conv.input.element_ptr(plane / channels, plane % channels),
                           .row_stride = conv.input.row_stride,
                           .column_stride = conv.input.column_stride,
                           .row_count = height,
                           .row_length = width};
    read_rows_as_fp32(to_fp32, rows, fp32_copy.get() + plane * plane_size, width);
  }
  return make_contiguous_planes(fp32_copy.get(), channels, conv.y_axis.in_size, conv.x_axis.in_size);
}

// Returns the range of input elements inside the window of an output.
range inputs_under_window(const window_axis& axis, int64_t output) {
  const int64_t first = output - axis.padding_before;
  return {static_cast<size_t>(std::clamp<int64_t>(first, 0, axis.in_size)),
          static_cast<size_t>(std::clamp<int64_t>(first + axis.window_size, 0, axis.in_size))};
}

// Multiplies a kernel row by an input element in column `column`, and adds the products to the results of an output
// row. Steps and dilations are 1 (see has_tiny_input). With 3 taps and no padding, for example, element 5 is multiplied
// by tap 2 for result 3, by tap 1 for result 4, and by tap 0 for result 5.
//
// `sums` has the results in the order in which their weights are in memory. Usually, tap 0 comes first, which the
// rightmost result uses, so the results are from right to left. With has_transposed_weights, the taps of a kernel are
// stored in reverse, so the results are from left to right.
void scatter_element(const convolution& conv, size_t channel, size_t input_channel, int64_t kernel_row, int64_t column,
                     float element, float* sums) {
  const window_axis& axis = conv.x_axis;
  const int64_t padded_column = column + axis.padding_before;    // The result in column x uses tap padded_column - x.
  const int64_t first_output = std::max<int64_t>(padded_column - axis.window_size + 1, 0);
  const int64_t last_output = std::min(padded_column, axis.out_size - 1);
  if (first_output > last_output) return;
  // The result whose weight is the first one in memory. The weights and sums of the other results follow.
  const int64_t start_output = conv.has_transposed_weights ? first_output : last_output;
  const int64_t sum_index = conv.has_transposed_weights ? start_output : axis.out_size - 1 - start_output;
  const auto tap = static_cast<size_t>(kernel_row * axis.window_size + padded_column - start_output);
  const float* const weights =
      &weight_at(conv, channel / conv.output_channels, channel % conv.output_channels, input_channel, tap);
  add_scaled_vector(weights, sums + sum_index, static_cast<size_t>(last_output - first_output + 1), element);
}

// Adds the products of output row y to `sums`, input element by input element. scatter_element describes the order of
// the sums. Steps and dilations are 1, so input row r is under kernel row r + padding - y.
//
// The products of each result have to be added in the order conv.accumulation, for example channel by channel.
// for_each_weight visits the weights of a kernel in this order. Here, it gets a kernel with the size of the input under
// the windows, and so visits the input elements in the same order.
void accumulate_output_row(const convolution& conv, const image_planes& input, size_t image, size_t channel, int64_t y,
                           float* sums) {
  const size_t first_input_channel = channel / conv.output_channels * conv.input_channels;
  const range rows = inputs_under_window(conv.y_axis, y);
  convolution input_as_window = conv;
  input_as_window.y_axis.window_size = static_cast<int64_t>(rows.size());
  input_as_window.x_axis.window_size = conv.x_axis.in_size;
  for_each_weight(input_as_window, conv.accumulation, [&](size_t c, size_t row_under_window, size_t column) {
    const size_t row = rows.begin + row_under_window;
    const int64_t kernel_row = static_cast<int64_t>(row) + conv.y_axis.padding_before - y;
    const void* const element = input.element_ptr(image, first_input_channel + c, row, column);
    scatter_element(conv, channel, c, kernel_row, static_cast<int64_t>(column), *static_cast<const float*>(element),
                    sums);
  });
}

// Computes a layer whose windows are mostly padding: adds the products of each input element to all results that use
// it, instead of visiting all taps of each result.
void scatter_input(const convolution& conv) {
  // The product of padding and an infinite or NaN weight is NaN, so another algorithm has to include the padding.
  if (!are_finite(conv.weights, conv.all_output_channels() * conv.weights_per_output())) {
    convolution general_conv = conv;
    general_conv.normalization = nullptr;              // the caller of scatter_input normalizes the results afterwards
    return convolve_with(many_outputs, general_conv);
  }
  float_buffer fp32_copy;
  const image_planes input = convert_input_to_fp32(conv, fp32_copy);
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  const size_t channels = conv.all_output_channels(), height = conv.output_height(), width = conv.output_width();
  const size_t output_rows = conv.images * channels * height, macs = output_rows * width * conv.input_channels;
  constexpr size_t min_macs_for_threads = size_t{1} << 15;
  // Sums are in the order of the weights in memory: from right to left, unless the weights are reversed.
  const bool is_left_to_right = conv.has_transposed_weights;
  const size_t first_column = is_left_to_right ? 0 : width - 1;
  const ptrdiff_t column_stride = is_left_to_right ? conv.output.column_stride : -conv.output.column_stride;
  parallel_apply(output_rows, macs < min_macs_for_threads ? 1 : conv.threads, [&](size_t i, size_t) {
    const size_t y = i % height, channel = i / height % channels, image = i / height / channels;
    auto* const sums = static_cast<float*>(thread_scratch(width * sizeof(float)));
    std::fill_n(sums, width, 0.0f);
    accumulate_output_row(conv, input, image, channel, static_cast<int64_t>(y), sums);
    apply_bias_and_activation(sums, conv.activation, width, final_bias(conv, channel));
    void* const out = conv.output.element_ptr(image, channel, y, first_column);
    write_fp32_row(from_fp32, sums, width, out, column_stride);
  });
}

// Whether the windows are mostly padding, and all steps and dilations are 1. If an axis has a single input element, its
// input dilation is irrelevant.
bool has_tiny_input(const convolution& conv) {
  const auto is_undilated = [](const window_axis& axis, int64_t input_dilation) {
    const bool has_contiguous_input = input_dilation == 1 || axis.in_size == 1;
    return axis.in_size > 0 && axis.step == 1 && axis.dilation == 1 && has_contiguous_input;
  };
  return is_mostly_padding(conv) && is_undilated(conv.y_axis, conv.input_row_dilation) &&
         is_undilated(conv.x_axis, conv.input_column_dilation);
}

float estimate_few_elements_time(const convolution& conv, const layer_size& size) {
  const auto input_elements = static_cast<float>(conv.y_axis.in_size * conv.x_axis.in_size);
  const auto taps_per_column = static_cast<float>(std::min(conv.y_axis.window_size, conv.y_axis.out_size));
  const auto taps_per_row = static_cast<float>(std::min(conv.x_axis.window_size, conv.x_axis.out_size));
  const float kernel_row_time = 0.04f * taps_per_row + 16;       // for the products with one input element
  const float output_row_time = conv.output.type == VELTDataTypeFloat32 ? 27 : 42;
  const float plane_time = size.input_channels * input_elements * taps_per_column * kernel_row_time +
                           output_row_time * size.output_rows + 0.5f * size.output_positions;
  const float weight_check_time = 0.17f * size.groups * size.output_channels * size.weights_per_output;
  return size.images_times_groups * size.output_channels * plane_time + weight_check_time + 500;
}

}  // namespace

constexpr convolution_algorithm few_elements = {
    .name = "few elements",
    .compute = scatter_input,
    .traits = supports_input_dilation | supports_transposed_weights,
    .estimate_time = estimate_few_elements_time,
    .supports_shape = has_tiny_input};

bool prefers_unpacked_weights(const convolution& original) {
  convolution simplified_conv = simplify_convolution(original);
  if (!few_elements.supports(simplified_conv)) return false;
  const float unpacked_weights_time = few_elements.estimate_time(simplified_conv, layer_size(simplified_conv));
  simplified_conv.has_weight_panels = true;
  const convolution_algorithm& fastest_packed = fastest_algorithm(simplified_conv);
  if (!fastest_packed.estimate_time) return false;       // a member of `convolution` requests another algorithm
  return unpacked_weights_time < fastest_packed.estimate_time(simplified_conv, layer_size(simplified_conv));
}

}  // namespace velt
