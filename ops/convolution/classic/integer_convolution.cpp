// Convolutions of 8-bit integers with exact sums. The fp32 convolution computes partial sums with at most 258 products,
// which fp32 represents exactly. These partial sums are then added as int32.
#include "kernels/quantization/quantization_kernels.h"
#include "ops/convolution/classic/convolution_filter.h"
#include "ops/convolution/layer.h"
#include "platform/parallel.h"

#include <algorithm>
#include <memory>
#include <new>
#include <vector>

namespace velt {
namespace {

// Number of products of 8-bit values whose sum is below 2^24, so that fp32 represents it exactly.
constexpr size_t max_exact_products = 258;
constexpr size_t max_buffered_sums = size_t{1} << 20;

// Splits a convolution into partial ones, over ranges of input channels and window elements, whose sums are exact in
// fp32. Calls convolve_part(subconvolution, is_first, is_last) for each one. Its weights are only valid during the
// call.
template <class F> void for_each_exact_subconvolution(const convolution& conv, F&& convolve_part) {
  const auto height = static_cast<size_t>(conv.y_axis.window_size),
             width = static_cast<size_t>(conv.x_axis.window_size);
  const size_t max_window_columns = std::min(width, max_exact_products),
               max_window_rows = std::min(height, max_exact_products / max_window_columns),
               max_channels =
                   std::min(conv.input_channels, max_exact_products / (max_window_rows * max_window_columns));
  std::vector<float> weights;
  for (size_t first_channel = 0; first_channel < conv.input_channels; first_channel += max_channels)
    for (size_t first_row = 0; first_row < height; first_row += max_window_rows)
      for (size_t first_column = 0; first_column < width; first_column += max_window_columns) {
        const size_t channels = std::min(max_channels, conv.input_channels - first_channel),
                     window_rows = std::min(max_window_rows, height - first_row),
                     window_columns = std::min(max_window_columns, width - first_column);
        weights.clear();
        for (size_t output = 0; output < conv.output_channels; ++output)
          for (size_t channel = first_channel; channel < first_channel + channels; ++channel)
            for (size_t row = first_row; row < first_row + window_rows; ++row) {
              const float* const source =
                  conv.weights + ((output * conv.input_channels + channel) * height + row) * width + first_column;
              weights.insert(weights.end(), source, source + window_columns);
            }
        convolution subconvolution = conv;
        subconvolution.input_channels = channels;
        subconvolution.input.data = conv.input.element_ptr(0, first_channel, 0, 0);
        subconvolution.y_axis.window_size = static_cast<int64_t>(window_rows),
        subconvolution.x_axis.window_size = static_cast<int64_t>(window_columns);
        subconvolution.y_axis.padding_before -= static_cast<int64_t>(first_row) * conv.y_axis.dilation;
        subconvolution.x_axis.padding_before -= static_cast<int64_t>(first_column) * conv.x_axis.dilation;
        subconvolution.weights = weights.data();
        convolve_part(subconvolution, first_channel + first_row + first_column == 0,
                      first_channel + channels == conv.input_channels && first_row + window_rows == height &&
                          first_column + window_columns == width);
      }
}

requantization_params get_requantization_params(const VELTActivation& activation) {
  if (activation.function != VELTActivationFunctionIntegerLinearSaturate) return {};
  const int32_t* const parameters = activation.integer_parameters;
  return {parameters[0], parameters[1], parameters[2] & 31};
}

}  // namespace

void convolve_8_bit(const convolution_filter& filter, const filter_call& call, const float* weights) {
  conv_layer_parameters layer = filter.layer;
  transpose_if_column(layer);
  const VELTNDArrayDescriptor& out = layer.o_desc;
  convolution conv = plan_forward_convolution(filter, call.batch_size);
  conv.weights = weights;
  const size_t width = out.size[0], height = out.size[1], output_channels = out.size[2],
               sums_per_row = output_channels * width,
               rows_per_chunk = std::clamp<size_t>(max_buffered_sums / sums_per_row, 1, height),
               images_per_chunk = std::clamp<size_t>(max_buffered_sums / (sums_per_row * height), 1, call.batch_size);
  const requantization_params requantization = get_requantization_params(layer.activation);
  const auto requantize = select_kernels_for_cpu(code_kernel_table).requantize[out.data_type == VELTDataTypeUInt8];
  const platform::float_buffer fp32_sums =
      platform::allocate_floats(images_per_chunk * sums_per_row * rows_per_chunk);
  const auto int32_sums =
      std::make_unique_for_overwrite<int32_t[]>(images_per_chunk * sums_per_row * rows_per_chunk);
  const window_axis original_y_axis = conv.y_axis;
  const image_planes in = make_image_planes(layer.i_desc, call.in, call.in_stride),
                     out_planes = make_image_planes(out, call.out, call.out_stride);
  const auto requantize_rows = [&](const float* last_partial_sums, const int32_t* earlier_totals, void* out_data,
                                   size_t row_count) {
    std::vector<uint8_t> packed_row(out_planes.column_stride == 1 ? 0 : width);
    auto* out_row = static_cast<uint8_t*>(out_data);
    for (size_t y = 0; y < row_count; ++y, last_partial_sums += width, earlier_totals += earlier_totals ? width : 0,
                                      out_row += out_planes.row_stride) {
      requantize(packed_row.empty() ? out_row : packed_row.data(), last_partial_sums, earlier_totals, width,
                 requantization);
      for (size_t x = 0; x < packed_row.size(); ++x)
        out_row[static_cast<ptrdiff_t>(x) * out_planes.column_stride] = packed_row[x];
    }
  };
  for (size_t first_image = 0; first_image < call.batch_size; first_image += images_per_chunk) {
    conv.images = std::min(images_per_chunk, call.batch_size - first_image);
    conv.input = in;
    conv.input.data = in.element_ptr(first_image, 0, 0, 0);
    for (size_t first_row = 0; first_row < height; first_row += rows_per_chunk) {
      const size_t chunk_height = std::min(rows_per_chunk, height - first_row), plane_size = chunk_height * width;
      conv.y_axis = original_y_axis;
      conv.y_axis.out_size = static_cast<int64_t>(chunk_height),
      conv.y_axis.padding_before -= static_cast<int64_t>(first_row) * conv.y_axis.step;
      conv.output =
          make_contiguous_planes(fp32_sums.get(), output_channels, conv.y_axis.out_size, conv.x_axis.out_size);
      for_each_exact_subconvolution(conv, [&](const convolution& subconvolution, bool is_first, bool is_last) {
        if (convolve(subconvolution)) throw std::bad_alloc();
        parallel_apply(conv.images * output_channels, conv.threads, [&](size_t i, size_t) {
          const float* const partial_sums = fp32_sums.get() + i * plane_size;
          int32_t* const totals = int32_sums.get() + i * plane_size;
          const auto to_int = [](float x) { return static_cast<int32_t>(x); };
          const auto add_to_int = [=](float x, int32_t total) {
            return static_cast<int32_t>(static_cast<uint32_t>(total) + static_cast<uint32_t>(to_int(x)));
          };
          if (!is_last && is_first) std::transform(partial_sums, partial_sums + plane_size, totals, to_int);
          else if (!is_last) std::transform(partial_sums, partial_sums + plane_size, totals, totals, add_to_int);
          else
            requantize_rows(
                partial_sums, is_first ? nullptr : totals,
                out_planes.element_ptr(first_image + i / output_channels, i % output_channels, first_row, 0),
                chunk_height);
        });
      });
    }
  }
}

}  // namespace velt
