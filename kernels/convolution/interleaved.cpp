// Depthwise convolutions of small images, with 16 adjacent channels in the SIMD lanes. Rows of small images wouldn't
// fill the lanes, and computing the channels one by one would repeat the setup for each of them.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/interleaved_kernels.h"
#include "kernels/convolution/rows.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t min_task_channel_macs = size_t{1} << 16;

// Returns the length of an axis in the copied input: the input elements, and the padding that windows cover.
int64_t staged_length(const window_axis& axis) {
  return std::max(axis.padding_before + axis.in_size, (axis.out_size - 1) * axis.step + window_span(axis));
}

class interleaved_convolution {
 public:
  // Lists where each input element, and the window of each result, starts in the padded copy of the input. The copy has
  // 16 channels at each position. Also lists which kernel rows are inside the input for each result, so that the others
  // can be skipped.
  explicit interleaved_convolution(const convolution& conv) : conv_(conv) {
    element_offsets_.reserve(static_cast<size_t>(conv.y_axis.in_size * conv.x_axis.in_size));
    for (int64_t y = 0; y < conv.y_axis.in_size; ++y)
      for (int64_t x = 0; x < conv.x_axis.in_size; ++x)
        element_offsets_.push_back(staged_offset(y + conv.y_axis.padding_before, x + conv.x_axis.padding_before));
    windows_.reserve(conv.output_plane_size());
    for (int64_t y = 0; y < conv.y_axis.out_size; ++y) {
      const window_axis::taps valid_rows = taps_in_input(conv.y_axis, y);
      const int64_t end_row = std::min(valid_rows.first_tap + valid_rows.tap_count, conv.y_axis.window_size);
      for (int64_t x = 0; x < conv.x_axis.out_size; ++x)
        windows_.push_back({.offset = staged_offset(y * conv.y_axis.step, x * conv.x_axis.step),
                            .first_row = static_cast<int32_t>(valid_rows.first_tap),
                            .end_row = static_cast<int32_t>(end_row)});
    }
  }

  void run() const {
    const size_t block_count = conv_.images * channel_blocks_per_image();
    const size_t macs_per_block = windows_.size() * conv_.tap_count() * interleaved_channels;
    const size_t blocks_per_task = std::clamp<size_t>(min_task_channel_macs / macs_per_block, 1, block_count);
    parallel_apply(ceil_div(block_count, blocks_per_task), conv_.threads, [&](size_t task, size_t) {
      convolve_channel_blocks(fixed_size_chunk(block_count, task, blocks_per_task));
    });
  }

 private:
  // A channel block has up to 16 adjacent output channels of an image.
  size_t channel_blocks_per_image() const { return ceil_div(conv_.all_output_channels(), interleaved_channels); }

  int32_t staged_offset(int64_t row, int64_t column) const {
    return static_cast<int32_t>((row * staged_length(conv_.x_axis) + column) * int64_t{interleaved_channels});
  }

  // Computes some blocks of 16 channels, which use the same scratch buffers one after another.
  void convolve_channel_blocks(range channel_blocks) const {
    const auto staged_elements = static_cast<size_t>(staged_length(conv_.y_axis) * staged_length(conv_.x_axis));
    const size_t weights_and_results = conv_.tap_count() + windows_.size();
    const size_t converted_elements = std::max(element_offsets_.size(), windows_.size());
    const auto [staged, kernel_scratch, converted_planes] =
        scratch_arrays({staged_elements * interleaved_channels, weights_and_results * interleaved_channels,
                        converted_elements * interleaved_channels});
    // The kernel never writes to the padding, so it stays 0 for all channel blocks.
    std::fill_n(staged, staged_elements * interleaved_channels, 0.0f);
    for (size_t block = channel_blocks.begin; block < channel_blocks.end; ++block) {
      const size_t image = block / channel_blocks_per_image();
      const size_t first_channel = block % channel_blocks_per_image() * interleaved_channels;
      convolve_channels(image, first_channel, staged, kernel_scratch, converted_planes);
    }
  }

  // Planes with contiguous fp32 elements, one for each channel.
  struct fp32_planes {
    float* data;
    ptrdiff_t stride;
  };

