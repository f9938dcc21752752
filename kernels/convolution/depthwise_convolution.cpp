// Depthwise convolutions with small kernels. The input is read in place if input and output are fp32 and the
// instruction set has masked loads, and copied otherwise.
#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/depthwise_kernels.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

namespace velt {
namespace {

constexpr size_t min_parallel_macs = size_t{1} << 16, max_task_macs = size_t{1} << 20;
// max_outputs_at_once limits the results of a kernel call. max_copied_floats limits the input of a channel that is
// copied at a time.
constexpr size_t max_outputs_at_once = size_t{1} << 13, max_copied_floats = size_t{1} << 14;

// A view of fp32 rows in adjacent channels. Strides are in floats.
struct channel_rows {
  float* data;
  ptrdiff_t row_stride, channel_stride;

  float* row_ptr(size_t channel, size_t row) const {
    return data + static_cast<ptrdiff_t>(channel) * channel_stride + static_cast<ptrdiff_t>(row) * row_stride;
  }
};

class depthwise_convolution {
 public:
  explicit depthwise_convolution(const convolution& conv)
      : conv_(conv), width_(static_cast<size_t>(conv.x_axis.in_size)),
        out_height_(static_cast<size_t>(conv.y_axis.out_size)), out_width_(static_cast<size_t>(conv.x_axis.out_size)) {
    if (!kernels_.has_masked_loads) {
      left_padding_ = static_cast<size_t>(std::max<int64_t>(0, conv.x_axis.padding_before));
      staged_row_stride_ = left_padding_ + static_cast<size_t>(std::max(
                                        conv.x_axis.in_size, (conv.x_axis.out_size + 7) * conv.x_axis.step + 8 -
                                                                 conv.x_axis.window_size + window_span(conv.x_axis) -
                                                                 conv.x_axis.padding_before));
    }
    // `zeros_` needs a valid address even if rows are empty.
    staged_row_stride_ = std::max<size_t>(1, staged_row_stride_);
    zeros_.resize(staged_row_stride_);
    if (!conv.has_transposed_weights) return;
    flipped_weights_.resize(conv.groups * conv.output_channels * conv.tap_count());
    for (size_t i = 0; i < flipped_weights_.size(); i += conv.tap_count())
      std::reverse_copy(conv.weights + i, conv.weights + i + conv.tap_count(), &flipped_weights_[i]);
  }

  void run() const {
    const size_t channels = conv_.groups * conv_.output_channels, plane_count = conv_.images * channels;
    const auto plane_size = static_cast<size_t>(conv_.y_axis.out_size * conv_.x_axis.out_size);
    const size_t macs = plane_count * plane_size * conv_.tap_count(),
                 threads = macs < min_parallel_macs ? 1 : available_threads(resolve_thread_count(conv_.threads));
    // If there are few large planes, splits their rows, so that all threads have the same amount of work.
    const size_t max_row_splits = std::clamp<size_t>(macs / plane_count / min_parallel_macs, 1, out_height_),
                 row_splits =
                     plane_count < 4 * threads ? std::min(threads / std::gcd(plane_count, threads), max_row_splits) : 1;
    // In large layers, each thread gets several tasks: if one thread is delayed, the other threads take over some of
    // its tasks.
    const size_t task_count = std::min(plane_count * row_splits, threads * (1 + macs / threads / max_task_macs));
    // Limits the results of a kernel call, so that they are still in L1 when they are normalized.
    const size_t channels_at_once =
        conv_.output_channels > 1 || row_splits > 1 ? 1 : std::max<size_t>(1, max_outputs_at_once / plane_size);
    parallel_apply(task_count, threads, [&](size_t i, size_t) {
      const auto [begin, end] = even_chunk(plane_count * row_splits, i, task_count);
      for (size_t row_chunk = begin, channel_count; row_chunk < end; row_chunk += channel_count) {
        const size_t plane = row_chunk / row_splits;
        channel_count = std::min({channels_at_once, end - row_chunk, channels - plane % channels});
        convolve_channels(plane / channels, plane % channels, channel_count,
                          even_chunk(out_height_, row_chunk % row_splits, row_splits));
      }
    });
  }

 private:
  // Computes some output rows of `channel_count` adjacent channels. The count has to be 1 if several output channels
  // share an input channel.
  void convolve_channels(size_t image, size_t channel, size_t channel_count, range rows) const {
    const size_t height = rows.end - rows.begin,
                 copied_row_floats = staged_row_stride_ * static_cast<size_t>(conv_.y_axis.step),
                 rows_at_once =
                     stages_input_ ? std::clamp<size_t>(max_copied_floats / copied_row_floats, 1, height) : height;
    for (size_t first_row = rows.begin; first_row < rows.end; first_row += rows_at_once)
      convolve_rows(image, channel, channel_count, {first_row, std::min(rows.end, first_row + rows_at_once)});
    apply_normalization(conv_, channel, conv_.output.element_ptr(image, channel, rows.begin, 0), height * out_width_,
                        channel_count);
  }

