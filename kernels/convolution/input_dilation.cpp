#include "kernels/convolution/input_dilation.h"

#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/weights.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <utility>

namespace velt {

std::vector<output_subset> split_into_phases(const window_axis& axis, int64_t input_dilation) {
  if (input_dilation == 1) return {{axis}};
  const int64_t tap_stride = input_dilation / std::gcd(input_dilation, axis.dilation);
  std::vector<output_subset> phases;
  for (int64_t first_tap = 0; first_tap < std::min(tap_stride, axis.window_size); ++first_tap) {
    const int64_t window_offset = axis.padding_before - first_tap * axis.dilation,
                  first_output = (window_offset % input_dilation + input_dilation) % input_dilation;
    if (first_output >= axis.out_size) continue;
    phases.push_back({{undilated_length(axis, input_dilation), (axis.out_size - 1 - first_output) / input_dilation + 1,
                       (axis.window_size - 1 - first_tap) / tap_stride + 1, 1,
                       axis.dilation * tap_stride / input_dilation, (window_offset - first_output) / input_dilation},
                      static_cast<size_t>(first_output),
                      static_cast<size_t>(input_dilation),
                      static_cast<size_t>(first_tap),
                      static_cast<size_t>(tap_stride)});
  }
  return phases;
}

std::vector<output_subset> group_outputs_by_valid_taps(const window_axis& axis, bool splits_by_tap) {
  std::vector<output_subset> subsets;
  for (int64_t tap = 0; tap < (splits_by_tap ? axis.window_size : 1); ++tap)
    for (int64_t output = 0; output < axis.out_size; ++output) {
      auto [first_tap, tap_count, first_input] = taps_in_input(axis, output);
      if (splits_by_tap) tap_count = first_tap <= tap && tap < first_tap + tap_count, first_tap = tap;
      if (tap_count == 0) continue;
      const auto first_tap_index = static_cast<size_t>(first_tap);
      if (!subsets.empty() && subsets.back().first_tap == first_tap_index &&
          subsets.back().axis.window_size == tap_count)
        ++subsets.back().axis.out_size;
      else
        subsets.push_back({{axis.in_size, 1, tap_count, axis.step, axis.dilation,
                            axis.padding_before - output * axis.step - first_tap * axis.dilation},
                           static_cast<size_t>(output),
                           1,
                           first_tap_index,
                           1});
    }
  return subsets;
}

namespace {

// Returns the weights that the outputs in the given subsets of rows and columns use, as [output channel][input
// channel][row][column].
std::vector<float> extract_subset_weights(const convolution& conv, const output_subset& row_subset,
                                          const output_subset& column_subset) {
  const auto height = static_cast<size_t>(conv.y_axis.window_size),
             width = static_cast<size_t>(conv.x_axis.window_size);
  std::vector<float> weights;
  weights.reserve(conv.groups * conv.output_channels * conv.input_channels *
                  static_cast<size_t>(row_subset.axis.window_size * column_subset.axis.window_size));
  for (size_t group = 0; group < conv.groups; ++group)
    for (size_t output_channel = 0; output_channel < conv.output_channels; ++output_channel)
      for (size_t input_channel = 0; input_channel < conv.input_channels; ++input_channel)
        for (size_t row = row_subset.first_tap; row < height; row += row_subset.tap_stride)
          for (size_t column = column_subset.first_tap; column < width; column += column_subset.tap_stride)
            weights.push_back(weight_at(conv, group, output_channel, input_channel, row * width + column));
  return weights;
}

// Returns the estimated time of the algorithm separate_phases. With an input dilation of n, it computes n phases, each
// of which has every n-th output. Multiplies the time of the largest phase by the number of weights relative to this
// phase. Adds the time for storing the results: results that exceed L2 are loaded again for each phase, and short rows
// have a cost per row.
float estimate_separate_phases_time(const convolution& conv, const layer_size& size) {
  constexpr float max_cached_floats = 1 << 20;
  convolution phase_conv = conv;
  float phase_count = 1;
  const auto reduce_to_phase = [&](window_axis& axis, int64_t& input_dilation) {
    phase_count *= static_cast<float>(std::min({input_dilation, axis.out_size, axis.window_size}));
    axis = {undilated_length(axis, input_dilation), (axis.out_size + input_dilation - 1) / input_dilation,
            (axis.window_size + input_dilation - 1) / input_dilation};
    input_dilation = 1;
  };
  phase_conv.output.column_stride *= conv.input_column_dilation,
      phase_conv.output.row_stride *= conv.input_row_dilation;
  reduce_to_phase(phase_conv.y_axis, phase_conv.input_row_dilation),
      reduce_to_phase(phase_conv.x_axis, phase_conv.input_column_dilation);
  phase_conv.has_transposed_weights = false;
  const layer_size phase_size(phase_conv);
  const float row_count = size.images_times_groups * size.output_channels * size.output_rows,
              result_count = size.images_times_groups * size.output_channels * size.output_positions,
              uncached_results = std::max(0.0f, result_count - max_cached_floats),
              short_row_time = conv.x_axis.out_size < int64_t{positions_per_block} ? 5 * row_count : 0,
              write_time = conv.input_column_dilation > 1
                               ? 32 * row_count + 0.2f * (result_count + phase_count * uncached_results)
                               : short_row_time;
  // The other threads wait while one thread copies the weights.
  const auto threads = static_cast<float>(resolve_thread_count(conv.threads));
  return size.weights_per_output / phase_size.weights_per_output *
             fastest_algorithm(phase_conv).estimate_time(phase_conv, phase_size) +
         300 * phase_count + write_time + 4.4f * threads * size.groups * size.output_channels * size.weights_per_output;
}

void convolve_phases_separately(const convolution& conv) {
  const std::vector<output_subset> row_phases = split_into_phases(conv.y_axis, conv.input_row_dilation),
                                   column_phases = split_into_phases(conv.x_axis, conv.input_column_dilation);
  const auto covers_all_outputs = [](const std::vector<output_subset>& phases, const window_axis& axis,
                                     int64_t input_dilation) {
    return static_cast<int64_t>(phases.size()) == std::min(input_dilation, axis.out_size);
  };
  if (!covers_all_outputs(row_phases, conv.y_axis, conv.input_row_dilation) ||
      !covers_all_outputs(column_phases, conv.x_axis, conv.input_column_dilation))
    bias_only.compute(conv);
  for (const output_subset& row_phase : row_phases)
    for (const output_subset& column_phase : column_phases) {
      const std::vector<float> weights = extract_subset_weights(conv, row_phase, column_phase);
      convolution phase_conv = conv;
      phase_conv.y_axis = row_phase.axis, phase_conv.x_axis = column_phase.axis;
      phase_conv.input_row_dilation = phase_conv.input_column_dilation = 1;
      phase_conv.output.data = conv.output.element_ptr(0, 0, row_phase.first_output, column_phase.first_output);
      phase_conv.output.row_stride *= static_cast<ptrdiff_t>(row_phase.output_stride),
          phase_conv.output.column_stride *= static_cast<ptrdiff_t>(column_phase.output_stride);
      phase_conv.weights = weights.data();
      phase_conv.has_transposed_weights = phase_conv.has_weight_panels = false, phase_conv.normalization = nullptr;
      if (convolve(phase_conv)) throw std::bad_alloc();
    }
}

// Whether the kernel size is a multiple of the input dilation n. Then all phases (sets of every n-th output) have the
// same number of taps.
bool has_equal_phases(const convolution& conv) {
  return conv.y_axis.window_size % conv.input_row_dilation == 0 &&
         conv.x_axis.window_size % conv.input_column_dilation == 0;
}

// An output axis that is split into blocks. A block has one output of each phase: the `input_dilation` outputs between
// two input elements. All outputs of a block use the same input elements if the kernel size is a multiple of the
// dilation. Otherwise, zeros are appended to the kernel.
struct phase_block_axis {
  // leading_padding: positions of the first block that precede the first output. output_count: all outputs of the
  // axis.
  size_t block_size, leading_padding, output_count;
  window_axis block_axis;

