#include "kernels/convolution/input_dilation.h"

#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <numeric>

namespace velt {

// With a dilation of 2, for example, the input is a 0 b 0 c. A window of 3 taps and a padding of 1 then result in two
// phases: outputs 1 and 3 use the taps 0 and 2, and outputs 0, 2 and 4 use tap 1. Steps are 1 if the input is dilated.
// Outputs whose windows only read zeros are in no phase, so callers have to compute them separately, from the bias.
call_vector<output_subset> split_into_phases(const window_axis& axis, int64_t input_dilation) {
  if (input_dilation == 1) return {{.axis = axis}};
  // Every tap_stride-th tap of a window reads input elements, and the others read the zeros between them.
  const int64_t tap_stride = input_dilation / std::gcd(input_dilation, axis.dilation);
  call_vector<output_subset> phases;
  for (int64_t first_tap = 0; first_tap < std::min(tap_stride, axis.window_size); ++first_tap) {
    // Output x reads position x - padding_before_tap with this tap. There is an element if that is a multiple of
    // input_dilation, so first_output is the first such x.
    const int64_t padding_before_tap = axis.padding_before - first_tap * axis.dilation;
    const int64_t first_output = positive_modulo(padding_before_tap, input_dilation);
    if (first_output >= axis.out_size) continue;
    // The phase has the outputs first_output, first_output + input_dilation, ..., and the taps first_tap, first_tap +
    // tap_stride, ... Adjacent taps of the phase are axis.dilation * tap_stride positions apart, zeros included. The
    // axis of the phase only counts input elements, so distances are divided by input_dilation, without a remainder.
    const window_axis phase_axis = {.in_size = undilated_length(axis, input_dilation),
                                    .out_size = (axis.out_size - 1 - first_output) / input_dilation + 1,
                                    .window_size = (axis.window_size - 1 - first_tap) / tap_stride + 1,
                                    .dilation = axis.dilation * tap_stride / input_dilation,
                                    .padding_before = (padding_before_tap - first_output) / input_dilation};
    phases.push_back({.axis = phase_axis,
                      .first_output = static_cast<size_t>(first_output),
                      .output_stride = static_cast<size_t>(input_dilation),
                      .first_tap = static_cast<size_t>(first_tap),
                      .tap_stride = static_cast<size_t>(tap_stride)});
  }
  return phases;
}

// Adds an output whose window has `tap_count` taps inside the input, from `first_tap` on. A subset consists of adjacent
// outputs with the same taps. So adds the output to the last subset if that has the same taps, and otherwise to a new
// one. The axis of a subset only has these taps, so its padding is that before `first_tap` in the first window.
static void append_output(call_vector<output_subset>& subsets, const window_axis& axis, int64_t output,
                          int64_t first_tap, int64_t tap_count) {
  const auto first_tap_index = static_cast<size_t>(first_tap);
  if (!subsets.empty()) {
    output_subset& last = subsets.back();
    if (last.first_tap == first_tap_index && last.axis.window_size == tap_count) {
      ++last.axis.out_size;
      return;
    }
  }
  const window_axis subset_axis = {.in_size = axis.in_size,
                                   .out_size = 1,
                                   .window_size = tap_count,
                                   .step = axis.step,
                                   .dilation = axis.dilation,
                                   .padding_before =
                                       axis.padding_before - output * axis.step - first_tap * axis.dilation};
  subsets.push_back(
      {.axis = subset_axis, .first_output = static_cast<size_t>(output), .first_tap = first_tap_index});
}

call_vector<output_subset> group_outputs_by_valid_taps(const window_axis& axis) {
  call_vector<output_subset> subsets;
  for (int64_t output = 0; output < axis.out_size; ++output) {
    const window_axis::taps valid = taps_in_input(axis, output);
    if (valid.tap_count > 0) append_output(subsets, axis, output, valid.first_tap, valid.tap_count);
  }
  return subsets;
}

call_vector<output_subset> group_outputs_for_each_tap(const window_axis& axis) {
  call_vector<output_subset> subsets;
  for (int64_t tap = 0; tap < axis.window_size; ++tap)
    for (int64_t output = 0; output < axis.out_size; ++output) {
      const window_axis::taps valid = taps_in_input(axis, output);
      const bool is_in_input = valid.first_tap <= tap && tap < valid.first_tap + valid.tap_count;
      if (is_in_input) append_output(subsets, axis, output, tap, 1);
    }
  return subsets;
}

namespace {

// --- The algorithm separate_phases -------------------------------------------------------------------

// Returns the weights that the outputs in the given subsets of rows and columns use, as [output channel][input
// channel][row][column].
call_vector<float> extract_subset_weights(const convolution& conv, const output_subset& row_subset,
                                          const output_subset& column_subset) {
  const size_t height = conv.kernel_height(), width = conv.kernel_width();
  const auto subset_taps = static_cast<size_t>(row_subset.axis.window_size * column_subset.axis.window_size);
  call_vector<float> weights;
  weights.reserve(conv.all_output_channels() * conv.input_channels * subset_taps);
  for (size_t group = 0; group < conv.groups; ++group)
    for (size_t output_channel = 0; output_channel < conv.output_channels; ++output_channel)
      for (size_t input_channel = 0; input_channel < conv.input_channels; ++input_channel)
        for (size_t row = row_subset.first_tap; row < height; row += row_subset.tap_stride)
          for (size_t column = column_subset.first_tap; column < width; column += column_subset.tap_stride)
            weights.push_back(weight_at(conv, group, output_channel, input_channel, row * width + column));
  return weights;
}

// Returns the axis of the phase with the most outputs and taps.
window_axis largest_phase(const window_axis& axis, int64_t input_dilation) {
  return {.in_size = undilated_length(axis, input_dilation),
          .out_size = (axis.out_size + input_dilation - 1) / input_dilation,
          .window_size = (axis.window_size + input_dilation - 1) / input_dilation};
}

// Returns the estimated time for storing the results of separate_phases. Results that exceed L2 are loaded again for
// each phase, and short rows have a cost per row.
float estimate_phase_write_time(const convolution& conv, const layer_size& size, float phase_count) {
  constexpr float max_cached_floats = 1 << 20;
  const float planes = size.images_times_groups * size.output_channels, row_count = planes * size.output_rows;
  if (conv.input_column_dilation == 1) return conv.x_axis.out_size < int64_t{positions_per_block} ? 5 * row_count : 0;
  const float result_count = planes * size.output_positions;
  const float uncached_results = std::max(0.0f, result_count - max_cached_floats);
  return 32 * row_count + 0.2f * (result_count + phase_count * uncached_results);
}

// Returns the estimated time of the algorithm separate_phases. With an input dilation of n, it computes n phases, each
// of which has every n-th output. Multiplies the time of the largest phase by the number of weights relative to this
// phase, and adds the time for copying weights and storing results.
float estimate_separate_phases_time(const convolution& conv, const layer_size& size) {
  constexpr float phase_overhead = 300, weight_copy_time = 4.4f;  // measured, in nanoseconds
  const int64_t row_phases = std::min({conv.input_row_dilation, conv.y_axis.out_size, conv.y_axis.window_size});
  const int64_t column_phases = std::min({conv.input_column_dilation, conv.x_axis.out_size, conv.x_axis.window_size});
  const float phase_count = static_cast<float>(row_phases) * static_cast<float>(column_phases);
  convolution phase_conv = conv;
  phase_conv.y_axis = largest_phase(conv.y_axis, conv.input_row_dilation);
  phase_conv.x_axis = largest_phase(conv.x_axis, conv.input_column_dilation);
  phase_conv.output.row_stride *= conv.input_row_dilation;
  phase_conv.output.column_stride *= conv.input_column_dilation;
  phase_conv.input_row_dilation = 1;
  phase_conv.input_column_dilation = 1;
  phase_conv.has_transposed_weights = false;
  const layer_size phase_size(phase_conv);
  const float phase_time = fastest_algorithm(phase_conv).estimate_time(phase_conv, phase_size);
  const float relative_weights = size.weights_per_output / phase_size.weights_per_output;
  // The other threads wait while one thread copies the weights.
  const auto threads = static_cast<float>(resolve_thread_count(conv.threads));
  const float copying_time =
      weight_copy_time * threads * size.groups * size.output_channels * size.weights_per_output;
  return relative_weights * phase_time + phase_overhead * phase_count +
         estimate_phase_write_time(conv, size, phase_count) + copying_time;
}

// Computes the outputs in one phase of the rows and one phase of the columns. With an input dilation of n, a phase has
// every n-th output. All its outputs use the same taps, and their other taps only read the zeros between input
// elements. So a phase is a convolution without input dilation, with some of the weights, whose results are strided in
// the output.
void convolve_separate_phase(const convolution& conv, const output_subset& row_phase,
                             const output_subset& column_phase) {
  const call_vector<float> weights = extract_subset_weights(conv, row_phase, column_phase);
  convolution phase_conv = conv;
  phase_conv.y_axis = row_phase.axis;
  phase_conv.x_axis = column_phase.axis;
  phase_conv.input_row_dilation = 1;
  phase_conv.input_column_dilation = 1;
  phase_conv.output.data = conv.output.element_ptr(0, 0, row_phase.first_output, column_phase.first_output);
  phase_conv.output.row_stride *= static_cast<ptrdiff_t>(row_phase.output_stride);
  phase_conv.output.column_stride *= static_cast<ptrdiff_t>(column_phase.output_stride);
  phase_conv.weights = weights.data();
  phase_conv.has_transposed_weights = false;
  phase_conv.has_weight_panels = false;
  phase_conv.normalization = nullptr;                    // convolve_with normalizes the results of all phases
  if (convolve(phase_conv)) throw std::bad_alloc();
}

void convolve_phases_separately(const convolution& conv) {
  const call_vector<output_subset> row_phases = split_into_phases(conv.y_axis, conv.input_row_dilation);
  const call_vector<output_subset> column_phases = split_into_phases(conv.x_axis, conv.input_column_dilation);
  const int64_t max_row_phases = std::min(conv.input_row_dilation, conv.y_axis.out_size);
  const int64_t max_column_phases = std::min(conv.input_column_dilation, conv.x_axis.out_size);
  // Outputs whose windows contain no input elements are in no phase.
  const bool covers_all_outputs = static_cast<int64_t>(row_phases.size()) == max_row_phases &&
                                  static_cast<int64_t>(column_phases.size()) == max_column_phases;
  if (!covers_all_outputs) bias_only.compute(conv);
  for (const output_subset& row_phase : row_phases)
    for (const output_subset& column_phase : column_phases) convolve_separate_phase(conv, row_phase, column_phase);
}

// --- The algorithm phases_as_channels ----------------------------------------------------------------

// Whether zeros have to be appended to the kernel, since its size isn't a multiple of the input dilation n. All phases
// (sets of every n-th output) then have the same number of taps.
bool needs_appended_zeros(const convolution& conv) {
  return conv.y_axis.window_size % conv.input_row_dilation != 0 ||
         conv.x_axis.window_size % conv.input_column_dilation != 0;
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
    const int64_t first_block_outputs = positive_modulo(axis.padding_before, input_dilation);
    const int64_t first_block_padding = input_dilation - 1 - first_block_outputs;
    leading_padding = static_cast<size_t>(first_block_padding);
    block_axis = {.in_size = undilated_length(axis, input_dilation),
                  .out_size = (axis.out_size + first_block_padding - 1) / input_dilation + 1,
                  .window_size = (axis.window_size + input_dilation - 1) / input_dilation,
                  .dilation = axis.dilation,
                  .padding_before = (axis.padding_before - first_block_outputs) / input_dilation};
  }

