// Convolutions whose input has a large dilation along the rows, such as layers that synthesize a signal from spectra.
// The results between two input elements use the same elements and adjacent taps, so these results fill the SIMD lanes.
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "platform/parallel.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Number of blocks that are computed at a time. A block consists of the results that use the same input elements.
constexpr size_t blocks_at_once = 48;

class dilated_row_convolution {
 public:
  explicit dilated_row_convolution(const convolution& conv)
      : conv_(conv), window_width_(static_cast<size_t>(conv.x_axis.window_size)),
        dilation_(static_cast<size_t>(conv.input_column_dilation)),
        first_block_(-(conv.x_axis.padding_before / conv.input_column_dilation)),
        block_count_(static_cast<size_t>(last_block() - first_block_ + 1)),
        staged_elements_per_channel_(std::min(block_count_, blocks_at_once) + (window_width_ - 1) / dilation_) {
    // If the kernel size isn't a multiple of the dilation, some results of each block have one more tap than the
    // others.
    const size_t taps_per_phase = window_width_ / dilation_, longer_phase_count = window_width_ % dilation_,
                 longer_phases_end = conv.has_transposed_weights ? dilation_ : longer_phase_count;
    if (longer_phase_count)
      add_phase_group({longer_phases_end - longer_phase_count, longer_phases_end}, taps_per_phase + 1);
    add_phase_group(
        conv.has_transposed_weights ? range{0, dilation_ - longer_phase_count} : range{longer_phase_count, dilation_},
        taps_per_phase);
  }

  void run() const {
    const auto row_count = static_cast<size_t>(conv_.y_axis.out_size);
    const size_t chunks_per_row = (block_count_ + blocks_at_once - 1) / blocks_at_once,
                 channels = conv_.groups * conv_.output_channels,
                 macs = conv_.input_channels * window_width_ * block_count_ * row_count * channels * conv_.images;
    parallel_apply(conv_.images * channels * row_count * chunks_per_row, macs < 1 << 18 ? 1 : conv_.threads,
                   [&](size_t i, size_t) {
                     const size_t row_index = i / chunks_per_row, plane = row_index / row_count;
                     compute_blocks(plane / channels, plane % channels, row_index % row_count,
                                    i % chunks_per_row * blocks_at_once);
                   });
  }

 private:
  struct phase_group { range phases; std::vector<mac_offsets> mac_list; };

  // Adds a group of phases that have the same number of taps, and lists the multiply-accumulates of a phase.
  void add_phase_group(range phases, size_t taps_per_phase) {
    std::vector<mac_offsets>& mac_list = phase_groups_.emplace_back(phases).mac_list;
    convolution phase_conv = conv_;
    phase_conv.x_axis.window_size = static_cast<int64_t>(taps_per_phase);
    for_each_weight(phase_conv, conv_.accumulation, [&](size_t c, size_t, size_t tap_in_phase) {
      const size_t weight_offset = conv_.has_transposed_weights ? (c * conv_.output_channels + 1) * window_width_ -
                                                                      (tap_in_phase + 1) * dilation_
                                                                : c * window_width_ + tap_in_phase * dilation_;
      mac_list.push_back(
          {static_cast<int32_t>(weight_offset), static_cast<int32_t>(c * staged_elements_per_channel_ + tap_in_phase)});
    });
    mac_list.insert(mac_list.end(), mac_prefetch_distance, mac_offsets(mac_list.back()));
  }

  // Returns the index of the last block. Block b ends with the result whose first tap is at input element b, which is
  // result padding_before + b * dilation.
  int64_t last_block() const {
    const int64_t last_output = conv_.x_axis.out_size - 1 - conv_.x_axis.padding_before;
    return last_output < 0 ? last_output / conv_.input_column_dilation
                           : (last_output + conv_.input_column_dilation - 1) / conv_.input_column_dilation;
  }

  void compute_blocks(size_t image, size_t channel, size_t row, size_t chunk_begin) const {
    const size_t block_count = std::min(blocks_at_once, block_count_ - chunk_begin),
                 group = channel / conv_.output_channels;
    auto* const staged = static_cast<float*>(thread_scratch(
        (conv_.input_channels * staged_elements_per_channel_ + block_count * dilation_) * sizeof(float)));
    float* const sums = staged + conv_.input_channels * staged_elements_per_channel_;
    stage_input(image, group, row, first_block_ + static_cast<int64_t>(chunk_begin), staged);
    const size_t first_kernel = conv_.has_transposed_weights ? group * conv_.input_channels * conv_.output_channels +
                                                                   channel % conv_.output_channels
                                                             : channel * conv_.input_channels;
    const float* window_ptrs[blocks_at_once];
    for (size_t i = 0; i < block_count; ++i)
      window_ptrs[i] = staged + (conv_.has_transposed_weights ? i : block_count - 1 - i);
    const float initial_sum = channel_initial_sum(conv_, channel);
    for (const auto& [phases, mac_list] : phase_groups_)
      for (size_t phase = phases.begin; phase < phases.end; phase += panel_width) {
        // If the number of results isn't a multiple of panel_width, the last vectors overlap the previous ones.
        const size_t first_phase = std::min(phase, phases.end - panel_width);
        for (size_t i = 0; conv_.initial_sum != sum_start::zero && i < block_count; ++i)
          std::fill_n(sums + i * dilation_ + first_phase, panel_width, initial_sum);
        kernels_.add_outer_products({.vectors = conv_.weights + first_kernel * window_width_ + first_phase,
                                     .scalars = window_ptrs,
                                     .column_count = block_count,
                                     .mac_list = mac_list.data(),
                                     .mac_count = mac_list.size() - mac_prefetch_distance,
                                     .sums = sums + first_phase,
                                     .accumulate = conv_.initial_sum != sum_start::zero,
                                     .column_stride = dilation_});
      }
    write_results(image, channel, row, chunk_begin, block_count, sums);
  }