  phase_block_axis(const window_axis& axis, int64_t input_dilation)
      : block_size(static_cast<size_t>(input_dilation)), output_count(static_cast<size_t>(axis.out_size)) {
    const int64_t first_block_outputs = (axis.padding_before % input_dilation + input_dilation) % input_dilation,
                  first_block_padding = input_dilation - 1 - first_block_outputs;
    leading_padding = static_cast<size_t>(first_block_padding);
    block_axis = {undilated_length(axis, input_dilation),
                  (axis.out_size + first_block_padding - 1) / input_dilation + 1,
                  (axis.window_size + input_dilation - 1) / input_dilation,
                  1,
                  axis.dilation,
                  (axis.padding_before - first_block_outputs) / input_dilation};
  }

  // Returns which positions of the given blocks are outputs, counted from the start of the first block.
  range outputs_in_blocks(range block_range) const {
    const size_t first_position = block_range.begin * block_size;
    return {std::max(first_position, leading_padding) - first_position,
            std::min(block_range.end * block_size, leading_padding + output_count) - first_position};
  }
  // Returns the blocks in `block_range` whose position number `phase` is an output, instead of lying before the first
  // or after the last one.
  range blocks_with_output(range block_range, size_t phase) const {
    const auto count_blocks_before = [&](size_t output) { return (output + block_size - 1 - phase) / block_size; };
    return {std::max(block_range.begin, count_blocks_before(leading_padding)),
            std::min(block_range.end, count_blocks_before(leading_padding + output_count))};
  }
};

// Computes a convolution with dilated input. With a dilation of n, every n-th output belongs to the same phase, and
// uses the same taps. Computes the phases as output channels of one convolution without input dilation (block_conv_),
// and then interleaves them into rows (depth to space). Each position of block_conv_ is a block of outputs.
class phase_channel_convolution {
 public:
  explicit phase_channel_convolution(const convolution& conv)
      : conv_(conv), row_blocks_(conv.y_axis, conv.input_row_dilation),
        column_blocks_(conv.x_axis, conv.input_column_dilation), block_conv_(conv) {
    block_conv_.output_channels *= row_blocks_.block_size * column_blocks_.block_size;
    block_conv_.y_axis = row_blocks_.block_axis, block_conv_.x_axis = column_blocks_.block_axis;
    block_conv_.input_row_dilation = block_conv_.input_column_dilation = 1;
    block_conv_.has_weight_panels = true, block_conv_.normalization = nullptr;
    block_conv_.activation = {};
    block_conv_.output = make_contiguous_planes(nullptr, conv.groups * block_conv_.output_channels,
                                                block_conv_.y_axis.out_size, block_conv_.x_axis.out_size);
    algorithm_ = &fastest_algorithm(block_conv_);
    // The algorithm few_outputs computes one output channel after another. If all weights fit into L1, the weights of a
    // channel should be contiguous instead of packed in panels.
    constexpr size_t max_cached_weights = 1 << 13;
    block_conv_.has_weight_panels = algorithm_ != &few_outputs ||
                                    block_conv_.output_channels * block_conv_.weights_per_output() > max_cached_weights;
  }

