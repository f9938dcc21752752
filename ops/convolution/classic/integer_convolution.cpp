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

// A part of the weights of every output channel: ranges of input channels, and of rows and columns of the window.
struct weight_part { range channels, rows, columns; };

// Splits the weights into parts with at most `max_exact_products` weights for each output channel, so that fp32 sums of
// their products are exact. Parts have several channels if whole windows fit into them: with 3 x 3 windows, a part has
// up to 28 input channels.
std::vector<weight_part> split_weights(const convolution& conv) {
  const auto height = static_cast<size_t>(conv.y_axis.window_size),
             width = static_cast<size_t>(conv.x_axis.window_size);
  const size_t columns_per_part = std::min(width, max_exact_products),
               rows_per_part = std::min(height, max_exact_products / columns_per_part),
               channels_per_part =
                   std::min(conv.input_channels, max_exact_products / (rows_per_part * columns_per_part));
  std::vector<weight_part> parts;
  for (size_t channel = 0; channel < conv.input_channels; channel += channels_per_part)
    for (size_t row = 0; row < height; row += rows_per_part)
      for (size_t column = 0; column < width; column += columns_per_part)
        parts.push_back({.channels = {channel, std::min(channel + channels_per_part, conv.input_channels)},
                         .rows = {row, std::min(row + rows_per_part, height)},
                         .columns = {column, std::min(column + columns_per_part, width)}});
  return parts;
}

// Copies a part of the weights to `result`, in the order [output channel][input channel][row][column].
void copy_weight_part(const convolution& conv, const weight_part& part, std::vector<float>& result) {
  const auto height = static_cast<size_t>(conv.y_axis.window_size),
             width = static_cast<size_t>(conv.x_axis.window_size);
  result.clear();
  result.reserve(conv.output_channels * part.channels.size() * part.rows.size() * part.columns.size());
  for (size_t output = 0; output < conv.output_channels; ++output)
    for (size_t channel = part.channels.begin; channel < part.channels.end; ++channel)
      for (size_t row = part.rows.begin; row < part.rows.end; ++row) {
        const size_t row_index = (output * conv.input_channels + channel) * height + row;
        const float* const weight_row = conv.weights + row_index * width;
        result.insert(result.end(), weight_row + part.columns.begin, weight_row + part.columns.end);
      }
}

// Returns the convolution with only a part of the weights. The caller has to set the weights.
convolution make_partial_convolution(const convolution& conv, const weight_part& part) {
  convolution partial = conv;
  partial.input_channels = part.channels.size();
  partial.input.data = conv.input.element_ptr(0, part.channels.begin, 0, 0);
  partial.y_axis.window_size = static_cast<int64_t>(part.rows.size());
  partial.x_axis.window_size = static_cast<int64_t>(part.columns.size());
  partial.y_axis.padding_before -= static_cast<int64_t>(part.rows.begin) * conv.y_axis.dilation;
  partial.x_axis.padding_before -= static_cast<int64_t>(part.columns.begin) * conv.x_axis.dilation;
  return partial;
}

requantization_params get_requantization_params(const VELTActivation& activation) {
  if (activation.function != VELTActivationFunctionIntegerLinearSaturate) return {};
  const int32_t* const parameters = activation.integer_parameters;
  return {.factor = parameters[0], .offset = parameters[1], .shift = parameters[2] & 31};
}

// Adds exact fp32 sums to int32 totals. Overflows wrap around.
void add_to_totals(const float* sums, int32_t* totals, size_t n) {
  for (size_t i = 0; i < n; ++i)
    totals[i] = static_cast<int32_t>(static_cast<uint32_t>(totals[i]) +
                                     static_cast<uint32_t>(static_cast<int32_t>(sums[i])));
}

// Computes a layer in chunks of images or rows, so that the sums of a chunk fit into small buffers. Only supports a
// single group: layers with several groups never get the engine `int8`.
class int8_convolution {
 public:
  // Splits the layer into chunks of images or rows, and allocates buffers for the sums of one chunk. Also splits the
  // weights into parts with so few products that their fp32 sums are exact.
  int8_convolution(const convolution_filter& filter, const filter_call& call, const float* weights)
      : conv_(plan_forward_convolution(filter, call.batch_size)) {
    conv_layer_parameters layer = filter.layer;
    transpose_if_column(layer);                            // as `plan_forward_convolution` does for `conv_`
    const VELTNDArrayDescriptor& out = layer.o_desc;
    width_ = out.size[0];
    height_ = out.size[1];
    conv_.input = make_image_planes(layer.i_desc, call.in, call.in_stride);
    conv_.output = make_image_planes(out, call.out, call.out_stride);
    conv_.weights = weights;
    weight_parts_ = split_weights(conv_);

    // A chunk consists of several whole images, or of some rows of a single one.
    const size_t sums_per_row = conv_.output_channels * width_;
    rows_per_chunk_ = std::clamp<size_t>(max_buffered_sums / sums_per_row, 1, height_);
    images_per_chunk_ = std::clamp<size_t>(max_buffered_sums / (sums_per_row * height_), 1, call.batch_size);
    const size_t sums_per_chunk = images_per_chunk_ * sums_per_row * rows_per_chunk_;
    partial_sums_ = allocate_floats(sums_per_chunk);
    totals_ = std::make_unique_for_overwrite<int32_t[]>(sums_per_chunk);

    requantization_ = get_requantization_params(layer.activation);
    const auto& [requantize_to_int8, requantize_to_uint8] = select_kernels_for_cpu(code_kernel_table).requantize;
    requantize_ = out.data_type == VELTDataTypeUInt8 ? requantize_to_uint8 : requantize_to_int8;
  }

