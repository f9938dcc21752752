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
  for (int64_t first_tap = 0; first_tap < std::min(tap_stride, axis.window); ++first_tap) {
    const int64_t shift = axis.padding_before - first_tap * axis.dilation,
                  first_output = (shift % input_dilation + input_dilation) % input_dilation;
    if (first_output >= axis.out) continue;
    phases.push_back({{undilated_length(axis, input_dilation), (axis.out - 1 - first_output) / input_dilation + 1,
                       (axis.window - 1 - first_tap) / tap_stride + 1, 1, axis.dilation * tap_stride / input_dilation,
                       (shift - first_output) / input_dilation},
                      static_cast<size_t>(first_output),
                      static_cast<size_t>(input_dilation),
                      static_cast<size_t>(first_tap),
                      static_cast<size_t>(tap_stride)});
  }
  return phases;
}

std::vector<output_subset> split_by_taps_inside(const window_axis& axis, bool per_tap) {
  std::vector<output_subset> subsets;
  for (int64_t tap = 0; tap < (per_tap ? axis.window : 1); ++tap)
    for (int64_t o = 0; o < axis.out; ++o) {
      auto [first_tap, tap_count, position] = taps_in_input(axis, o);
      if (per_tap) tap_count = first_tap <= tap && tap < first_tap + tap_count, first_tap = tap;
      if (tap_count == 0) continue;
      const auto first_tap_index = static_cast<size_t>(first_tap);
      if (!subsets.empty() && subsets.back().first_tap == first_tap_index && subsets.back().axis.window == tap_count)
        ++subsets.back().axis.out;
      else
        subsets.push_back({{axis.in, 1, tap_count, axis.step, axis.dilation,
                            axis.padding_before - o * axis.step - first_tap * axis.dilation},
                           static_cast<size_t>(o),
                           1,
                           first_tap_index,
                           1});
    }
  return subsets;
}

namespace {

// Returns the weights that an output subset uses, as [output channel][input channel][row][column].
std::vector<float> extract_subset_weights(const convolution& conv, const output_subset& y, const output_subset& x) {
  const auto height = static_cast<size_t>(conv.rows.window), width = static_cast<size_t>(conv.columns.window);
  std::vector<float> weights;
  weights.reserve(conv.groups * conv.outputs * conv.inputs * static_cast<size_t>(y.axis.window * x.axis.window));
  for (size_t g = 0; g < conv.groups; ++g)
    for (size_t o = 0; o < conv.outputs; ++o)
      for (size_t i = 0; i < conv.inputs; ++i)
        for (size_t row = y.first_tap; row < height; row += y.tap_stride)
          for (size_t column = x.first_tap; column < width; column += x.tap_stride)
            weights.push_back(weight_at(conv, g, o, i, row * width + column));
  return weights;
}

// Estimates the time of each phase from the largest one, in proportion to the number of weights. Adds the time for
// storing the results: results that exceed L2 are loaded again for each phase, and short rows have a cost per row.
float separate_phases_time(const convolution& conv, const layer_size& size) {
  constexpr float max_cached_floats = 1 << 20;
  convolution phase = conv;
  float phase_count = 1;
  const auto reduce_to_phase = [&](window_axis& axis, int64_t& input_dilation) {
    phase_count *= static_cast<float>(std::min({input_dilation, axis.out, axis.window}));
    axis = {undilated_length(axis, input_dilation), (axis.out + input_dilation - 1) / input_dilation,
            (axis.window + input_dilation - 1) / input_dilation};
    input_dilation = 1;
  };
  phase.output.column_stride *= conv.input_column_dilation, phase.output.row_stride *= conv.input_row_dilation;
  reduce_to_phase(phase.rows, phase.input_row_dilation), reduce_to_phase(phase.columns, phase.input_column_dilation);
  phase.has_transposed_weights = false;
  const layer_size phase_size(phase);
  const float rows = size.image_groups * size.outputs * size.rows,
              results = size.image_groups * size.outputs * size.positions,
              uncached = std::max(0.0f, results - max_cached_floats),
              short_row_time = conv.columns.out < int64_t{positions_per_block} ? 5 * rows : 0,
              write_time = conv.input_column_dilation > 1 ? 32 * rows + 0.2f * (results + phase_count * uncached)
                                                          : short_row_time;
  // The other threads wait while one thread copies the weights.
  const auto threads = static_cast<float>(resolve_thread_count(conv.threads));
  return size.weights / phase_size.weights * fastest_algorithm(phase).estimate_time(phase, phase_size) +
         300 * phase_count + write_time + 4.4f * threads * size.groups * size.outputs * size.weights;
}

void convolve_phases_separately(const convolution& conv) {
  const std::vector<output_subset> rows = split_into_phases(conv.rows, conv.input_row_dilation),
                                   columns = split_into_phases(conv.columns, conv.input_column_dilation);
  const auto covers_all_outputs = [](const std::vector<output_subset>& phases, const window_axis& axis,
                                     int64_t input_dilation) {
    return static_cast<int64_t>(phases.size()) == std::min(input_dilation, axis.out);
  };
  if (!covers_all_outputs(rows, conv.rows, conv.input_row_dilation) ||
      !covers_all_outputs(columns, conv.columns, conv.input_column_dilation))
    bias_only.compute(conv);
  for (const output_subset& y : rows)
    for (const output_subset& x : columns) {
      const std::vector<float> weights = extract_subset_weights(conv, y, x);
      convolution phase = conv;
      phase.rows = y.axis, phase.columns = x.axis;
      phase.input_row_dilation = phase.input_column_dilation = 1;
      phase.output.data = conv.output.element_ptr(0, 0, y.first_output, x.first_output);
      phase.output.row_stride *= static_cast<ptrdiff_t>(y.output_stride),
          phase.output.column_stride *= static_cast<ptrdiff_t>(x.output_stride);
      phase.weights = weights.data();
      phase.has_transposed_weights = phase.has_weight_panels = false, phase.normalization = nullptr;
      if (convolve(phase)) throw std::bad_alloc();
    }
}

// Whether the kernel size is a multiple of the input dilation, so that all phases have the same number of taps.
bool has_equal_phases(const convolution& conv) {
  return conv.rows.window % conv.input_row_dilation == 0 && conv.columns.window % conv.input_column_dilation == 0;
}

// An output axis that is split into blocks: the `input_dilation` outputs between two input elements. All outputs of a
// block use the same input elements if the kernel size is a multiple of the dilation. Otherwise, zeros are appended to
// the kernel.
struct blocked_axis {
  // missing_outputs: positions of the first block that come before the first output. output_count: all outputs of the
  // axis.
  size_t block_size, missing_outputs, output_count;
  window_axis blocks;