  // Copies the input elements that some blocks of results use, as [input channel][element].
  void stage_input(size_t image, size_t group, size_t row, int64_t first_element, float* out) const {
    const int64_t input_length = undilated_length(conv_.x_axis, conv_.input_column_dilation),
                  end_element = first_element + static_cast<int64_t>(staged_elements_per_channel_),
                  first_input = std::clamp<int64_t>(first_element, 0, input_length);
    const auto input_count = static_cast<size_t>(std::clamp(end_element, first_input, input_length) - first_input);
    std::fill_n(out, conv_.input_channels * staged_elements_per_channel_, 0.0f);
    for (size_t c = 0; input_count && c < conv_.input_channels; ++c)
      read_rows_as_fp32(
          to_fp32_,
          {conv_.input.element_ptr(image, group * conv_.input_channels + c, row, static_cast<size_t>(first_input)), 0,
           conv_.input.column_stride, 1, input_count},
          out + c * staged_elements_per_channel_ + (first_input - first_element), 0);
  }

  // Applies bias and activation, and stores the results of some blocks. A block has the results that use the same input
  // elements. `sums` is in the order of the taps. This is the reverse order of the results, unless the weights are
  // reversed.
  void write_results(size_t image, size_t channel, size_t row, size_t chunk_begin, size_t block_count,
                     float* sums) const {
    const int64_t end_position = conv_.x_axis.padding_before +
                                 (first_block_ + static_cast<int64_t>(chunk_begin + block_count) - 1) *
                                     conv_.input_column_dilation +
                                 1,
                  first_position = end_position - static_cast<int64_t>(block_count * dilation_),
                  first_output = std::max<int64_t>(first_position, 0),
                  end_output = std::min(end_position, conv_.x_axis.out_size);
    const auto result_count = static_cast<size_t>(end_output - first_output);
    float* const results =
        sums + (conv_.has_transposed_weights ? first_output - first_position : end_position - end_output);
    apply_bias_and_activation(VELTDataTypeFloat32, results, results, conv_.activation, result_count,
                              final_bias(conv_, channel));
    void* const out = conv_.output.element_ptr(
        image, channel, row, static_cast<size_t>(conv_.has_transposed_weights ? first_output : end_output - 1));
    write_fp32_rows(from_fp32_, results, 0,
                    {out, 0, conv_.has_transposed_weights ? conv_.output.column_stride : -conv_.output.column_stride, 1,
                     result_count});
    apply_normalization(conv_, channel,
                        conv_.output.element_ptr(image, channel, row, static_cast<size_t>(first_output)), result_count);
  }

  const convolution& conv_;
  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const size_t window_width_, dilation_;
  const int64_t first_block_;
  const size_t block_count_, staged_elements_per_channel_;
  std::vector<phase_group> phase_groups_;
};

// Whether the results between two input elements fill the SIMD lanes. If some of these results have one more tap than
// the others, both groups have to fill the lanes.
bool has_large_dilation(const convolution& conv) {
  constexpr int64_t min_dilation = panel_width;
  const int64_t dilation = conv.input_column_dilation, remainder = conv.x_axis.window_size % dilation;
  return dilation >= min_dilation &&
         (remainder == 0 || (remainder >= min_dilation && dilation - remainder >= min_dilation)) &&
         conv.x_axis.window_size >= dilation && conv.x_axis.dilation == 1 && conv.x_axis.padding_before >= 0 &&
         conv.input_row_dilation == 1 && conv.y_axis.window_size == 1 && conv.y_axis.padding_before == 0 &&
         conv.y_axis.out_size <= conv.y_axis.in_size;
}

float estimate_large_dilation_time(const convolution& conv, const layer_size& size) {
  const float taps = size.weights_per_output / static_cast<float>(conv.input_column_dilation);
  return size.images_times_groups * size.output_channels * size.output_positions * (0.03f * taps + 0.2f) + 300;
}

}  // namespace

constexpr convolution_algorithm large_input_dilation{
    "long steps", construct_and_run<dilated_row_convolution>,
    supports_input_dilation | supports_initial_bias | supports_transposed_weights | applies_normalization,
    estimate_large_dilation_time, has_large_dilation};

}  // namespace velt