  // Returns which positions of the given blocks are outputs, counted from the start of the first block.
  range outputs_in_blocks(range block_range) const {
    const size_t first_position = block_range.begin * block_size, end_position = block_range.end * block_size;
    return {std::max(first_position, leading_padding) - first_position,
            std::min(end_position, leading_padding + output_count) - first_position};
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
  // Defines block_conv_, except its weights and biases, and chooses its algorithm. block_conv_ computes the same
  // results without input dilation. With a column dilation of 2 and 3 output channels, for example, two adjacent output
  // columns form a block. A block is a single column of block_conv_, which has 6 output channels: 3 for the first
  // column of each block, and 3 for the second one. `row_blocks_` and `column_blocks_` describe the blocks.
  explicit phase_channel_convolution(const convolution& conv)
      : conv_(conv), row_blocks_(conv.y_axis, conv.input_row_dilation),
        column_blocks_(conv.x_axis, conv.input_column_dilation), block_conv_(conv) {
    block_conv_.output_channels *= row_blocks_.block_size * column_blocks_.block_size;
    block_conv_.y_axis = row_blocks_.block_axis;
    block_conv_.x_axis = column_blocks_.block_axis;
    block_conv_.input_row_dilation = 1;
    block_conv_.input_column_dilation = 1;
    // The weights will be packed in panels, so `fastest_algorithm` only returns algorithms that can read panels.
    block_conv_.has_weight_panels = true;
    block_conv_.activation = {};                         // applied when the results are interleaved
    block_conv_.normalization = nullptr;
    block_conv_.output = make_contiguous_planes(nullptr, block_conv_.all_output_channels(),
                                                block_conv_.y_axis.out_size, block_conv_.x_axis.out_size);
    algorithm_ = &fastest_algorithm(block_conv_);
    // The algorithm few_outputs computes one output channel after another. If all weights fit into L1, the weights of a
    // channel should be contiguous instead of packed in panels. pack_block_weights supports both layouts.
    constexpr size_t max_cached_weights = 1 << 13;
    const bool fits_cache = block_conv_.output_channels * block_conv_.weights_per_output() <= max_cached_weights;
    if (algorithm_ == &few_outputs && fits_cache) block_conv_.has_weight_panels = false;
  }

  // Returns the estimated time of this algorithm: for block_conv_ (the convolution without input dilation), for
  // repacking the weights and for interleaving the results.
  float estimate_time() const {
    // Measured times in nanoseconds. A weight run has contiguous weights that are copied together.
    constexpr float weight_run_time = 1.2f, output_plane_time = 50, result_time = 0.19f, layer_time = 640;
    constexpr float max_wait_time = 2e4f;                // longer copies use all threads
    const layer_size size(conv_), block_size(block_conv_);
    // Each tap has a run per output channel. In panels, a run has several output channels, and each tap up to two runs:
    // before and after the end of a panel. Runs are listed once, which takes as long as copying them for 4 input
    // channels, and then copied for all input channels of all groups.
    const float runs_per_tap = conv_.has_weight_panels ? 2 : size.output_channels;
    constexpr float listing_cost = 4;                    // in input channels
    // taps * runs_per_tap * (input channels * groups + listing_cost), where taps * input channels = weights_per_output
    const float weight_run_count =
        size.weights_per_output * (size.groups + listing_cost / size.input_channels) * runs_per_tap;
    const float output_planes =
        size.images_times_groups * size.output_channels * static_cast<float>(row_blocks_.block_size);
    const float interleaving_time =
        result_time * block_size.images_times_groups * block_size.output_channels * block_size.output_positions;
    const float overhead =
        weight_run_time * weight_run_count + output_plane_time * output_planes + interleaving_time + layer_time;
    // During short copies by one thread, the other threads wait.
    const auto waiting_threads = static_cast<float>(resolve_thread_count(conv_.threads) - 1);
    const float thread_wait_time = waiting_threads * std::min(overhead, max_wait_time);
    const float time = algorithm_->estimate_time(block_conv_, block_size) + overhead + thread_wait_time;
    // With many output channels or few positions, this algorithm has little advantage over computing the phases
    // separately.
    const bool has_little_advantage = size.output_channels > 4 || block_size.output_positions < 256;
    return has_little_advantage ? 1.15f * time : time;
  }

  // Computes block_conv_, the equivalent convolution without input dilation, some images, groups, rows and columns at a
  // time, and interleaves its results. Returns false if the results are invalid, because an infinite or NaN element was
  // multiplied by a zero that was appended to the kernel.
  bool try_run() {
    const float_buffer weights = allocate_floats(conv_.groups * group_weight_floats());
    pack_block_weights(weights.get());
    const call_vector<float> bias = repeat_bias();
    if (conv_.bias) block_conv_.bias = bias.data();

    const chunk_size size = choose_chunk_size();
    const size_t image_chunks = ceil_div(conv_.images, size.images), group_chunks = ceil_div(conv_.groups, size.groups);
    const size_t height = block_conv_.output_height(), row_chunks = ceil_div(height, size.rows);
    const size_t width = block_conv_.output_width(), column_chunks = ceil_div(width, size.columns);
    const float_buffer block_results = allocate_floats(
        size.images * size.groups * block_conv_.output_channels * size.rows * size.columns);
    for (size_t i = 0; i < image_chunks * group_chunks * row_chunks * column_chunks && are_results_finite_; ++i) {
      const auto [image_chunk, group_chunk, row_chunk, column_chunk] =
          unravel_index(i, {image_chunks, group_chunks, row_chunks, column_chunks});
      convolve_chunk({.images = fixed_size_chunk(conv_.images, image_chunk, size.images),
                      .groups = fixed_size_chunk(conv_.groups, group_chunk, size.groups),
                      .rows = fixed_size_chunk(height, row_chunk, size.rows),
                      .columns = fixed_size_chunk(width, column_chunk, size.columns)},
                     block_results.get());
    }
    return are_results_finite_;
  }

 private:
  static constexpr size_t max_buffered_floats = size_t{1} << 17;   // maximum results in the buffer, per thread

  // The biases of block_conv_, whose output channels are [group][phase][output channel].
  call_vector<float> repeat_bias() const {
    call_vector<float> bias;
    if (!conv_.bias) return bias;
    for (size_t c = 0; c < block_conv_.all_output_channels(); ++c) {
      const size_t group = c / block_conv_.output_channels, output_channel = c % conv_.output_channels;
      bias.push_back(conv_.bias[group * conv_.output_channels + output_channel]);
    }
    return bias;
  }

  // Limits the number of results before interleaving, so that they are still in the caches when they are interleaved.
  struct chunk_size { size_t images, groups, rows, columns; };
  chunk_size choose_chunk_size() const {
    const size_t threads = available_threads(resolve_thread_count(conv_.threads));
    const size_t max_positions = threads * (max_buffered_floats / block_conv_.output_channels);
    const size_t columns = std::clamp<size_t>(max_positions, 1, block_conv_.output_width());
    const size_t rows = std::clamp<size_t>(max_positions / columns, 1, block_conv_.output_height());
    const size_t max_planes = max_positions / columns / rows;
    const size_t groups = std::clamp<size_t>(max_planes, 1, conv_.groups);
    const size_t images = std::clamp<size_t>(max_planes / groups, 1, conv_.images);
    return {.images = images, .groups = groups, .rows = rows, .columns = columns};
  }

  // Some positions of block_conv_.
  struct block_chunk { range images, groups, rows, columns; };

  // Computes some positions of block_conv_, the convolution without input dilation, in the buffer `block_results`. Each
  // position is a block of adjacent outputs, which are in different channels there. So they are then interleaved into
  // output rows.
  void convolve_chunk(const block_chunk& chunk, float* block_results) {
    convolution chunk_conv = block_conv_;
    restrict_outputs(chunk_conv.y_axis, chunk.rows);
    restrict_outputs(chunk_conv.x_axis, chunk.columns);
    chunk_conv.images = chunk.images.size();
    chunk_conv.groups = chunk.groups.size();
    chunk_conv.input.data =
        conv_.input.element_ptr(chunk.images.begin, chunk.groups.begin * conv_.input_channels);
    chunk_conv.weights += chunk.groups.begin * group_weight_floats();
    if (chunk_conv.bias) chunk_conv.bias += chunk.groups.begin * block_conv_.output_channels;
    chunk_conv.output = make_contiguous_planes(block_results, chunk_conv.all_output_channels(),
                                               chunk_conv.y_axis.out_size, chunk_conv.x_axis.out_size);
    if (convolve(chunk_conv)) throw std::bad_alloc();
    depth_to_space(chunk, chunk_conv.output);
  }

  // Returns the number of threads for copying `floats` values: 1 if the copy is too short for several threads.
  size_t copy_thread_count(size_t floats) const {
    constexpr size_t min_parallel_floats = size_t{1} << 15;
    return floats < min_parallel_floats ? 1 : conv_.threads;
  }

  size_t group_weight_floats() const {
    return packed_panel_floats(block_conv_.output_channels, block_conv_.weights_per_output(),
                               block_conv_.has_weight_panels ? panel_width : 1);
  }

  // Weights that are contiguous both in the layout of the caller and in that of block_conv_, the convolution without
  // input dilation. Offsets are relative to the first weight of an input channel.
  struct weight_run { ptrdiff_t source_offset, target_offset; size_t count; };

  // Lists how to copy the weights of an input channel to the layout of block_conv_, the convolution without input
  // dilation. If both layouts have panels, copies several output channels at a time. Otherwise copies one output
  // channel after another, since their weights may be a power of two apart, and would then map to the same cache sets.
  call_vector<weight_run> list_weight_runs() const {
    const bool copies_panels = conv_.has_weight_panels && block_conv_.has_weight_panels;
    const size_t channels_at_once = copies_panels ? conv_.output_channels : 1;
    call_vector<weight_run> runs;
    runs.reserve(conv_.output_channels / channels_at_once * conv_.tap_count());
    for (size_t first_output = 0; first_output < conv_.output_channels; first_output += channels_at_once)
      for (size_t row = 0; row < conv_.kernel_height(); ++row)
        for (size_t column = 0; column < conv_.kernel_width(); ++column)
          append_weight_runs(row, column, {first_output, first_output + channels_at_once}, runs);
    return runs;
  }

  // Lists where the weights of a tap belong in block_conv_, the convolution without input dilation, for some output
  // channels. With a dilation of n, each phase (every n-th output) only uses every n-th tap. So the tap becomes a tap
  // of one phase, and each phase has its own output channels in block_conv_. The order of these channels is [row
  // phase][column phase][output channel]. interleave_phase_rows and repeat_bias have to use the same order.
  //
  // The weights of several output channels are only contiguous in a panel. So list_weight_runs passes a single channel,
  // or all channels if both layouts have panels. Those are fewer than 32, and so in a single panel of the source. But
  // they can be in two panels of block_conv_, and then become two runs.
  void append_weight_runs(size_t row, size_t column, range output_channels, call_vector<weight_run>& runs) const {
    const size_t block_height = row_blocks_.block_size, block_width = column_blocks_.block_size;
    // With a dilation of n, the last output of a block (phase n - 1) uses the taps 0, n, 2n, ..., the output before it
    // the taps 1, n + 1, 2n + 1, ..., and so on. So tap i of the kernel is tap i / n of its phase.
    const size_t row_phase = block_height - 1 - row % block_height;
    const size_t column_phase = block_width - 1 - column % block_width;
    const size_t first_block_channel = (row_phase * block_width + column_phase) * conv_.output_channels;
    const size_t tap = row * conv_.kernel_width() + column;
    const size_t block_tap = row / block_height * block_conv_.kernel_width() + column / block_width;
    size_t output_channel = output_channels.begin;
    while (output_channel < output_channels.end) {
      const size_t block_channel = first_block_channel + output_channel;
      const size_t channels_left_in_panel = panel_width - block_channel % panel_width;
      const size_t count = std::min(output_channels.end - output_channel, channels_left_in_panel);
      runs.push_back(
          {.source_offset = &weight_at(conv_, 0, output_channel, 0, tap) - conv_.weights,
           .target_offset = &weight_at(block_conv_, 0, block_channel, 0, block_tap) - block_conv_.weights,
           .count = count});
      output_channel += count;
    }
  }

  // Copies the weights of conv_ to `weights`, in the layout of block_conv_, the equivalent convolution without input
  // dilation. list_weight_runs lists which contiguous weights of an input channel are copied, and where to. This is the
  // same for all groups and input channels, relative to the first weight of each. The kernel of block_conv_ may have
  // more taps than the original one, which stay 0.
  void pack_block_weights(float* weights) {
    block_conv_.weights = weights;
    const call_vector<weight_run> runs = list_weight_runs();
    const auto input_channel_offset = [](const convolution& conv, size_t group, size_t input_channel) {
      return &weight_at(conv, group, 0, input_channel) - &weight_at(conv, 0, 0);
    };
    const size_t weight_count = conv_.groups * group_weight_floats();
    std::fill_n(weights, weight_count, 0.0f);
    parallel_apply(conv_.groups * conv_.input_channels, copy_thread_count(weight_count), [&](size_t i, size_t) {
      const size_t group = i / conv_.input_channels, input_channel = i % conv_.input_channels;
      const float* const in = conv_.weights + input_channel_offset(conv_, group, input_channel);
      float* const out = weights + input_channel_offset(block_conv_, group, input_channel);
      for (const weight_run& run : runs) {
        const float* const source = in + run.source_offset;
        float* const target = out + run.target_offset;
        for (size_t k = 0; k < run.count; ++k) target[k] = source[k];
      }
    });
  }

  // Output rows of a channel that belong to the same phase. `image` and `group` are counted from the first ones of a
  // chunk, and `rows` are rows of block_conv_.
  struct phase_rows { size_t image, group, output_channel, row_phase; range rows; };

  // Interleaves the phases of some blocks into output rows, as many rows at a time as fit into L1. Also applies the
  // activation. With a column dilation of 2, for example, channel 0 has the results 0 2 4, channel 1 has 1 3 5, and the
  // output row is 0 1 2 3 4 5.
  void depth_to_space(const block_chunk& chunk, const image_planes& block_results) {
    constexpr size_t max_cached_floats = size_t{1} << 12;
    const size_t images = chunk.images.size(), groups = chunk.groups.size();
    const size_t height = chunk.rows.size();
    const size_t width = chunk.columns.size() * column_blocks_.block_size;
    const size_t rows_at_once = std::clamp<size_t>(max_cached_floats / width, 1, height);
    const size_t row_chunks = ceil_div(height, rows_at_once);
    const size_t planes = images * groups * conv_.output_channels * row_blocks_.block_size;
    parallel_apply(planes * row_chunks, copy_thread_count(planes * height * width), [&](size_t i, size_t) {
      const auto [image, group, output_channel, row_phase, row_chunk] =
          unravel_index(i, {images, groups, conv_.output_channels, row_blocks_.block_size, row_chunks});
      const range rows = fixed_size_chunk(height, row_chunk, rows_at_once);
      const range block_rows{chunk.rows.begin + rows.begin, chunk.rows.begin + rows.end};
      interleave_phase_rows(chunk, block_results,
                            {.image = image,
                             .group = group,
                             .output_channel = output_channel,
                             .row_phase = row_phase,
                             .rows = row_blocks_.blocks_with_output(block_rows, row_phase)});
    });
  }

  // Interleaves the column phases of some output rows, applies the activation and stores the rows. With a column
  // dilation of n, each phase has every n-th output column, and its own channel in `block_results`. With n = 2, for
  // example, the channels 0 2 4 and 1 3 5 become the row 0 1 2 3 4 5. All of the rows are in the same row phase, so
  // they are also strided in the output.
  void interleave_phase_rows(const block_chunk& chunk, const image_planes& block_results, const phase_rows& phase) {
    if (phase.rows.begin >= phase.rows.end) return;
    const size_t column_phases = column_blocks_.block_size;
    const size_t block_positions = phase.rows.size() * chunk.columns.size();
    const size_t value_count = block_positions * column_phases;
    // The channels of `block_results` are [group][row phase][column phase][output channel]. This is the one of column
    // phase 0.
    const size_t block_channel = phase.group * block_conv_.output_channels +
                                 phase.row_phase * column_phases * conv_.output_channels + phase.output_channel;
    auto* results = static_cast<float*>(
        block_results.element_ptr(phase.image, block_channel, phase.rows.begin - chunk.rows.begin));
    if (column_phases > 1) {                             // otherwise, the rows are complete already
      const float* const phase_planes = results;
      const size_t phase_stride = static_cast<size_t>(block_results.channel_stride) * conv_.output_channels;
      results = static_cast<float*>(thread_scratch(value_count * sizeof(float)));
      transpose_2d(sizeof(float), {.width = block_positions, .height = column_phases}, {phase_planes, phase_stride},
                   {results, column_phases});
    }
    // An infinite or NaN element, times a zero that was appended to the kernel, makes a result NaN. try_run then
    // returns false, and the phases are computed separately.
    if (needs_appended_zeros(conv_) && !are_finite(results, value_count)) are_results_finite_ = false;
    apply_bias_and_activation(results, conv_.activation, value_count, no_bias);
    write_phase_rows(chunk, phase, results);
  }

  // Stores interleaved results [row][column] in the output. The first block begins `leading_padding` positions before
  // the first output. With a dilation of 2 and a `leading_padding` of 1, for example, the blocks have the output rows
  // (none, 0), (1, 2), (3, 4), ... So row phase 0 of block 2 is position 2 * 2 + 0, and output row 4 - 1 = 3. All of
  // the results have the same row phase, so they are stored in every `block_size`-th output row.
  void write_phase_rows(const block_chunk& chunk, const phase_rows& phase, const float* results) const {
    // The columns of `results` that are outputs. The first and the last block can have others.
    const range columns = column_blocks_.outputs_in_blocks(chunk.columns);
    const size_t width = chunk.columns.size() * column_blocks_.block_size;
    const size_t image = chunk.images.begin + phase.image;
    const size_t channel = (chunk.groups.begin + phase.group) * conv_.output_channels + phase.output_channel;
    const size_t first_row = phase.rows.begin * row_blocks_.block_size + phase.row_phase - row_blocks_.leading_padding;
    const size_t first_column =
        chunk.columns.begin * column_blocks_.block_size + columns.begin - column_blocks_.leading_padding;
    const auto row_step = static_cast<ptrdiff_t>(row_blocks_.block_size);
    write_fp32_rows(from_fp32_, results + columns.begin, width,
                    {.data = conv_.output.element_ptr(image, channel, first_row, first_column),
                     .row_stride = conv_.output.row_stride * row_step,
                     .column_stride = conv_.output.column_stride,
                     .row_count = phase.rows.size(),
                     .row_length = columns.size()});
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

// Whether phases_as_channels supports a layer and can be faster than separate_phases.
bool can_compute_phases_as_channels(const convolution& conv) {
  const auto supports_axis = [](const window_axis& axis, int64_t input_dilation) {
    return input_dilation == 1 || (axis.window_size >= input_dilation && axis.dilation == 1);
  };
  if (!has_input_dilation(conv) || !supports_axis(conv.y_axis, conv.input_row_dilation) ||
      !supports_axis(conv.x_axis, conv.input_column_dilation))
    return false;
  // With many output channels, each phase fills the SIMD lanes by itself, so separate_phases is faster.
  if (conv.output_channels >= panel_width) return false;
  // With few input channels, multiplying by the zeros that are appended to the kernel takes too long. These zeros could
  // also change sums that start with a bias of -0.
  const bool can_append_zeros =
      conv.input_channels >= conv.output_channels && conv.initial_sum == sum_start::zero;
  if (needs_appended_zeros(conv) && !can_append_zeros) return false;
  // These layers have an algorithm of their own.
  return !upsampling.supports_shape(conv);
}

float estimate_phase_channel_time(const convolution& conv, const layer_size&) {
  return phase_channel_convolution(conv).estimate_time();
}

// Measurements show that separate_phases is never faster than phases_as_channels if columns are dilated, there are
// several input channels, and no zeros have to be appended to the kernel.
bool can_separate_phases_be_faster(const convolution& conv) {
  if (!has_input_dilation(conv)) return false;
  const bool is_always_slower =
      conv.input_column_dilation > 1 && conv.input_channels > 1 && !needs_appended_zeros(conv);
  return !is_always_slower || !can_compute_phases_as_channels(conv);
}

}  // namespace

constexpr convolution_algorithm separate_phases = {
    .name = "parts between gaps",
    .compute = convolve_phases_separately,
    .traits = supports_input_dilation | supports_initial_bias | supports_weight_panels,
    .estimate_time = estimate_separate_phases_time,
    .supports_shape = can_separate_phases_be_faster};
constexpr convolution_algorithm phases_as_channels = {
    .name = "blocks between gaps",
    .compute = convolve_phases_as_channels,
    .traits = supports_input_dilation | supports_initial_bias | supports_weight_panels,
    .estimate_time = estimate_phase_channel_time,
    .supports_shape = can_compute_phases_as_channels};

}  // namespace velt