  blocked_axis(const window_axis& axis, int64_t input_dilation)
      : block_size(static_cast<size_t>(input_dilation)), output_count(static_cast<size_t>(axis.out)) {
    const int64_t last = (axis.padding_before % input_dilation + input_dilation) % input_dilation,
                  first = input_dilation - 1 - last;
    missing_outputs = static_cast<size_t>(first);
    blocks = {undilated_length(axis, input_dilation), (axis.out + first - 1) / input_dilation + 1,
              (axis.window + input_dilation - 1) / input_dilation, 1, axis.dilation,
              (axis.padding_before - last) / input_dilation};
  }

  // Returns which positions of the given blocks are outputs, counted from the start of the first block.
  range existing_outputs(range block_range) const {
    const size_t first_output = block_range.begin * block_size;
    return {std::max(first_output, missing_outputs) - first_output,
            std::min(block_range.end * block_size, missing_outputs + output_count) - first_output};
  }
  // Returns which of the given blocks have an output at position `phase`.
  range blocks_with_output(range block_range, size_t phase) const {
    const auto blocks_before = [&](size_t output) { return (output + block_size - 1 - phase) / block_size; };
    return {std::max(block_range.begin, blocks_before(missing_outputs)),
            std::min(block_range.end, blocks_before(missing_outputs + output_count))};
  }
};

// Computes the phases as output channels of one convolution without input dilation, and then interleaves them (depth to
// space). Each position of that convolution is a block of outputs.
class block_convolution {
 public:
  explicit block_convolution(const convolution& conv)
      : conv_(conv), rows_(conv.rows, conv.input_row_dilation), columns_(conv.columns, conv.input_column_dilation),
        block_conv_(conv) {
    block_conv_.outputs *= rows_.block_size * columns_.block_size;
    block_conv_.rows = rows_.blocks, block_conv_.columns = columns_.blocks;
    block_conv_.input_row_dilation = block_conv_.input_column_dilation = 1;
    block_conv_.has_weight_panels = true, block_conv_.normalization = nullptr;
    block_conv_.activation = {};
    block_conv_.output = make_contiguous_planes(nullptr, conv.groups * block_conv_.outputs, block_conv_.rows.out,
                                                block_conv_.columns.out);
    algorithm_ = &fastest_algorithm(block_conv_);
    // few_outputs computes one output channel after another. If all weights fit into L1, the weights of a channel
    // should be contiguous instead of packed in panels.
    constexpr size_t max_cached_weights = 1 << 13;
    block_conv_.has_weight_panels =
        algorithm_ != &few_outputs || block_conv_.outputs * block_conv_.weights_per_output() > max_cached_weights;
  }

