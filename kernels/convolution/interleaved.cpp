// Depthwise convolutions of small images, with 16 adjacent channels in the SIMD lanes. Rows of small images wouldn't
// fill the lanes, and computing the channels one by one would repeat the setup for each of them.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/interleaved_kernels.h"
#include "kernels/convolution/rows.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

constexpr size_t min_task_channel_macs = size_t{1} << 16;

// Returns the length of an axis in the copied input: the input elements, and the padding that windows cover.
int64_t staged_length(const window_axis& axis) {
  return std::max(axis.padding_before + axis.in_size, (axis.out_size - 1) * axis.step + window_span(axis));
}

class interleaved_convolution {
 public:
  explicit interleaved_convolution(const convolution& conv)
      : conv_(conv) {
    element_offsets_.reserve(static_cast<size_t>(conv.y_axis.in_size * conv.x_axis.in_size));
    windows_.reserve(static_cast<size_t>(conv.y_axis.out_size * conv.x_axis.out_size));
    for (int64_t y = 0; y < conv.y_axis.in_size; ++y)
      for (int64_t x = 0; x < conv.x_axis.in_size; ++x)
        element_offsets_.push_back(staged_offset(y + conv.y_axis.padding_before, x + conv.x_axis.padding_before));
    for (int64_t y = 0; y < conv.y_axis.out_size; ++y) {
      const auto [first_tap, tap_count, first_input_row] = taps_in_input(conv.y_axis, y);
      const auto first_row = static_cast<int32_t>(first_tap),
                 end_row = static_cast<int32_t>(std::min(first_tap + tap_count, conv.y_axis.window_size));
      for (int64_t x = 0; x < conv.x_axis.out_size; ++x)
        windows_.push_back({staged_offset(y * conv.y_axis.step, x * conv.x_axis.step), first_row, end_row});
    }
  }

  void run() const {
    const size_t channel_blocks_per_image = ceil_div(conv_.groups * conv_.output_channels, interleaved_channels),
                 channel_block_count = conv_.images * channel_blocks_per_image,
                 macs = windows_.size() * conv_.tap_count() * interleaved_channels,
                 channel_blocks_per_task = std::clamp<size_t>(min_task_channel_macs / macs, 1, channel_block_count);
    parallel_apply(ceil_div(channel_block_count, channel_blocks_per_task), conv_.threads, [&](size_t task, size_t) {
      const auto staged_elements = static_cast<size_t>(staged_length(conv_.y_axis) * staged_length(conv_.x_axis)),
                 scratch_positions = staged_elements + conv_.tap_count() + windows_.size() +
                                     std::max(element_offsets_.size(), windows_.size());
      auto* const scratch =
          static_cast<float*>(thread_scratch(scratch_positions * interleaved_channels * sizeof(float)));
      std::fill_n(scratch, staged_elements * interleaved_channels, 0.0f);
      for (size_t channel_block = task * channel_blocks_per_task;
           channel_block < std::min(channel_block_count, (task + 1) * channel_blocks_per_task); ++channel_block)
        convolve_channels(channel_block / channel_blocks_per_image,
                          channel_block % channel_blocks_per_image * interleaved_channels, scratch,
                          scratch + staged_elements * interleaved_channels);
    });
  }

 private:
  int32_t staged_offset(int64_t row, int64_t column) const {
    return static_cast<int32_t>((row * staged_length(conv_.x_axis) + column) * int64_t{interleaved_channels});
  }

