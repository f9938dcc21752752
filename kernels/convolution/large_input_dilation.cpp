// Convolutions whose input has a large dilation along the rows, such as layers that synthesize a signal from spectra.
// The results between two input elements use the same elements and adjacent taps, so these results fill the SIMD lanes.
#include "foundation/checked.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <utility>

namespace velt {
namespace {

// Number of blocks that are computed at a time. A block consists of the results that use the same input elements.
constexpr size_t blocks_at_once = 48;

// A block has as many results as the dilation. All of them use the same input elements, but other taps. The results of
// a block are numbered so that adjacent results have adjacent weights in memory. This number is called the phase. So
// the kernel multiplies an input element by 32 adjacent weights, and adds the products to 32 adjacent phases.
//
// With a dilation of 3 and 5 taps, for example, the results of a block use the taps:
//   left result: 2    middle result: 1 4    right result: 0 3
// So phases are numbered from right to left, beginning with tap 0. Transposed weights have their taps in reverse order
// in memory, so phases are numbered from left to right.
class dilated_row_convolution {
 public:
  // Finds the blocks of a row, and lists the products of a result. Block b has the `dilation` results whose first input
  // element is element b, and ends with output column padding_before + b * dilation. So the first block with an output
  // is -(padding_before / dilation). n adjacent blocks use n + (window_width - 1) / dilation input elements.
  explicit dilated_row_convolution(const convolution& conv)
      : conv_(conv), window_width_(conv.kernel_width()), dilation_(static_cast<size_t>(conv.input_column_dilation)),
        first_block_(-(conv.x_axis.padding_before / conv.input_column_dilation)),
        block_count_(static_cast<size_t>(last_block() - first_block_ + 1)),
        staged_elements_per_channel_(std::min(block_count_, blocks_at_once) + (window_width_ - 1) / dilation_) {
    // With a dilation of 3 and 5 taps, for example, the results of a block use the taps 2, 1 4 and 0 3, from left to
    // right. So those at the right can have one more tap. Phase i is the result that begins with tap i, so the longer
    // phases come first. Transposed weights have their taps in reverse order, so their phases are numbered from left to
    // right, and the longer ones come last.
    const size_t taps_per_phase = window_width_ / dilation_, longer_phase_count = window_width_ % dilation_;
    if (conv.has_transposed_weights) {
      const size_t first_longer_phase = dilation_ - longer_phase_count;
      add_phase_group({first_longer_phase, dilation_}, taps_per_phase + 1);
      add_phase_group({0, first_longer_phase}, taps_per_phase);
    } else {
      add_phase_group({0, longer_phase_count}, taps_per_phase + 1);
      add_phase_group({longer_phase_count, dilation_}, taps_per_phase);
    }
  }

  // Computes up to blocks_at_once blocks of an output row in each task. Block b has the results whose first input
  // element is element b. The first block of a row is first_block_, which can be in the padding.
  void run() const {
    constexpr size_t min_parallel_macs = size_t{1} << 18;
    const size_t height = conv_.output_height(), channels = conv_.all_output_channels();
    const size_t chunks_per_row = ceil_div(block_count_, blocks_at_once);
    const size_t row_count = conv_.images * channels * height;
    const size_t macs = conv_.input_channels * window_width_ * block_count_ * row_count;
    const size_t threads = macs < min_parallel_macs ? 1 : conv_.threads;
    parallel_apply(row_count * chunks_per_row, threads, [&](size_t i, size_t) {
      const auto [image, channel, row, chunk] = unravel_index(i, {conv_.images, channels, height, chunks_per_row});
      const range blocks = fixed_size_chunk(block_count_, chunk, blocks_at_once);
      compute_blocks({.image = image,
                      .channel = channel,
                      .row = row,
                      .first_block = first_block_ + static_cast<int64_t>(blocks.begin),
                      .block_count = blocks.size()});
    });
  }

 private:
  struct phase_group { range phases; call_vector<mac_offsets> mac_list; };

  // Adds a group of phases (results of a block) that have the same number of taps. Lists the multiply-accumulates of a
  // result: each multiplies an input element (the scalar) by the adjacent weights of adjacent phases (the vector). The
  // listed weight offsets are those of phase 0, even if it isn't in the group: compute_blocks adds the phase.
  void add_phase_group(range phases, size_t taps_per_phase) {
    if (phases.begin == phases.end) return;
    phase_group group = {.phases = phases, .mac_list = {}};
    convolution phase_conv = conv_;
    phase_conv.x_axis.window_size = static_cast<int64_t>(taps_per_phase);
    for_each_weight(phase_conv, conv_.accumulation, [&](size_t c, size_t /*kernel_row*/, size_t tap_in_phase) {
      const size_t input_offset = c * staged_elements_per_channel_ + tap_in_phase;
      group.mac_list.push_back({.vector_offset = static_cast<int32_t>(weight_offset(c, tap_in_phase)),
                                .scalar_offset = static_cast<int32_t>(input_offset)});
    });
    pad_for_prefetching(group.mac_list);
    phase_groups_.push_back(std::move(group));
  }