  // Computes up to 16 adjacent output channels. If the output isn't fp32, computes the results in `converted_planes`,
  // and converts them at the end. The input may use the same buffer, since the kernel copies it to `staged` first.
  void convolve_channels(size_t image, size_t first_channel, float* staged, float* kernel_scratch,
                         float* converted_planes) const {
    const size_t channel_count = std::min(interleaved_channels, conv_.all_output_channels() - first_channel);
    const size_t plane_size = windows_.size();
    const fp32_planes input = read_input_planes(image, first_channel, channel_count, converted_planes);
    void* const results = conv_.output.element_ptr(image, first_channel);
    if (conv_.output.type == VELTDataTypeFloat32) {
      const fp32_planes output = {.data = static_cast<float*>(results), .stride = conv_.output.channel_stride};
      convolve_planes(first_channel, channel_count, input, output, staged, kernel_scratch);
    } else {
      const fp32_planes output = {.data = converted_planes, .stride = static_cast<ptrdiff_t>(plane_size)};
      convolve_planes(first_channel, channel_count, input, output, staged, kernel_scratch);
      // The "rows" of this view are the planes of the channels.
      write_fp32_rows(from_fp32_, converted_planes, plane_size,
                      {.data = results,
                       .row_stride = conv_.output.channel_stride,
                       .row_count = channel_count,
                       .row_length = plane_size});
    }
    apply_normalization(conv_, first_channel, results, plane_size, channel_count);
  }

  // Returns the input planes of some output channels: in place, or converted copies in `converted_planes`. Each group
  // has a single input channel.
  fp32_planes read_input_planes(size_t image, size_t first_channel, size_t channel_count,
                                float* converted_planes) const {
    const size_t first_input = first_channel / conv_.output_channels, plane_size = element_offsets_.size();
    void* const input = conv_.input.element_ptr(image, first_input);
    if (conv_.input.type == VELTDataTypeFloat32)
      return {.data = static_cast<float*>(input), .stride = conv_.input.channel_stride};
    const size_t last_input = (first_channel + channel_count - 1) / conv_.output_channels;
    // The "rows" of this view are the planes of the channels.
    const row_view planes = {.data = input,
                             .row_stride = conv_.input.channel_stride,
                             .row_count = last_input - first_input + 1,
                             .row_length = plane_size};
    read_rows_as_fp32(to_fp32_, planes, converted_planes, plane_size);
    return {.data = converted_planes, .stride = static_cast<ptrdiff_t>(plane_size)};
  }

  // Computes fp32 results, including bias and activation. Each group has one input plane, and conv_.output_channels
  // output channels that use it. `input` begins with the plane that output channel `first_channel` uses. With two
  // output channels per group, for example, the output channels 16, 17 and 18 use the planes 0, 0 and 1 of `input`.
  void convolve_planes(size_t first_channel, size_t channel_count, const fp32_planes& input, const fp32_planes& output,
                       float* staged, float* kernel_scratch) const {
    const float* channel_inputs[interleaved_channels];
    float initial_sums[interleaved_channels] = {}, final_biases[interleaved_channels] = {};
    for (size_t c = 0; c < interleaved_channels; ++c) {
      const size_t channel = first_channel + std::min(c, channel_count - 1);   // unused lanes repeat the last channel
      const size_t group = channel / conv_.output_channels, first_group = first_channel / conv_.output_channels;
      const size_t input_index = group - first_group;
      channel_inputs[c] = input.data + static_cast<ptrdiff_t>(input_index) * input.stride;
      // At most one of these is the bias, depending on conv_.initial_sum. The other one changes nothing.
      initial_sums[c] = channel_initial_sum(conv_, channel);
      final_biases[c] = final_bias(conv_, channel);
    }
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    // Products with padding are 0 if the weights are finite, which the kernel checks before it skips padding. Adding 0
    // would only change a sum of -0, which a sum that starts with 0 never is.
    const bool can_skip_padding = conv_.initial_sum == sum_start::zero;
    const bool has_padded_rows = conv_.y_axis.padding_before > 0 || padding_after(conv_.y_axis) > 0;
    kernels_.convolve({.channel_count = channel_count,
                       .in = channel_inputs,
                       .out = output.data,
                       .out_channel_stride = output.stride,
                       .weights = conv_.weights + first_channel * conv_.tap_count(),
                       .has_flipped_weights = conv_.has_transposed_weights,
                       .y_axis = conv_.y_axis,
                       .x_axis = conv_.x_axis,
                       .element_offsets = element_offsets_,
                       .windows = windows_,
                       .row_stride = staged_length(conv_.x_axis) * static_cast<ptrdiff_t>(interleaved_channels),
                       .initial_sums = initial_sums,
                       .final_biases = final_biases,
                       .skips_padding = can_skip_padding && has_padded_rows,
                       .is_clamped = activation.is_clamped,
                       .max_value = activation.max_value,
                       .staged = staged,
                       .scratch = kernel_scratch});
    // The kernel has added the biases, but can only clamp the results. Other activations are applied here.
    if (activation.is_supported) return;
    for (size_t c = 0; c < channel_count; ++c) {
      float* const plane = output.data + static_cast<ptrdiff_t>(c) * output.stride;
      apply_bias_and_activation(plane, conv_.activation, windows_.size(), no_bias);
    }
  }