  // Computes up to 16 adjacent output channels. If the input isn't fp32, converts its planes to fp32 copies in
  // `scratch` first. If the output isn't fp32, computes the results in `scratch`, and converts them at the end.
  void convolve_channels(size_t image, size_t first_output_channel, float* staged, float* scratch) const {
    struct fp32_plane_view {
      float* data;
      ptrdiff_t stride;
    };
    const size_t channel_count =
                     std::min(interleaved_channels, conv_.groups * conv_.output_channels - first_output_channel),
                 input_size = element_offsets_.size(), output_size = windows_.size(),
                 first_input = first_output_channel / conv_.output_channels;
    float* const fp32_copies = scratch + (conv_.tap_count() + output_size) * interleaved_channels;
    const auto find_fp32_planes = [&](const image_planes& planes, size_t first_channel,
                                      size_t size) -> fp32_plane_view {
      if (planes.type != VELTDataTypeFloat32) return {fp32_copies, static_cast<ptrdiff_t>(size)};
      return {static_cast<float*>(planes.element_ptr(image, first_channel, 0, 0)),
              planes.channel_stride};
    };
    const fp32_plane_view input_planes = find_fp32_planes(conv_.input, first_input, input_size),
                          output_planes = find_fp32_planes(conv_.output, first_output_channel, output_size);
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    float initial_sums[interleaved_channels] = {}, final_biases[interleaved_channels] = {};
    for (size_t c = 0; c < channel_count; ++c)
      initial_sums[c] = channel_initial_sum(conv_, first_output_channel + c),
      final_biases[c] = final_bias(conv_, first_output_channel + c);
    const auto input_index = [&](size_t c) {
      return (first_output_channel + std::min(c, channel_count - 1)) / conv_.output_channels - first_input;
    };
    const float* channel_inputs[interleaved_channels];
    for (size_t c = 0; c < interleaved_channels; ++c)
      channel_inputs[c] = input_planes.data + static_cast<ptrdiff_t>(input_index(c)) * input_planes.stride;
    if (input_planes.data == fp32_copies)
      read_rows_as_fp32(to_fp32_,
                        {conv_.input.element_ptr(image, first_input, 0, 0), conv_.input.channel_stride, 1,
                         input_index(channel_count) + 1, input_size},
                        fp32_copies, input_size);
    kernels_.convolve({.channel_count = channel_count,
                       .in = channel_inputs,
                       .out = output_planes.data,
                       .out_channel_stride = output_planes.stride,
                       .weights = conv_.weights + first_output_channel * conv_.tap_count(),
                       .has_flipped_weights = conv_.has_transposed_weights,
                       .y_axis = conv_.y_axis,
                       .x_axis = conv_.x_axis,
                       .element_offsets = element_offsets_,
                       .windows = windows_,
                       .row_stride = staged_length(conv_.x_axis) * static_cast<ptrdiff_t>(interleaved_channels),
                       .initial_sums = initial_sums,
                       .final_biases = final_biases,
                       .skips_padding = conv_.initial_sum == sum_start::zero &&
                                        (conv_.y_axis.padding_before > 0 || padding_after(conv_.y_axis) > 0),
                       .is_clamped = activation.is_clamped,
                       .max_value = activation.max_value,
                       .staged = staged,
                       .scratch = scratch});
    for (size_t c = 0; !activation.is_supported && c < channel_count; ++c) {
      float* const plane = output_planes.data + static_cast<ptrdiff_t>(c) * output_planes.stride;
      apply_bias_and_activation(VELTDataTypeFloat32, plane, plane, conv_.activation, output_size, -0.0f);
    }
    void* const results = conv_.output.element_ptr(image, first_output_channel, 0, 0);
    if (output_planes.data == fp32_copies)
      write_fp32_rows(from_fp32_, fp32_copies, output_size,
                      {results, conv_.output.channel_stride, 1, channel_count, output_size});
    apply_normalization(conv_, first_output_channel, results, output_size, channel_count);
  }

  const convolution& conv_;
  const interleaved_kernels& kernels_ = select_kernels_for_cpu(interleaved_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  std::vector<int32_t> element_offsets_;
  std::vector<staged_window> windows_;
};

bool has_small_contiguous_planes(const convolution& conv) {
  const auto is_contiguous = [](const image_planes& planes, int64_t height, int64_t width) {
    return planes.column_stride == 1 && (height == 1 || planes.row_stride == width);
  };
  const double staged_elements =
      static_cast<double>(staged_length(conv.y_axis)) * static_cast<double>(staged_length(conv.x_axis));
  return conv.input_channels == 1 && is_contiguous(conv.input, conv.y_axis.in_size, conv.x_axis.in_size) &&
         is_contiguous(conv.output, conv.y_axis.out_size, conv.x_axis.out_size) &&
         staged_elements * interleaved_channels <= max_staged_floats;
}

// Returns the estimated time. A thread computes blocks of 16 channels, so threads are idle if there are few blocks.
// Planes that exceed L1 are loaded again for every few results. Kernel rows in the padding take no time if they are
// skipped.
float estimate_interleaved_time(const convolution& conv, const layer_size& size) {
  constexpr int64_t max_cached_elements = 768;           // maximum elements of a copied plane that stays in L1
  const float row_fraction = conv.initial_sum == sum_start::zero && is_mostly_padding(conv)
                                 ? estimate_non_padding_tap_fraction(conv.y_axis)
                                 : 1;
  const auto elements = static_cast<float>(conv.y_axis.in_size * conv.x_axis.in_size),
             load_count = size.output_positions * row_fraction *
                          static_cast<float>(conv.y_axis.window_size * (conv.x_axis.window_size + 7)),
             conversion_time = conv.input.type != VELTDataTypeFloat32 ? 0.9f * (elements + size.output_positions) : 0,
             cache_miss_time = staged_length(conv.y_axis) * staged_length(conv.x_axis) > max_cached_elements
                                   ? 2.1f * elements + 0.05f * load_count
                                   : 0,
             channel_block_time = 2.2f * elements +
                                  size.output_positions * (0.26f * row_fraction * size.weights_per_output + 5.4f) +
                                  1.4f * size.weights_per_output + 72,
             useful_tasks = size.images_times_groups * size.output_channels * size.output_positions *
                            size.weights_per_output / (2 * min_task_channel_macs);
  auto channel_block_count =
      static_cast<float>(conv.images * ceil_div(conv.groups * conv.output_channels, interleaved_channels));
  if (useful_tasks > channel_block_count)
    channel_block_count =
        std::max(channel_block_count,
                 std::min(useful_tasks, static_cast<float>(available_threads(resolve_thread_count(conv.threads)))));
  return select_kernels_for_cpu(interleaved_table).slowdown * channel_block_count *
             (channel_block_time + cache_miss_time + conversion_time) +
         elements + size.output_positions + 300;
}

}  // namespace

constexpr convolution_algorithm interleaved{"interleaved", construct_and_run<interleaved_convolution>,
                                            supports_initial_bias | supports_transposed_weights | applies_normalization,
                                            estimate_interleaved_time, has_small_contiguous_planes};

}  // namespace velt
