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

// Blocks that are computed together. A block consists of the results that use the same input elements.
constexpr size_t blocks_at_once = 48;

class dilated_row_convolution {
 public:
  explicit dilated_row_convolution(const convolution& conv)
      : conv_(conv), window_width_(static_cast<size_t>(conv.columns.window)),
        dilation_(static_cast<size_t>(conv.input_column_dilation)),
        first_block_(-(conv.columns.padding_before / conv.input_column_dilation)),
        block_count_(static_cast<size_t>(last_block() - first_block_ + 1)),
        staged_length_(std::min(block_count_, blocks_at_once) + (window_width_ - 1) / dilation_) {
    // If the kernel size isn't a multiple of the dilation, some results of each block have one more tap than the
    // others.
    const size_t taps = window_width_ / dilation_, remainder = window_width_ % dilation_,
                 end = conv.has_transposed_weights ? dilation_ : remainder;
    if (remainder) list_terms({end - remainder, end}, taps + 1);
    list_terms(conv.has_transposed_weights ? range{0, dilation_ - remainder} : range{remainder, dilation_}, taps);
  }

  void run() const {
    const auto rows = static_cast<size_t>(conv_.rows.out);
    const size_t chunks_per_row = (block_count_ + blocks_at_once - 1) / blocks_at_once,
                 channels = conv_.groups * conv_.outputs,
                 macs = conv_.inputs * window_width_ * block_count_ * rows * channels * conv_.images;
    parallel_apply(conv_.images * channels * rows * chunks_per_row, macs < 1 << 18 ? 1 : conv_.threads,
                   [&](size_t i, size_t) {
                     const size_t row = i / chunks_per_row, plane = row / rows;
                     compute_blocks(plane / channels, plane % channels, row % rows,
                                    i % chunks_per_row * blocks_at_once);
                   });
  }

 private:
  struct lane_group { range lanes; std::vector<term> terms; };

  void list_terms(range lanes, size_t taps) {
    std::vector<term>& terms = lane_groups_.emplace_back(lanes).terms;
    convolution tap_conv = conv_;
    tap_conv.columns.window = static_cast<int64_t>(taps);
    for_each_term(tap_conv, conv_.order, [&](size_t c, size_t, size_t tap) {
      const size_t weight_offset = conv_.has_transposed_weights
                                       ? (c * conv_.outputs + 1) * window_width_ - (tap + 1) * dilation_
                                       : c * window_width_ + tap * dilation_;
      terms.push_back({static_cast<int32_t>(weight_offset), static_cast<int32_t>(c * staged_length_ + tap)});
    });
    terms.insert(terms.end(), term_prefetch_distance, term(terms.back()));
  }

  // Returns the index of the last block. Block b ends with the result whose first tap is at input element b, which is
  // result `before` + b * dilation.
  int64_t last_block() const {
    const int64_t last = conv_.columns.out - 1 - conv_.columns.padding_before;
    return last < 0 ? last / conv_.input_column_dilation
                    : (last + conv_.input_column_dilation - 1) / conv_.input_column_dilation;
  }

  void compute_blocks(size_t image, size_t channel, size_t y, size_t first_block) const {
    const size_t block_count = std::min(blocks_at_once, block_count_ - first_block), group = channel / conv_.outputs;
    auto* const staged =
        static_cast<float*>(thread_scratch((conv_.inputs * staged_length_ + block_count * dilation_) * sizeof(float)));
    float* const sums = staged + conv_.inputs * staged_length_;
    stage_input(image, group, y, first_block_ + static_cast<int64_t>(first_block), staged);
    const size_t first_kernel = conv_.has_transposed_weights
                                    ? group * conv_.inputs * conv_.outputs + channel % conv_.outputs
                                    : channel * conv_.inputs;
    const float* window_ptrs[blocks_at_once];
    for (size_t i = 0; i < block_count; ++i)
      window_ptrs[i] = staged + (conv_.has_transposed_weights ? i : block_count - 1 - i);
    const float initial = initial_value(conv_, channel);
    for (const auto& [lanes, terms] : lane_groups_)
      for (size_t lane = lanes.begin; lane < lanes.end; lane += panel_width) {
        // The last panel of lanes overlaps the previous one.
        const size_t first_lane = std::min(lane, lanes.end - panel_width);
        for (size_t i = 0; conv_.start != sum_start::zero && i < block_count; ++i)
          std::fill_n(sums + i * dilation_ + first_lane, panel_width, initial);
        kernels_.add_outer_products({.vectors = conv_.weights + first_kernel * window_width_ + first_lane,
                                     .scalars = window_ptrs,
                                     .columns = block_count,
                                     .terms = terms.data(),
                                     .term_count = terms.size() - term_prefetch_distance,
                                     .sums = sums + first_lane,
                                     .accumulate = conv_.start != sum_start::zero,
                                     .column_stride = dilation_});
      }
    write_results(image, channel, y, first_block, block_count, sums);
  }