  channel_rows find_output_rows(size_t image, size_t channel, size_t row) const {
    return {static_cast<float*>(conv_.output.element_ptr(image, channel, row, 0)), conv_.output.row_stride,
            conv_.output.channel_stride};
  }

  // Computes output rows with a single kernel call. If the kernel's rows are dilated by n, makes n calls instead, each
  // for every n-th output row. Copies the input rows to a scratch buffer first, unless they can be read in place.
  void convolve_rows(size_t image, size_t channel, size_t channel_count, range rows) const {
    const size_t height = rows.end - rows.begin;
    const padded_range padded_rows = input_range(conv_.y_axis, rows.begin,
                                                 (height - 1) * static_cast<size_t>(conv_.y_axis.step) +
                                                     static_cast<size_t>(window_span(conv_.y_axis)));
    const size_t input_rows = padded_rows.non_padding.end - padded_rows.non_padding.begin;
    window_axis axis = conv_.y_axis;
    axis.in_size = static_cast<int64_t>(input_rows), axis.out_size = static_cast<int64_t>(height);
    axis.padding_before = static_cast<int64_t>(padded_rows.non_padding.begin);
    void* const input = conv_.input.element_ptr(image, channel / conv_.output_channels, padded_rows.first_input, 0);
    if (!stages_input_)
      return convolve_dilated({static_cast<float*>(input), conv_.input.row_stride, conv_.input.channel_stride},
                              find_output_rows(image, channel, rows.begin), axis, channel, channel_count);
    const size_t output_floats = stages_output_ ? height * out_width_ : 0;
    auto* const scratch = static_cast<float*>(
        thread_scratch(channel_count * (input_rows * staged_row_stride_ + output_floats) * sizeof(float)));
    const channel_rows in{scratch + left_padding_, static_cast<ptrdiff_t>(staged_row_stride_),
                          static_cast<ptrdiff_t>(input_rows * staged_row_stride_)},
        out = stages_output_ ? channel_rows{scratch + channel_count * input_rows * staged_row_stride_,
                                            static_cast<ptrdiff_t>(out_width_), static_cast<ptrdiff_t>(output_floats)}
                             : find_output_rows(image, channel, rows.begin);
    if (!kernels_.has_masked_loads) std::fill_n(scratch, channel_count * input_rows * staged_row_stride_, 0.0f);
    // Returns the number of channels that can be copied together, because their planes are contiguous: all or 1.
    const auto mergeable_channels = [&](const image_planes& planes, size_t height) {
      return planes.channel_stride == static_cast<ptrdiff_t>(height) * planes.row_stride ? channel_count : 1;
    };
    for (size_t c = 0, merged_channels = mergeable_channels(conv_.input, input_rows); c < channel_count;
         c += merged_channels)
      read_rows_as_fp32(
          to_fp32_,
          {conv_.input.element_ptr(image, channel / conv_.output_channels + c, padded_rows.first_input, 0),
           conv_.input.row_stride, 1, merged_channels * input_rows, width_},
          in.row_ptr(c, 0), staged_row_stride_);
    convolve_dilated(in, out, axis, channel, channel_count);
    for (size_t c = 0, merged_channels = mergeable_channels(conv_.output, height); stages_output_ && c < channel_count;
         c += merged_channels)
      write_fp32_rows(from_fp32_, out.row_ptr(c, 0), out_width_,
                      {conv_.output.element_ptr(image, channel + c, rows.begin, 0), conv_.output.row_stride, 1,
                       merged_channels * height, out_width_});
  }

  // Makes `dilation` kernel calls, each for every `dilation`-th output row. These rows read every `dilation`-th input
  // row, like a convolution without row dilation.
  void convolve_dilated(const channel_rows& in, const channel_rows& out, const window_axis& y_axis, size_t channel,
                        size_t channel_count) const {
    const int64_t dilation = y_axis.dilation;
    for (int64_t phase = 0; phase < std::min(dilation, y_axis.out_size); ++phase) {
      const auto [phase_axis, first_input] = extract_undilated_phase(y_axis, phase);
      convolve_undilated({in.data + first_input * in.row_stride, in.row_stride * dilation, in.channel_stride},
                         {out.data + phase * out.row_stride, out.row_stride * dilation, out.channel_stride}, phase_axis,
                         channel, channel_count);
    }
  }