  // Returns the estimated time for the convolution, and for repacking the weights and interleaving the results. During
  // short copies by one thread, the other threads wait. With many output channels or few positions, this algorithm has
  // little advantage, so its estimate is 15 % higher.
  float estimate_time() const {
    const layer_size size(conv_), block_sizes(block_conv_);
    const float weight_runs =
                    size.weights * (size.groups + 4 / size.inputs) * (conv_.has_weight_panels ? 2 : size.outputs),
                output_planes = size.image_groups * size.outputs * static_cast<float>(rows_.block_size),
                overhead = 1.2f * weight_runs + 50 * output_planes +
                           0.19f * block_sizes.image_groups * block_sizes.outputs * block_sizes.positions + 640,
                thread_wait_time = static_cast<float>(resolve_thread_count(conv_.threads) - 1) * std::min(overhead, 2e4f),
                total = algorithm_->estimate_time(block_conv_, block_sizes) + overhead + thread_wait_time;
    return size.outputs > 4 || block_sizes.positions < 256 ? 1.15f * total : total;
  }

  // Returns false if the results are invalid: an infinite or NaN element was multiplied by a zero that was appended to
  // the kernel.
  bool run() {
    const platform::float_buffer weights = platform::allocate_floats(conv_.groups * group_weight_floats());
    pack_block_weights(weights.get());
    std::vector<float> bias;
    for (size_t c = 0; conv_.bias && c < conv_.groups * block_conv_.outputs; ++c)
      bias.push_back(conv_.bias[c / block_conv_.outputs * conv_.outputs + c % conv_.outputs]);
    if (conv_.bias) block_conv_.bias = bias.data();
    // Limits the buffered results, so that they are still in the caches when they are interleaved.
    size_t capacity =
        available_threads(resolve_thread_count(conv_.threads)) * (max_buffered_floats / block_conv_.outputs);
    const auto take_blocks = [&](size_t total) {
      const size_t count = std::clamp<size_t>(capacity, 1, total);
      capacity /= count;
      return count;
    };
    const auto width = static_cast<size_t>(columns_.blocks.out), height = static_cast<size_t>(rows_.blocks.out);
    const size_t columns = take_blocks(width), rows = take_blocks(height), groups = take_blocks(conv_.groups),
                 images = take_blocks(conv_.images);
    const platform::float_buffer buffer =
        platform::allocate_floats(images * groups * block_conv_.outputs * rows * columns);
    const auto for_each_chunk = [this](size_t total, size_t chunk, auto&& f) {
      for (size_t i = 0; i < total && is_valid_; i += chunk) f(range{i, std::min(i + chunk, total)});
    };
    for_each_chunk(conv_.images, images, [&](range i) {
      for_each_chunk(conv_.groups, groups, [&](range g) {
        for_each_chunk(height, rows, [&](range y) {
          for_each_chunk(width, columns, [&](range x) {
            convolve_region({i, g, y, x}, buffer.get());
          });
        });
      });
    });
    return is_valid_;
  }

 private:
  static constexpr size_t max_buffered_floats = size_t{1} << 17;   // results per thread that are buffered at a time

  struct block_region { range images, groups, rows, columns; };

  void convolve_region(const block_region& region, float* buffer) {
    convolution region_conv = block_conv_;
    const auto restrict_to = [](window_axis& axis, range blocks) {
      axis.padding_before -= static_cast<int64_t>(blocks.begin);
      axis.out = static_cast<int64_t>(blocks.end - blocks.begin);
    };
    restrict_to(region_conv.rows, region.rows), restrict_to(region_conv.columns, region.columns);
    region_conv.images = region.images.end - region.images.begin,
    region_conv.groups = region.groups.end - region.groups.begin;
    region_conv.input.data = conv_.input.element_ptr(region.images.begin, region.groups.begin * conv_.inputs, 0, 0);
    region_conv.weights += region.groups.begin * group_weight_floats();
    if (region_conv.bias) region_conv.bias += region.groups.begin * block_conv_.outputs;
    region_conv.output = make_contiguous_planes(buffer, region_conv.groups * region_conv.outputs, region_conv.rows.out,
                                                region_conv.columns.out);
    if (convolve(region_conv)) throw std::bad_alloc();
    depth_to_space(region, region_conv.output);
  }