  void run() {
    for (size_t image = 0; image < conv_.images; image += images_per_chunk_)
      for (size_t row = 0; row < height_; row += rows_per_chunk_)
        compute_chunk({image, std::min(image + images_per_chunk_, conv_.images)},
                      {row, std::min(row + rows_per_chunk_, height_)});
  }

 private:
  // Computes some rows of some images. The weights are split into parts, and the fp32 convolution computes the sums for
  // one part at a time. These are exact, because a part has few products. They are added to `totals_`, except for those
  // of the last part, which `write_plane` adds.
  void compute_chunk(range images, range rows) {
    convolution chunk = conv_;
    chunk.images = images.size();
    chunk.input.data = conv_.input.element_ptr(images.begin, 0, 0, 0);
    chunk.y_axis.out_size = static_cast<int64_t>(rows.size());
    // The windows of later rows begin further down in the input. Negative padding skips the input rows above them.
    chunk.y_axis.padding_before -= static_cast<int64_t>(rows.begin) * conv_.y_axis.step;
    chunk.output = make_contiguous_planes(partial_sums_.get(), conv_.output_channels, chunk.y_axis.out_size,
                                          chunk.x_axis.out_size);
    const size_t plane_count = chunk.images * conv_.output_channels, plane_size = rows.size() * width_;
    for (size_t part_index = 0; part_index < weight_parts_.size(); ++part_index) {
      const bool is_first = part_index == 0, is_last = part_index == weight_parts_.size() - 1;
      copy_weight_part(conv_, weight_parts_[part_index], weights_of_part_);
      convolution partial = make_partial_convolution(chunk, weight_parts_[part_index]);
      partial.weights = weights_of_part_.data();
      if (convolve(partial) != 0) throw std::bad_alloc();
      parallel_apply(plane_count, conv_.threads, [&](size_t plane, size_t) {
        const float* const sums = partial_sums_.get() + plane * plane_size;
        int32_t* const totals = totals_.get() + plane * plane_size;
        if (is_last) write_plane(images.begin, rows, plane, sums, is_first ? nullptr : totals);
        else if (is_first) std::copy_n(sums, plane_size, totals);
        else add_to_totals(sums, totals, plane_size);
      });
    }
  }

  // Adds two sums for each element of a plane, converts the results to 8 bits, and writes them to the output. `totals`
  // has the int32 sums for all parts of the weights except the last one, and is null if there is only one part.
  // `last_sums` has the exact fp32 sums for the last part. `rows` are the output rows that the sums belong to. `plane`
  // counts the output channels of all images from `first_image` on.
  void write_plane(size_t first_image, range rows, size_t plane, const float* last_sums, const int32_t* totals) const {
    const size_t image = first_image + plane / conv_.output_channels, channel = plane % conv_.output_channels;
    auto* const out = static_cast<uint8_t*>(conv_.output.element_ptr(image, channel, rows.begin, 0));
    const bool has_contiguous_rows = conv_.output.column_stride == 1;
    std::vector<uint8_t> packed_row(has_contiguous_rows ? 0 : width_);
    for (size_t y = 0; y < rows.size(); ++y) {
      uint8_t* const out_row = out + static_cast<ptrdiff_t>(y) * conv_.output.row_stride;
      const float* const row_sums = last_sums + y * width_;
      const int32_t* const row_totals = totals ? totals + y * width_ : nullptr;
      requantize_(has_contiguous_rows ? out_row : packed_row.data(), row_sums, row_totals, width_, requantization_);
      for (size_t x = 0; x < packed_row.size(); ++x)
        out_row[static_cast<ptrdiff_t>(x) * conv_.output.column_stride] = packed_row[x];
    }
  }

  convolution conv_;
  size_t width_, height_;                // of the output
  size_t rows_per_chunk_, images_per_chunk_;
  std::vector<weight_part> weight_parts_;
  std::vector<float> weights_of_part_;
  // The sums of a chunk, [image][output channel][row][column]: those of the current part of the weights, and the totals
  // of earlier parts
  float_buffer partial_sums_;
  std::unique_ptr<int32_t[]> totals_;
  requantization_params requantization_;
  void (*requantize_)(void* out, const float* in, const int32_t* addends, size_t n, const requantization_params&);
};

}  // namespace

void convolve_8_bit(const convolution_filter& filter, const filter_call& call, const float* weights) {
  int8_convolution(filter, call, weights).run();
}

}  // namespace velt