  // Returns the offset of the weights that all phases use for an input element. Transposed weights have their taps in
  // reverse order, so they begin with the last tap.
  size_t weight_offset(size_t c, size_t tap_in_phase) const {
    if (!conv_.has_transposed_weights) return c * window_width_ + tap_in_phase * dilation_;
    const size_t kernel_end = (c * conv_.output_channels + 1) * window_width_;
    return kernel_end - (tap_in_phase + 1) * dilation_;
  }

  // Returns the index of the last block. Block b ends with result padding_before + b * dilation.
  int64_t last_block() const {
    return ceil_div(conv_.x_axis.out_size - 1 - conv_.x_axis.padding_before, conv_.input_column_dilation);
  }

  // Some blocks of an output row. A block has the results that use the same input elements.
  struct row_blocks {
    size_t image, channel, row;          // channel: an output channel, counted over all groups
    int64_t first_block;                 // also the index of its first input element; negative in the left padding
    size_t block_count;
  };

  // Computes some blocks of an output row. A block has the `dilation_` results that use the same input elements, but
  // other taps: the last result multiplies the first element by tap 0, the result before it by tap 1, and so on. These
  // results are the phases, numbered in the order of their weights in memory. So the kernel multiplies an input element
  // by 32 adjacent weights, and adds the products to 32 adjacent phases of its block. It does this for all blocks
  // before the next 32 phases. phase_groups_ has the phases with the same number of taps, and the list of their
  // multiply-accumulates.
  void compute_blocks(const row_blocks& blocks) const {
    const size_t block_count = blocks.block_count;
    const auto [staged, sums] =
        scratch_arrays({conv_.input_channels * staged_elements_per_channel_, block_count * dilation_});
    stage_input(blocks, staged);
    // `sums` has the results in the order of their weights in memory. This is from right to left, so `sums` begins with
    // the last block. Transposed weights have their taps in reverse order, so it is from left to right.
    const float* window_ptrs[blocks_at_once];
    for (size_t i = 0; i < block_count; ++i)
      window_ptrs[i] = staged + (conv_.has_transposed_weights ? i : block_count - 1 - i);
    const float* const weights = first_kernel(blocks.channel);
    const float initial_sum = channel_initial_sum(conv_, blocks.channel);
    for (const auto& [phases, mac_list] : phase_groups_)
      for (size_t phase = phases.begin; phase < phases.end; phase += panel_width) {
        // If the number of phases isn't a multiple of panel_width, the last vectors overlap the previous ones. There
        // are at least panel_width phases: see has_large_dilation.
        const size_t first_phase = std::min(phase, phases.end - panel_width);
        const bool starts_with_bias = conv_.initial_sum != sum_start::zero;
        if (starts_with_bias)
          for (size_t i = 0; i < block_count; ++i)
            std::fill_n(sums + i * dilation_ + first_phase, panel_width, initial_sum);
        kernels_.add_outer_products({.vectors = weights + first_phase,
                                     .scalars = window_ptrs,
                                     .column_count = block_count,
                                     .mac_list = mac_list.data(),
                                     .mac_count = mac_list.size() - mac_prefetch_distance,
                                     .sums = sums + first_phase,
                                     .accumulate = starts_with_bias,
                                     .column_stride = dilation_});
      }
    write_results(blocks, sums);
  }

  // Returns the weights between the first input channel of a group and an output channel.
  const float* first_kernel(size_t channel) const {
    if (!conv_.has_transposed_weights) return conv_.weights + channel * conv_.input_channels * window_width_;
    const size_t group = channel / conv_.output_channels, output_channel = channel % conv_.output_channels;
    const size_t kernel_index = group * conv_.input_channels * conv_.output_channels + output_channel;
    return conv_.weights + kernel_index * window_width_;
  }