  const convolution& conv_;
  const interleaved_kernels& kernels_ = select_kernels_for_cpu(interleaved_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  call_vector<int32_t> element_offsets_;
  call_vector<staged_window> windows_;
};

bool has_small_contiguous_planes(const convolution& conv) {
  const auto is_contiguous = [](const image_planes& planes, int64_t height, int64_t width) {
    return planes.column_stride == 1 && (height == 1 || planes.row_stride == width);
  };
  if (conv.input_channels != 1 || !is_contiguous(conv.input, conv.y_axis.in_size, conv.x_axis.in_size) ||
      !is_contiguous(conv.output, conv.y_axis.out_size, conv.x_axis.out_size))
    return false;
  const double staged_elements =
      static_cast<double>(staged_length(conv.y_axis)) * static_cast<double>(staged_length(conv.x_axis));
  return staged_elements * interleaved_channels <= max_staged_floats;
}

// Returns the number of channel blocks whose time counts. A thread computes blocks of 16 channels, so threads are idle
// if there are few blocks: then each thread that could be useful counts as a block.
float count_channel_blocks(const convolution& conv, const layer_size& size) {
  const auto channel_blocks =
      static_cast<float>(conv.images * ceil_div(conv.all_output_channels(), interleaved_channels));
  const float useful_tasks = size.images_times_groups * size.output_channels * size.output_positions *
                             size.weights_per_output / (2 * min_task_channel_macs);
  if (useful_tasks <= channel_blocks) return channel_blocks;
  const auto threads = static_cast<float>(available_threads(resolve_thread_count(conv.threads)));
  return std::max(channel_blocks, std::min(useful_tasks, threads));
}

// Returns the estimated time in nanoseconds, as if one thread computed all blocks of 16 channels.
float estimate_interleaved_time(const convolution& conv, const layer_size& size) {
  // Times in nanoseconds for a block, measured with AVX-512: for copying an input element, for a product, ...
  constexpr float element_copy_time = 2.2f, mac_time = 0.26f, result_write_time = 5.4f, weight_copy_time = 1.4f;
  constexpr float block_overhead = 72, conversion_time_per_element = 0.9f, layer_time = 300;
  // Kernel rows in the padding take no time if they are skipped.
  const bool skips_padding = conv.initial_sum == sum_start::zero && is_mostly_padding(conv);
  const float row_fraction = skips_padding ? estimate_non_padding_tap_fraction(conv.y_axis) : 1;
  const auto elements = static_cast<float>(conv.y_axis.in_size * conv.x_axis.in_size);
  const float block_time =
      element_copy_time * elements +
      size.output_positions * (mac_time * row_fraction * size.weights_per_output + result_write_time) +
      weight_copy_time * size.weights_per_output + block_overhead;
  // Planes that exceed L1 are loaded again for every few results. The formula was fitted to measurements: a block takes
  // longer by a time for each input element, and by a time for each load of a result. A result has a load for each tap,
  // and 7 more for each kernel row.
  constexpr int64_t max_cached_elements = 768;           // maximum elements of a copied plane that stays in L1
  constexpr float uncached_element_time = 2.1f, uncached_load_time = 0.05f;
  constexpr int64_t loads_per_kernel_row = 7;
  const bool exceeds_cache = staged_length(conv.y_axis) * staged_length(conv.x_axis) > max_cached_elements;
  const int64_t loads_per_result = conv.y_axis.window_size * (conv.x_axis.window_size + loads_per_kernel_row);
  const float load_count = size.output_positions * row_fraction * static_cast<float>(loads_per_result);
  const float cache_miss_time =
      exceeds_cache ? uncached_element_time * elements + uncached_load_time * load_count : 0;
  const bool needs_conversion = conv.input.type != VELTDataTypeFloat32;
  const float conversion_time =
      needs_conversion ? conversion_time_per_element * (elements + size.output_positions) : 0;
  // Before the first block, the offsets of all elements and windows are listed, in about a nanosecond each.
  return select_kernels_for_cpu(interleaved_table).slowdown * count_channel_blocks(conv, size) *
             (block_time + cache_miss_time + conversion_time) +
         elements + size.output_positions + layer_time;
}

}  // namespace

constexpr convolution_algorithm interleaved = {
    .name = "interleaved",
    .compute = construct_and_run<interleaved_convolution>,
    .traits = supports_initial_bias | supports_transposed_weights | applies_normalization,
    .estimate_time = estimate_interleaved_time,
    .supports_shape = has_small_contiguous_planes};

}  // namespace velt