  // Returns the estimated time of this algorithm: for block_conv_ (the convolution without input dilation), for
  // repacking the weights and for interleaving the results. During short copies by one thread, the other threads wait.
  // With many output channels or few positions, this algorithm has little advantage over computing the phases
  // separately, so its estimate is 15 % higher.
  float estimate_time() const {
    const layer_size size(conv_), block_conv_size(block_conv_);
    const float weight_run_count = size.weights_per_output * (size.groups + 4 / size.input_channels) *
                                   (conv_.has_weight_panels ? 2 : size.output_channels),
                output_planes =
                    size.images_times_groups * size.output_channels * static_cast<float>(row_blocks_.block_size),
                overhead = 1.2f * weight_run_count + 50 * output_planes +
                           0.19f * block_conv_size.images_times_groups * block_conv_size.output_channels *
                               block_conv_size.output_positions +
                           640,
                thread_wait_time =
                    static_cast<float>(resolve_thread_count(conv_.threads) - 1) * std::min(overhead, 2e4f),
                time = algorithm_->estimate_time(block_conv_, block_conv_size) + overhead + thread_wait_time;
    return size.output_channels > 4 || block_conv_size.output_positions < 256 ? 1.15f * time : time;
  }

  // Computes the convolution. Returns false if the results are invalid, because an infinite or NaN element was
  // multiplied by a zero that was appended to the kernel.
  bool try_run() {
    const platform::float_buffer weights = platform::allocate_floats(conv_.groups * group_weight_floats());
    pack_block_weights(weights.get());
    std::vector<float> bias;
    for (size_t c = 0; conv_.bias && c < conv_.groups * block_conv_.output_channels; ++c)
      bias.push_back(conv_.bias[c / block_conv_.output_channels * conv_.output_channels + c % conv_.output_channels]);
    if (conv_.bias) block_conv_.bias = bias.data();
    // Limits the number of results before interleaving, so that they are still in the caches when they are interleaved.
    size_t remaining_positions =
        available_threads(resolve_thread_count(conv_.threads)) * (max_buffered_floats / block_conv_.output_channels);
    const auto take_chunk_size = [&](size_t element_count) {
      const size_t count = std::clamp<size_t>(remaining_positions, 1, element_count);
      remaining_positions /= count;
      return count;
    };
    const auto width = static_cast<size_t>(column_blocks_.block_axis.out_size),
               height = static_cast<size_t>(row_blocks_.block_axis.out_size);
    const size_t chunk_columns = take_chunk_size(width), chunk_rows = take_chunk_size(height),
                 chunk_groups = take_chunk_size(conv_.groups), chunk_images = take_chunk_size(conv_.images);
    const platform::float_buffer buffer = platform::allocate_floats(
        chunk_images * chunk_groups * block_conv_.output_channels * chunk_rows * chunk_columns);
    const auto for_each_chunk = [this](size_t element_count, size_t chunk_size, auto&& visit_chunk) {
      for (size_t i = 0; i < element_count && are_results_finite_; i += chunk_size)
        visit_chunk(range{i, std::min(i + chunk_size, element_count)});
    };
    for_each_chunk(conv_.images, chunk_images, [&](range images) {
      for_each_chunk(conv_.groups, chunk_groups, [&](range groups) {
        for_each_chunk(height, chunk_rows, [&](range rows) {
          for_each_chunk(width, chunk_columns, [&](range columns) {
            convolve_chunk({images, groups, rows, columns}, buffer.get());
          });
        });
      });
    });
    return are_results_finite_;
  }