  // Returns the number of threads for copying `floats` values: 1 if the copy is too short for several threads.
  size_t copy_thread_count(size_t floats) const { return floats < size_t{1} << 15 ? 1 : conv_.threads; }

  size_t group_weight_floats() const {
    return packed_panel_floats(block_conv_.outputs, block_conv_.weights_per_output(),
                               block_conv_.has_weight_panels ? panel_width : 1);
  }

  // Contiguous weights that are also contiguous in the new layout. Offsets are relative to the first weight of an input
  // channel.
  struct weight_run { ptrdiff_t source_offset, target_offset; size_t count; };

  // Lists how to repack the weights of an input channel. The first output of a block uses the last taps of the kernel.
  // If both layouts have panels, copies several output channels at a time. Otherwise copies one output channel after
  // another, since their weights may be a power of two apart, and would then map to the same cache sets.
  std::vector<weight_run> list_weight_runs() const {
    const auto height = static_cast<size_t>(conv_.rows.window), width = static_cast<size_t>(conv_.columns.window),
               block_width = static_cast<size_t>(block_conv_.columns.window),
               channels_at_once = conv_.has_weight_panels && block_conv_.has_weight_panels ? conv_.outputs : 1;
    std::vector<weight_run> runs;
    runs.reserve(conv_.outputs / channels_at_once * conv_.taps());
    for (size_t output = 0; output < conv_.outputs; output += channels_at_once)
      for (size_t row = 0; row < height; ++row)
        for (size_t column = 0; column < width; ++column) {
          const size_t y = rows_.block_size - 1 - row % rows_.block_size,
                       x = columns_.block_size - 1 - column % columns_.block_size,
                       first_channel = (y * columns_.block_size + x) * conv_.outputs,
                       tap = row / rows_.block_size * block_width + column / columns_.block_size;
          for (size_t channel = output, count; channel < output + channels_at_once; channel += count) {
            count =
                std::min(output + channels_at_once - channel, panel_width - (first_channel + channel) % panel_width);
            runs.push_back({&weight_at(conv_, 0, channel, 0, row * width + column) - conv_.weights,
                            &weight_at(block_conv_, 0, first_channel + channel, 0, tap) - block_conv_.weights, count});
          }
        }
    return runs;
  }

  void pack_block_weights(float* weights) {
    block_conv_.weights = weights;
    const std::vector<weight_run> runs = list_weight_runs();
    const auto input_weights = [](const convolution& conv, size_t group, size_t input) {
      return group_weights(conv, group) + (&weight_at(conv, 0, 0, input, 0) - &weight_at(conv, 0, 0, 0, 0));
    };
    const size_t total = conv_.groups * group_weight_floats();
    std::fill_n(weights, total, 0.0f);
    parallel_apply(conv_.groups * conv_.inputs, copy_thread_count(total), [&](size_t i, size_t) {
      const size_t group = i / conv_.inputs, input = i % conv_.inputs;
      const float* const in = input_weights(conv_, group, input);
      float* const out = weights + (input_weights(block_conv_, group, input) - weights);
      for (const weight_run& run : runs)
        for (size_t k = 0; k < run.count; ++k) (out + run.target_offset)[k] = (in + run.source_offset)[k];
    });
  }