  void convolve_undilated(const channel_rows& in, const channel_rows& out, const window_axis& y_axis, size_t channel,
                          size_t channel_count) const {
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    kernels_.convolve[(conv_.x_axis.window_size - 3) / 2][conv_.x_axis.step - 1](
        {.in = in.data,
         .zeros = zeros_.data() + left_padding_,
         .out = out.data,
         .in_row_stride = in.row_stride,
         .out_row_stride = out.row_stride,
         .in_channel_stride = in.channel_stride,
         .out_channel_stride = out.channel_stride,
         .y_axis = y_axis,
         .x_axis = conv_.x_axis,
         .channel_count = channel_count,
         .weights =
             (conv_.has_transposed_weights ? flipped_weights_.data() : conv_.weights) + channel * conv_.tap_count(),
         .bias = conv_.bias ? conv_.bias + channel : nullptr,
         .starts_with_bias = conv_.initial_sum != sum_start::zero,
         .is_clamped = activation.is_clamped,
         .max_value = activation.max_value});
    if (activation.is_supported) return;
    for (size_t c = 0; c < channel_count; ++c)
      for (size_t y = 0; y < static_cast<size_t>(y_axis.out_size); ++y)
        apply_bias_and_activation(VELTDataTypeFloat32, out.row_ptr(c, y), out.row_ptr(c, y), conv_.activation,
                                  out_width_, 0);
  }

  const convolution& conv_;
  const size_t width_, out_height_, out_width_;
  const depthwise_kernels& kernels_ = select_kernels_for_cpu(depthwise_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const bool stages_output_ = conv_.output.type != VELTDataTypeFloat32,
             stages_input_ = stages_output_ || !kernels_.has_masked_loads || conv_.input.type != VELTDataTypeFloat32;
  // left_padding_: floats before the data of a copied input row. staged_row_stride_: floats from one copied input row
  // to the next.
  size_t left_padding_ = 0, staged_row_stride_ = width_;
  // zeros_: a row of padding. flipped_weights_: transposed weights in the usual order of rows and columns.
  std::vector<float> zeros_, flipped_weights_;
};

bool has_depthwise_kernel(const convolution& conv) {
  const auto has_supported_window = [&](const window_axis& axis) {
    return axis.window_size == conv.x_axis.window_size && axis.step == conv.x_axis.step &&
           (axis.dilation == 1 || axis.step == 1);
  };
  // Instruction sets without masked loads have too few registers for the sums of 7 x 7 kernels.
  const bool has_kernel = conv.x_axis.window_size == 3 || conv.x_axis.window_size == 5 ||
                          (conv.x_axis.window_size == 7 && select_kernels_for_cpu(depthwise_table).has_masked_loads);
  return conv.input_channels == 1 && has_kernel && conv.x_axis.step <= 2 && has_supported_window(conv.y_axis) &&
         has_supported_window(conv.x_axis) && conv.input.column_stride == 1 && conv.output.column_stride == 1;
}

// Estimates the time of the three cases in depthwise_kernels.cpp. Planes that fit into a register, and groups of 8
// short rows, are summed in registers, but each call first computes masks for the windows. Longer rows have a cost for
// the first and last input rows, which contribute to few results.
float estimate_depthwise_time(const convolution& conv, const layer_size& size) {
  const bool has_short_rows = conv.x_axis.in_size <= 16 && conv.x_axis.out_size <= 8,
             fits_into_register = conv.x_axis.step == 1 && conv.y_axis.in_size * conv.x_axis.in_size <= 16;
  const auto step = static_cast<float>(conv.x_axis.step), window = static_cast<float>(conv.x_axis.window_size),
             vectors_per_row = static_cast<float>(ceil_div(static_cast<size_t>(conv.x_axis.out_size), 16)),
             dilation_phases = static_cast<float>(std::min(conv.y_axis.dilation, conv.y_axis.out_size)),
             images = static_cast<float>(conv.images),
             plane_tap_time = (fits_into_register ? 0.9f : 1.4f) + 0.018f * size.weights_per_output,
             mac_time = has_short_rows ? std::ceil(size.output_rows / 8) * size.weights_per_output * plane_tap_time
                                       : 0.13f * (1 + step) * (size.output_rows + window / step) * vectors_per_row *
                                             (size.weights_per_output + 4),
             copying_time = conv.input.type != VELTDataTypeFloat32
                                ? 0.06f * static_cast<float>(conv.y_axis.in_size * conv.x_axis.in_size)
                                : 0,
             kernel_calls = conv.output_channels > 1
                                ? size.images_times_groups * size.output_channels
                                : std::max(images, size.images_times_groups *
                                                       std::min(1.0f, size.output_positions / max_outputs_at_once));
  const float input_reads = conv.output_channels > 1 ? 1.4f : 1;  // each output channel reads its input again
  return size.images_times_groups * size.output_channels * (input_reads * mac_time + copying_time) +
         dilation_phases * kernel_calls * (has_short_rows ? 60 + 5 * size.weights_per_output : 45) + 120;
}

}  // namespace

constexpr convolution_algorithm depthwise{"depthwise", construct_and_run<depthwise_convolution>,
                                          supports_initial_bias | supports_transposed_weights | applies_normalization,
                                          estimate_depthwise_time, has_depthwise_kernel};

}  // namespace velt