  // Copies the input elements that some blocks of results use, as [input channel][element]. Block b uses the elements
  // from b on.
  void stage_input(const row_blocks& blocks, float* out) const {
    const int64_t input_length = undilated_length(conv_.x_axis, conv_.input_column_dilation);
    const int64_t first_element = blocks.first_block;
    const int64_t end_element = first_element + static_cast<int64_t>(staged_elements_per_channel_);
    const int64_t first_input = std::clamp<int64_t>(first_element, 0, input_length);
    const int64_t end_input = std::clamp(end_element, first_input, input_length);
    std::fill_n(out, conv_.input_channels * staged_elements_per_channel_, 0.0f);
    if (first_input == end_input) return;
    const size_t first_channel = blocks.channel / conv_.output_channels * conv_.input_channels;
    // The "rows" of this view are the input channels.
    const row_view channels = {
        .data = conv_.input.element_ptr(blocks.image, first_channel, blocks.row, static_cast<size_t>(first_input)),
        .row_stride = conv_.input.channel_stride,
        .column_stride = conv_.input.column_stride,
        .row_count = conv_.input_channels,
        .row_length = static_cast<size_t>(end_input - first_input)};
    read_rows_as_fp32(to_fp32_, channels, out + (first_input - first_element), staged_elements_per_channel_);
  }

  // Applies bias and activation, and stores the results of some blocks. `sums` has them from right to left, or from
  // left to right with transposed weights: see compute_blocks. Block b ends with output column padding_before + b *
  // dilation.
  void write_results(const row_blocks& blocks, float* sums) const {
    const auto sum_count = static_cast<int64_t>(blocks.block_count * dilation_);
    const int64_t last_block = blocks.first_block + static_cast<int64_t>(blocks.block_count) - 1;
    const int64_t end_position = conv_.x_axis.padding_before + last_block * conv_.input_column_dilation + 1;
    const int64_t first_position = end_position - sum_count;
    // The first and the last block of a row may also have positions that aren't outputs. If these are the columns -2
    // and -1, for example, the results start at sums[2] from left to right, and at sums[0] from right to left.
    const int64_t first_output = std::max<int64_t>(first_position, 0);
    const int64_t end_output = std::min(end_position, conv_.x_axis.out_size);
    const auto result_count = static_cast<size_t>(end_output - first_output);
    const bool is_left_to_right = conv_.has_transposed_weights;
    float* const results = sums + (is_left_to_right ? first_output - first_position : end_position - end_output);
    apply_bias_and_activation(results, conv_.activation, result_count, final_bias(conv_, blocks.channel));
    const auto output = [&](int64_t column) {
      return conv_.output.element_ptr(blocks.image, blocks.channel, blocks.row, static_cast<size_t>(column));
    };
    if (is_left_to_right)
      write_fp32_row(from_fp32_, results, result_count, output(first_output), conv_.output.column_stride);
    else write_fp32_row(from_fp32_, results, result_count, output(end_output - 1), -conv_.output.column_stride);
    apply_normalization(conv_, blocks.channel, output(first_output), result_count);
  }

  const convolution& conv_;
  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const size_t window_width_, dilation_;
  const int64_t first_block_;            // index of the first block: 0 or negative
  const size_t block_count_, staged_elements_per_channel_;
  call_vector<phase_group> phase_groups_;
};

// Whether the results between two input elements fill the SIMD lanes. If some of these results have one more tap than
// the others, both groups have to fill the lanes.
bool has_large_dilation(const convolution& conv) {
  const bool has_independent_rows = conv.input_row_dilation == 1 && conv.y_axis.window_size == 1 &&
                                    conv.y_axis.padding_before == 0 && conv.y_axis.out_size <= conv.y_axis.in_size;
  if (!has_independent_rows || conv.x_axis.dilation != 1 || conv.x_axis.padding_before < 0) return false;
  constexpr int64_t min_results = panel_width;
  const int64_t dilation = conv.input_column_dilation;
  if (dilation < min_results || conv.x_axis.window_size < dilation) return false;
  const int64_t longer_results = conv.x_axis.window_size % dilation, shorter_results = dilation - longer_results;
  return longer_results == 0 || (longer_results >= min_results && shorter_results >= min_results);
}

float estimate_large_dilation_time(const convolution& conv, const layer_size& size) {
  const float taps = size.weights_per_output / static_cast<float>(conv.input_column_dilation);
  return size.images_times_groups * size.output_channels * size.output_positions * (0.03f * taps + 0.2f) + 300;
}

}  // namespace

constexpr convolution_algorithm large_input_dilation = {
    .name = "long steps",
    .compute = construct_and_run<dilated_row_convolution>,
    .traits = supports_input_dilation | supports_initial_bias | supports_transposed_weights | applies_normalization,
    .estimate_time = estimate_large_dilation_time,
    .supports_shape = has_large_dilation};

}  // namespace velt