 private:
  static constexpr size_t max_buffered_floats = size_t{1} << 17;   // maximum results in the buffer, per thread

  struct block_chunk { range images, groups, rows, columns; };

  void convolve_chunk(const block_chunk& chunk, float* block_results) {
    convolution chunk_conv = block_conv_;
    const auto restrict_axis = [](window_axis& axis, range blocks) {
      axis.padding_before -= static_cast<int64_t>(blocks.begin);
      axis.out_size = static_cast<int64_t>(blocks.end - blocks.begin);
    };
    restrict_axis(chunk_conv.y_axis, chunk.rows), restrict_axis(chunk_conv.x_axis, chunk.columns);
    chunk_conv.images = chunk.images.end - chunk.images.begin,
    chunk_conv.groups = chunk.groups.end - chunk.groups.begin;
    chunk_conv.input.data =
        conv_.input.element_ptr(chunk.images.begin, chunk.groups.begin * conv_.input_channels, 0, 0);
    chunk_conv.weights += chunk.groups.begin * group_weight_floats();
    if (chunk_conv.bias) chunk_conv.bias += chunk.groups.begin * block_conv_.output_channels;
    chunk_conv.output = make_contiguous_planes(block_results, chunk_conv.groups * chunk_conv.output_channels,
                                               chunk_conv.y_axis.out_size, chunk_conv.x_axis.out_size);
    if (convolve(chunk_conv)) throw std::bad_alloc();
    depth_to_space(chunk, chunk_conv.output);
  }

  // Returns the number of threads for copying `floats` values: 1 if the copy is too short for several threads.
  size_t copy_thread_count(size_t floats) const { return floats < size_t{1} << 15 ? 1 : conv_.threads; }

  size_t group_weight_floats() const {
    return packed_panel_floats(block_conv_.output_channels, block_conv_.weights_per_output(),
                               block_conv_.has_weight_panels ? panel_width : 1);
  }

  // Weights that are contiguous both in the layout of the caller and in that of block_conv_, the convolution without
  // input dilation. Offsets are relative to the first weight of an input channel.
  struct weight_run { ptrdiff_t source_offset, target_offset; size_t count; };