  // Interleaves the phases of some blocks into output rows, as many rows at a time as fit into L1. Also applies the
  // activation.
  void depth_to_space(const block_region& region, const image_planes& blocks) {
    const size_t images = region.images.end - region.images.begin, groups = region.groups.end - region.groups.begin,
                 height = region.rows.end - region.rows.begin, block_columns = static_cast<size_t>(blocks.row_stride),
                 width = block_columns * columns_.block_size,
                 rows_per_chunk = std::clamp<size_t>((size_t{1} << 12) / width, 1, height),
                 chunks = ceil_div(height, rows_per_chunk), planes = images * groups * conv_.outputs * rows_.block_size;
    const range columns = columns_.existing_outputs(region.columns);
    parallel_apply(planes * chunks, copy_thread_count(planes * height * width), [&](size_t i, size_t) {
      const auto next_index = [&](size_t size) { return std::exchange(i, i / size) % size; };
      const size_t first_row = region.rows.begin + next_index(chunks) * rows_per_chunk,
                   phase = next_index(rows_.block_size), output = next_index(conv_.outputs), group = next_index(groups),
                   image = i,
                   channel = group * block_conv_.outputs + phase * columns_.block_size * conv_.outputs + output;
      const range rows =
          rows_.blocks_with_output({first_row, std::min(first_row + rows_per_chunk, region.rows.end)}, phase);
      if (rows.begin >= rows.end) return;
      const size_t row_count = rows.end - rows.begin, value_count = row_count * width;
      auto* results = static_cast<float*>(blocks.element_ptr(image, channel, rows.begin - region.rows.begin, 0));
      if (columns_.block_size > 1) {       // with a column dilation of 1, the rows are complete already
        const float* const phase_planes =
            std::exchange(results, static_cast<float*>(thread_scratch(value_count * sizeof(float))));
        transpose_2d(sizeof(float), row_count * block_columns, columns_.block_size, phase_planes,
                     static_cast<size_t>(blocks.channel_stride) * conv_.outputs, results, columns_.block_size);
      }
      if (!has_equal_phases(conv_) && !are_finite(results, value_count)) is_valid_ = false;
      apply_bias_and_activation(VELTDataTypeFloat32, results, results, conv_.activation, value_count, -0.0f);
      write_fp32_rows(from_fp32_, results + columns.begin, width,
                      {conv_.output.element_ptr(
                           region.images.begin + image, (region.groups.begin + group) * conv_.outputs + output,
                           rows.begin * rows_.block_size + phase - rows_.missing_outputs,
                           region.columns.begin * columns_.block_size + columns.begin - columns_.missing_outputs),
                       conv_.output.row_stride * conv_.input_row_dilation, conv_.output.column_stride, row_count,
                       columns.end - columns.begin});
    });
  }

  const convolution& conv_;
  const element_conversion from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const blocked_axis rows_, columns_;
  convolution block_conv_;
  const convolution_algorithm* algorithm_;  // the fastest algorithm for block_conv_
  std::atomic<bool> is_valid_ = true;
};

void convolve_phases_as_channels(const convolution& conv) {
  if (!block_convolution(conv).run()) convolve_phases_separately(conv);
}

// Whether phases_as_channels supports a layer, and can be faster than separate_phases. With many output channels, each
// phase fills the SIMD lanes by itself. With few input channels, the zeros that are appended to the kernel cost too
// much. These zeros could also change sums that start with a bias of -0.
bool can_compute_phases_as_channels(const convolution& conv) {
  const auto supports_axis = [](const window_axis& axis, int64_t input_dilation) {
    return input_dilation == 1 || (axis.window >= input_dilation && axis.dilation == 1);
  };
  return has_input_dilation(conv) && conv.outputs < panel_width && supports_axis(conv.rows, conv.input_row_dilation) &&
         supports_axis(conv.columns, conv.input_column_dilation) &&
         (has_equal_phases(conv) || (conv.start == sum_start::zero && conv.inputs >= conv.outputs)) &&
         !upsampling.supports_shape(conv);
}

float phases_as_channels_time(const convolution& conv, const layer_size&) {
  return block_convolution(conv).estimate_time();
}

}  // namespace

// Measured: separate_phases is never faster than phases_as_channels if columns are dilated, there are several input
// channels, and no zeros have to be appended to the kernel.
constexpr convolution_algorithm separate_phases{
    "parts between gaps", convolve_phases_separately,
    supports_input_dilation | supports_initial_bias | supports_weight_panels, separate_phases_time,
    [](const convolution& conv) {
      return has_input_dilation(conv) && !(conv.input_column_dilation > 1 && conv.inputs > 1 &&
                                           has_equal_phases(conv) && can_compute_phases_as_channels(conv));
    }};
constexpr convolution_algorithm phases_as_channels{
    "blocks between gaps", convolve_phases_as_channels,
    supports_input_dilation | supports_initial_bias | supports_weight_panels, phases_as_channels_time,
    can_compute_phases_as_channels};

}  // namespace velt