  // Stages the input elements of some blocks as [input channel][element].
  void stage_input(size_t image, size_t group, size_t y, int64_t first_element, float* out) const {
    const int64_t input_length = undilated_length(conv_.columns, conv_.input_column_dilation),
                  end = first_element + static_cast<int64_t>(staged_length_),
                  begin = std::clamp<int64_t>(first_element, 0, input_length);
    const auto length = static_cast<size_t>(std::clamp(end, begin, input_length) - begin);
    std::fill_n(out, conv_.inputs * staged_length_, 0.0f);
    for (size_t c = 0; length && c < conv_.inputs; ++c)
      read_rows_as_fp32(to_fp32_,
                        {conv_.input.element_ptr(image, group * conv_.inputs + c, y, static_cast<size_t>(begin)), 0,
                         conv_.input.column_stride, 1, length},
                        out + c * staged_length_ + (begin - first_element), 0);
  }

  // Applies bias and activation, and stores the results of some blocks. The sums are in the order of the taps, which is
  // the reverse order of the results, unless the weights are reversed.
  void write_results(size_t image, size_t channel, size_t y, size_t first_block, size_t block_count,
                     float* sums) const {
    const int64_t end = conv_.columns.padding_before +
                        (first_block_ + static_cast<int64_t>(first_block + block_count) - 1) *
                            conv_.input_column_dilation +
                        1,
                  block_begin = end - static_cast<int64_t>(block_count * dilation_),
                  begin = std::max<int64_t>(block_begin, 0), end_inside = std::min(end, conv_.columns.out);
    const auto length = static_cast<size_t>(end_inside - begin);
    float* const results = sums + (conv_.has_transposed_weights ? begin - block_begin : end - end_inside);
    apply_bias_and_activation(VELTDataTypeFloat32, results, results, conv_.activation, length,
                              final_bias(conv_, channel));
    void* const out = conv_.output.element_ptr(
        image, channel, y, static_cast<size_t>(conv_.has_transposed_weights ? begin : end_inside - 1));
    write_fp32_rows(
        from_fp32_, results, 0,
        {out, 0, conv_.has_transposed_weights ? conv_.output.column_stride : -conv_.output.column_stride, 1, length});
    apply_normalization(conv_, channel, conv_.output.element_ptr(image, channel, y, static_cast<size_t>(begin)),
                        length);
  }

  const convolution& conv_;
  const convolution_kernels& kernels_ = for_this_processor(convolution_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const size_t window_width_, dilation_;
  const int64_t first_block_;
  const size_t block_count_, staged_length_;  // staged_length_: staged elements of each input channel
  std::vector<lane_group> lane_groups_;
};

// Whether the results of a block fill panels of lanes, both the results with one more tap and the others.
bool has_large_dilation(const convolution& conv) {
  constexpr int64_t min_dilation = panel_width;
  const int64_t dilation = conv.input_column_dilation, remainder = conv.columns.window % dilation;
  return dilation >= min_dilation &&
         (remainder == 0 || (remainder >= min_dilation && dilation - remainder >= min_dilation)) &&
         conv.columns.window >= dilation && conv.columns.dilation == 1 && conv.columns.padding_before >= 0 &&
         conv.input_row_dilation == 1 && conv.rows.window == 1 && conv.rows.padding_before == 0 &&
         conv.rows.out <= conv.rows.in;
}

float large_dilation_time(const convolution& conv, const layer_size& size) {
  const float taps = size.weights / static_cast<float>(conv.input_column_dilation);
  return size.image_groups * size.outputs * size.positions * (0.03f * taps + 0.2f) + 300;
}

}  // namespace

constexpr convolution_algorithm large_input_dilation{
    "long steps", construct_and_run<dilated_row_convolution>,
    supports_input_dilation | supports_initial_bias | supports_transposed_weights | applies_normalization,
    large_dilation_time, has_large_dilation};

}  // namespace velt