  // Lists how to copy the weights of an input channel to the layout of block_conv_, the convolution without input
  // dilation. The first output of a block uses the last taps of the kernel. If both layouts have panels, copies several
  // output channels at a time. Otherwise copies one output channel after another, since their weights may be a power of
  // two apart, and would then map to the same cache sets.
  std::vector<weight_run> list_weight_runs() const {
    const auto height = static_cast<size_t>(conv_.y_axis.window_size),
               width = static_cast<size_t>(conv_.x_axis.window_size),
               block_width = static_cast<size_t>(block_conv_.x_axis.window_size),
               channels_at_once = conv_.has_weight_panels && block_conv_.has_weight_panels ? conv_.output_channels : 1;
    std::vector<weight_run> runs;
    runs.reserve(conv_.output_channels / channels_at_once * conv_.tap_count());
    for (size_t first_output = 0; first_output < conv_.output_channels; first_output += channels_at_once)
      for (size_t row = 0; row < height; ++row)
        for (size_t column = 0; column < width; ++column) {
          const size_t row_phase = row_blocks_.block_size - 1 - row % row_blocks_.block_size,
                       column_phase = column_blocks_.block_size - 1 - column % column_blocks_.block_size,
                       phase_channel = (row_phase * column_blocks_.block_size + column_phase) * conv_.output_channels,
                       block_tap = row / row_blocks_.block_size * block_width + column / column_blocks_.block_size;
          for (size_t output_channel = first_output, count; output_channel < first_output + channels_at_once;
               output_channel += count) {
            count = std::min(first_output + channels_at_once - output_channel,
                             panel_width - (phase_channel + output_channel) % panel_width);
            runs.push_back(
                {&weight_at(conv_, 0, output_channel, 0, row * width + column) - conv_.weights,
                 &weight_at(block_conv_, 0, phase_channel + output_channel, 0, block_tap) - block_conv_.weights,
                 count});
          }
        }
    return runs;
  }

  void pack_block_weights(float* weights) {
    block_conv_.weights = weights;
    const std::vector<weight_run> runs = list_weight_runs();
    const auto input_channel_weights = [](const convolution& conv, size_t group, size_t input_channel) {
      return group_weights(conv, group) + (&weight_at(conv, 0, 0, input_channel, 0) - &weight_at(conv, 0, 0, 0, 0));
    };
    const size_t weight_count = conv_.groups * group_weight_floats();
    std::fill_n(weights, weight_count, 0.0f);
    parallel_apply(conv_.groups * conv_.input_channels, copy_thread_count(weight_count), [&](size_t i, size_t) {
      const size_t group = i / conv_.input_channels, input_channel = i % conv_.input_channels;
      const float* const in = input_channel_weights(conv_, group, input_channel);
      float* const out = weights + (input_channel_weights(block_conv_, group, input_channel) - weights);
      for (const weight_run& run : runs)
        for (size_t k = 0; k < run.count; ++k) (out + run.target_offset)[k] = (in + run.source_offset)[k];
    });
  }

