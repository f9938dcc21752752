#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/transposed_convolution.h"
#include "kernels/vector/vector.h"
#include "platform/parallel.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// Returns the ordinary convolution that computes the transposed convolution `conv`. Its input has step - 1 zeros
// between two elements, and its kernel columns are reversed. Kernels have a single row, and each output row uses the
// input row with the same index. So only the sizes of y_axis matter.
//
// Each sum adds the same products in the same order as in scatter_input_rows, so that the results have the same bits:
// it starts with the bias, and then adds one input channel after another, without products of zeros.
convolution as_dilated_convolution(const convolution& conv) {
  const window_axis &y_axis = conv.y_axis, &x_axis = conv.x_axis;
  convolution dilated_conv = conv;
  dilated_conv.y_axis = {.in_size = y_axis.in_size, .out_size = y_axis.out_size};
  dilated_conv.x_axis = {.in_size = (x_axis.in_size - 1) * x_axis.step + 1,
                         .out_size = x_axis.out_size,
                         .window_size = x_axis.window_size,
                         .padding_before = x_axis.window_size - 1 - x_axis.padding_before};
  dilated_conv.input_row_dilation = 1;
  dilated_conv.input_column_dilation = x_axis.step;
  dilated_conv.has_transposed_weights = true;            // also means that the kernel is read in reverse order
  dilated_conv.skips_padding = true;
  dilated_conv.accumulation = accumulation_order::channel_row_column;
  dilated_conv.initial_sum = sum_start::bias;
  return dilated_conv;
}

// Multiplies the kernel by each element of an input row, and adds the products to the results in the element's window.
void scatter_row(const convolution& conv, const float* input_row, const float* kernel, float* sums) {
  const window_axis& axis = conv.x_axis;
  for (int64_t x = 0; x < axis.in_size; ++x) {
    const int64_t first_output = x * axis.step - axis.padding_before;
    if (first_output >= axis.out_size) return;
    const int64_t first_valid_output = std::max<int64_t>(first_output, 0);
    const int64_t first_valid_tap = std::clamp<int64_t>(-first_output, 0, axis.window_size);
    const int64_t valid_taps = std::min(axis.window_size - first_valid_tap, axis.out_size - first_valid_output);
    add_scaled_vector(kernel + first_valid_tap, sums + first_valid_output, static_cast<size_t>(valid_taps),
                      input_row[x * conv.input.column_stride]);
  }
}

// Computes the sums of an output row, including the bias.
void sum_output_row(const convolution& conv, size_t image, size_t output_channel, size_t y, float* sums) {
  const size_t group = output_channel / conv.output_channels, output_index = output_channel % conv.output_channels;
  std::fill_n(sums, conv.output_width(), conv.bias ? conv.bias[output_channel] : 0.0f);
  for (size_t c = 0; c < conv.input_channels; ++c) {
    const size_t input_channel = group * conv.input_channels + c;
    const void* const input_row = conv.input.element_ptr(image, input_channel, y);
    const size_t kernel_index = input_channel * conv.output_channels + output_index;
    scatter_row(conv, static_cast<const float*>(input_row), conv.weights + kernel_index * conv.kernel_width(), sums);
  }
}

// Computes the layer row by row: multiplies the kernel by each input element, and adds the products to the results in
// the element's window.
void scatter_input_rows(const convolution& conv) {
  constexpr size_t macs_per_thread = size_t{1} << 16;
  const size_t height = conv.output_height(), width = conv.output_width(), output_channels = conv.all_output_channels();
  const size_t output_rows = conv.images * output_channels * height;
  const size_t macs_per_row = conv.input_channels * conv.kernel_width() * static_cast<size_t>(conv.x_axis.in_size);
  const size_t threads =
      std::clamp<size_t>(output_rows * macs_per_row / macs_per_thread, 1, resolve_thread_count(conv.threads));
  const element_conversion from_fp32(VELTDataTypeFloat32, conv.output.type);
  parallel_apply(output_rows, threads, [&](size_t i, size_t) {
    const size_t y = i % height, output_channel = i / height % output_channels, image = i / height / output_channels;
    auto* const sums = static_cast<float*>(thread_scratch(width * sizeof(float)));
    sum_output_row(conv, image, output_channel, y, sums);
    apply_bias_and_activation(sums, conv.activation, width, no_bias);
    conv.output.write_row(from_fp32, sums, width, conv.output.element_ptr(image, output_channel, y));
  });
}

}  // namespace

// Computes a transposed convolution either as the equivalent convolution with dilated input, or by scattering the
// input:
// - The convolution fills the SIMD lanes with results that use the same taps. It needs long rows or many channels for
//   that.
// - Scattering fills the lanes with the taps of a wide kernel.
//
// According to measurements, both take the same time at the limits below, and scattering is faster for very small
// layers.
void convolve_transposed_by_channels(const convolution& conv) {
  const convolution dilated_conv = as_dilated_convolution(conv);
  const auto input_width = static_cast<size_t>(conv.x_axis.in_size);
  const bool can_fill_lanes = large_input_dilation.supports(dilated_conv) && input_width >= 4;
  const bool has_wide_kernel = conv.kernel_width() > input_width * std::min<size_t>(conv.output_channels, 16);
  const bool is_very_small = input_width * conv.input_channels * conv.output_channels < 64;
  if (!can_fill_lanes && (has_wide_kernel || is_very_small)) return scatter_input_rows(conv);
  if (convolve(dilated_conv)) throw std::bad_alloc();
}

}  // namespace velt