  // Interleaves the phases of some blocks into output rows, as many rows at a time as fit into L1. Also applies the
  // activation.
  void depth_to_space(const block_chunk& chunk, const image_planes& block_results) {
    const size_t images = chunk.images.end - chunk.images.begin, groups = chunk.groups.end - chunk.groups.begin,
                 height = chunk.rows.end - chunk.rows.begin,
                 block_columns = static_cast<size_t>(block_results.row_stride),
                 width = block_columns * column_blocks_.block_size,
                 rows_per_chunk = std::clamp<size_t>((size_t{1} << 12) / width, 1, height),
                 chunks = ceil_div(height, rows_per_chunk),
                 planes = images * groups * conv_.output_channels * row_blocks_.block_size;
    const range columns = column_blocks_.outputs_in_blocks(chunk.columns);
    parallel_apply(planes * chunks, copy_thread_count(planes * height * width), [&](size_t i, size_t) {
      const auto next_index = [&](size_t size) { return std::exchange(i, i / size) % size; };
      const size_t first_row = chunk.rows.begin + next_index(chunks) * rows_per_chunk,
                   row_phase = next_index(row_blocks_.block_size), output_channel = next_index(conv_.output_channels),
                   group = next_index(groups), image = i,
                   channel = group * block_conv_.output_channels +
                             row_phase * column_blocks_.block_size * conv_.output_channels + output_channel;
      const range rows =
          row_blocks_.blocks_with_output({first_row, std::min(first_row + rows_per_chunk, chunk.rows.end)}, row_phase);
      if (rows.begin >= rows.end) return;
      const size_t row_count = rows.end - rows.begin, value_count = row_count * width;
      auto* results = static_cast<float*>(block_results.element_ptr(image, channel, rows.begin - chunk.rows.begin, 0));
      if (column_blocks_.block_size > 1) {  // with a column dilation of 1, the rows are complete already
        const float* const phase_planes =
            std::exchange(results, static_cast<float*>(thread_scratch(value_count * sizeof(float))));
        transpose_2d(sizeof(float), row_count * block_columns, column_blocks_.block_size, phase_planes,
                     static_cast<size_t>(block_results.channel_stride) * conv_.output_channels, results,
                     column_blocks_.block_size);
      }
      if (!has_equal_phases(conv_) && !are_finite(results, value_count)) are_results_finite_ = false;
      apply_bias_and_activation(VELTDataTypeFloat32, results, results, conv_.activation, value_count, -0.0f);
      write_fp32_rows(
          from_fp32_, results + columns.begin, width,
          {conv_.output.element_ptr(
               chunk.images.begin + image, (chunk.groups.begin + group) * conv_.output_channels + output_channel,
               rows.begin * row_blocks_.block_size + row_phase - row_blocks_.leading_padding,
               chunk.columns.begin * column_blocks_.block_size + columns.begin - column_blocks_.leading_padding),
           conv_.output.row_stride * conv_.input_row_dilation, conv_.output.column_stride, row_count,
           columns.end - columns.begin});
    });
  }

  const convolution& conv_;
  const element_conversion from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const phase_block_axis row_blocks_, column_blocks_;
  convolution block_conv_;
  const convolution_algorithm* algorithm_;  // the fastest algorithm for block_conv_, which has no input dilation
  std::atomic<bool> are_results_finite_ = true;
};

void convolve_phases_as_channels(const convolution& conv) {
  if (!phase_channel_convolution(conv).try_run()) convolve_phases_separately(conv);
}

// Whether phases_as_channels supports a layer and can be faster than separate_phases:
// - With many output channels, each phase fills the SIMD lanes by itself, so separate_phases is faster.
// - With few input channels, multiplying by the zeros that are appended to the kernel takes too long.
// - These zeros could also change sums that start with a bias of -0.
bool can_compute_phases_as_channels(const convolution& conv) {
  const auto supports_axis = [](const window_axis& axis, int64_t input_dilation) {
    return input_dilation == 1 || (axis.window_size >= input_dilation && axis.dilation == 1);
  };
  return has_input_dilation(conv) && conv.output_channels < panel_width &&
         supports_axis(conv.y_axis, conv.input_row_dilation) &&
         supports_axis(conv.x_axis, conv.input_column_dilation) &&
         (has_equal_phases(conv) ||
          (conv.initial_sum == sum_start::zero && conv.input_channels >= conv.output_channels)) &&
         !upsampling.supports_shape(conv);
}

float estimate_phase_channel_time(const convolution& conv, const layer_size&) {
  return phase_channel_convolution(conv).estimate_time();
}

}  // namespace

// Measurements show that separate_phases is never faster than phases_as_channels if columns are dilated, there are
// several input channels, and no zeros have to be appended to the kernel.
constexpr convolution_algorithm separate_phases{
    "parts between gaps", convolve_phases_separately,
    supports_input_dilation | supports_initial_bias | supports_weight_panels, estimate_separate_phases_time,
    [](const convolution& conv) {
      return has_input_dilation(conv) && !(conv.input_column_dilation > 1 && conv.input_channels > 1 &&
                                           has_equal_phases(conv) && can_compute_phases_as_channels(conv));
    }};
constexpr convolution_algorithm phases_as_channels{
    "blocks between gaps", convolve_phases_as_channels,
    supports_input_dilation | supports_initial_bias | supports_weight_panels, estimate_phase_channel_time,
    can_compute_phases_as_channels};

}  // namespace velt
