// Depthwise convolutions with dilated input, such as layers that upsample images. Adjacent results of a row belong to
// two phases, which use different taps. The phases are summed separately, and interleaved in registers.
#include "foundation/checked.h"
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "platform/parallel.h"

#include <algorithm>
#include <numeric>

namespace velt {
namespace {

constexpr size_t min_parallel_outputs = size_t{1} << 15;

// The outputs of an axis, split into phases. With an input dilation of n, each phase has every n-th output, and its
// outputs use the same taps.
struct upsampled_axis {
  call_vector<output_subset> phases;
  size_t input_length;
  // max_phase_outputs: number of outputs in the largest phase. For n outputs of a phase, padding_before + n +
  // padding_after input elements are copied.
  size_t max_phase_outputs = 0, padding_before = 0, padding_after = 0;

  // Splits the outputs, and finds the longest padding of all phases, since all phases read the same copied input.
  upsampled_axis(const window_axis& axis, int64_t input_dilation)
      : phases(split_into_phases(axis, input_dilation)),
        input_length(static_cast<size_t>(undilated_length(axis, input_dilation))) {
    std::ranges::sort(phases, {}, &output_subset::first_output);
    // The window of output i of a phase begins at input element i - padding_before. So the last of n windows ends
    // window_span - 1 - padding_before elements after element n - 1.
    int64_t max_outputs = 0, max_padding_before = 0, max_padding_after = 0;
    for (const output_subset& phase : phases) {
      max_outputs = std::max(max_outputs, phase.axis.out_size);
      max_padding_before = std::max(max_padding_before, phase.axis.padding_before);
      max_padding_after = std::max(max_padding_after, window_span(phase.axis) - 1 - phase.axis.padding_before);
    }
    max_phase_outputs = static_cast<size_t>(max_outputs);
    padding_before = static_cast<size_t>(max_padding_before);
    padding_after = static_cast<size_t>(max_padding_after);
  }
  size_t staged_length(size_t outputs) const { return padding_before + outputs + padding_after; }
};

class upsampling_convolution {
 public:
  explicit upsampling_convolution(const convolution& conv)
      : conv_(conv), y_axis_(conv.y_axis, conv.input_row_dilation), x_axis_(conv.x_axis, conv.input_column_dilation),
        row_stride_(x_axis_.staged_length(x_axis_.max_phase_outputs)),
        chunk_height_(choose_chunk_height(y_axis_.max_phase_outputs, row_stride_,
                                          [&](size_t rows) { return y_axis_.staged_length(rows) * row_stride_; })) {
    for (const output_subset& row_phase : y_axis_.phases)
      for (const output_subset& column_phase : x_axis_.phases)
        phases_.push_back(list_phase_macs(row_phase, column_phase));
  }

  void run() const {
    const size_t planes = conv_.images * conv_.groups;
    const bool is_parallel = planes * conv_.output_plane_size() >= min_parallel_outputs;
    const size_t threads = is_parallel ? available_threads(resolve_thread_count(conv_.threads)) : 1;
    const size_t tasks = std::min(planes, threads == 1 ? 1 : 4 * threads);
    parallel_apply(tasks, threads, [&](size_t task, size_t) {
      const range task_planes = even_chunk(planes, task, tasks);
      for (size_t plane = task_planes.begin; plane < task_planes.end; ++plane)
        for (size_t first_row = 0; first_row < y_axis_.max_phase_outputs; first_row += chunk_height_)
          compute_rows(plane / conv_.groups, plane % conv_.groups, first_row);
    });
  }

 private:
  // The multiply-accumulates for the results in one phase of the rows and one phase of the columns. These results use
  // the same taps.
  struct phase_macs {
    call_vector<mac_offsets> mac_list;
    ptrdiff_t input_offset;              // floats from the start of the copied input to the first window
  };

  // Lists the taps that the results in one phase of the rows and one phase of the columns use. The offsets in mac_list
  // are relative to the start of a window. The copied input begins with the longest padding of all phases, so the first
  // window of a phase with less padding starts later.
  phase_macs list_phase_macs(const output_subset& row_phase, const output_subset& column_phase) const {
    const auto row_stride = static_cast<ptrdiff_t>(row_stride_);
    const ptrdiff_t first_row = static_cast<ptrdiff_t>(y_axis_.padding_before) - row_phase.axis.padding_before;
    const ptrdiff_t first_column = static_cast<ptrdiff_t>(x_axis_.padding_before) - column_phase.axis.padding_before;
    phase_macs macs = {.mac_list = {}, .input_offset = first_row * row_stride + first_column};
    for (int64_t row_tap = 0; row_tap < row_phase.axis.window_size; ++row_tap)
      for (int64_t column_tap = 0; column_tap < column_phase.axis.window_size; ++column_tap) {
        const size_t tap = row_phase.tap_index(row_tap) * conv_.kernel_width() + column_phase.tap_index(column_tap);
        const ptrdiff_t input_offset =
            row_tap * row_phase.axis.dilation * row_stride + column_tap * column_phase.axis.dilation;
        const ptrdiff_t weight_offset = &weight_at(conv_, 0, 0, 0, tap) - conv_.weights;
        macs.mac_list.push_back({.vector_offset = static_cast<int32_t>(input_offset),
                                 .scalar_offset = static_cast<int32_t>(weight_offset)});
      }
    return macs;
  }

  // Computes some output rows of a channel. With an input row dilation of n, the output rows form n phases, each with
  // every n-th row. Computes the same number of rows in each phase, from its row `first_row` on.
  void compute_rows(size_t image, size_t channel, size_t first_row) const {
    constexpr size_t overrun = 2 * positions_per_block;  // floats that kernels may read after the last position
    const size_t staged_floats =
        round_up(y_axis_.staged_length(chunk_height_) * row_stride_, positions_per_block) + overrun;
    const size_t result_floats = can_store_directly(conv_) ? 0 : chunk_height_ * conv_.output_width();
    const auto [staged, results] = scratch_arrays({staged_floats, result_floats});
    stage_input(image, channel, first_row, staged, staged_floats);

    const auto row_dilation = static_cast<size_t>(conv_.input_row_dilation);
    for (size_t row_phase = 0; row_phase < y_axis_.phases.size(); ++row_phase) {
      // Phase i begins with output row i: phases are sorted, and doubles_width has checked that none is missing.
      const size_t first_output_row = row_phase + first_row * row_dilation;
      if (first_output_row >= conv_.output_height()) continue;
      const size_t remaining_rows = ceil_div(conv_.output_height() - first_output_row, row_dilation);
      const row_view output = {.data = conv_.output.element_ptr(image, channel, first_output_row),
                               .row_stride = conv_.output.row_stride * conv_.input_row_dilation,
                               .column_stride = conv_.output.column_stride,
                               .row_count = std::min(chunk_height_, remaining_rows),
                               .row_length = conv_.output_width()};
      if (can_store_directly(conv_))
        compute_phase_rows(channel, row_phase, staged, output, static_cast<float*>(output.data), output.row_stride);
      else compute_converted_rows(channel, row_phase, staged, output, results);
      if (!conv_.normalization) continue;
      for (size_t r = 0; r < output.row_count; ++r) {
        void* const row = conv_.output.element_ptr(image, channel, first_output_row + r * row_dilation);
        apply_normalization(conv_, channel, row, output.row_length);
      }
    }
  }

  // Computes the rows of a phase in the buffer `results`, and then converts them to the output.
  void compute_converted_rows(size_t channel, size_t row_phase, const float* staged, const row_view& output,
                              float* results) const {
    const size_t width = output.row_length;
    compute_phase_rows(channel, row_phase, staged, output, results, static_cast<ptrdiff_t>(width));
    if (!kernel_activation_of(conv_.activation).is_supported)
      apply_bias_and_activation(results, conv_.activation, output.row_count * width, no_bias);
    write_fp32_rows(from_fp32_, results, width, output);
  }

  // Computes fp32 results for the rows of `output`, and stores them at `results`. All rows are in the same row phase,
  // and so use the same kernel rows. Each row has two column phases, the even and the odd results, which use different
  // kernel columns. The kernel computes and interleaves both. Also applies the bias, and the activation if the kernel
  // supports it.
  void compute_phase_rows(size_t channel, size_t row_phase, const float* staged, const row_view& output,
                          float* results, ptrdiff_t row_stride) const {
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    const auto phase_args = [&](size_t column_phase) -> phase_pair_args::phase {
      // the multiply-accumulates for this pair of phases, and where their first window is in `staged`
      const phase_macs& macs = phases_[2 * row_phase + column_phase];
      return {.input = staged + macs.input_offset, .mac_list = macs.mac_list.data(), .mac_count = macs.mac_list.size()};
    };
    kernels_.convolve_phase_pairs({.phases = {phase_args(0), phase_args(1)},
                                   .weights = conv_.weights + channel * conv_.tap_count(),
                                   .input_row_stride = row_stride_,
                                   .row_count = output.row_count,
                                   .row_length = output.row_length,
                                   .out = results,
                                   .row_stride = row_stride,
                                   .initial_sum = channel_initial_sum(conv_, channel),
                                   .final_bias = final_bias(conv_, channel),
                                   .is_clamped = activation.is_clamped,
                                   .max_value = activation.max_value});
  }

  // Copies the input rows for `chunk_height_` output rows of each phase, from their row `first_row` on. With an input
  // row dilation of n, a phase has every n-th output row, and successive rows of a phase use successive input rows.
  //
  // Row i of the copy is input row first_row + i - y_axis_.padding_before, or zeros if there is no such row. With a
  // padding of 1, for example, the copy for `first_row` 0 begins with a row of zeros, and that for `first_row` 8 with
  // input row 7. Columns are copied in the same way, but always from the first one on.
  void stage_input(size_t image, size_t channel, size_t first_row, float* out, size_t float_count) const {
    std::fill_n(out, float_count, 0.0f);
    const size_t padding_rows = y_axis_.padding_before > first_row ? y_axis_.padding_before - first_row : 0;
    const size_t first_input_row = first_row + padding_rows - y_axis_.padding_before;
    if (first_input_row >= y_axis_.input_length) return;
    const size_t max_rows = y_axis_.staged_length(chunk_height_) - padding_rows;   // rows of the copy after the zeros
    const row_view input_rows = {.data = conv_.input.element_ptr(image, channel, first_input_row),
                                 .row_stride = conv_.input.row_stride,
                                 .column_stride = conv_.input.column_stride,
                                 .row_count = std::min(max_rows, y_axis_.input_length - first_input_row),
                                 .row_length = std::min(x_axis_.input_length, row_stride_ - x_axis_.padding_before)};
    read_rows_as_fp32(to_fp32_, input_rows, out + padding_rows * row_stride_ + x_axis_.padding_before, row_stride_);
  }

  const convolution& conv_;
  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const upsampled_axis y_axis_, x_axis_;
  const size_t row_stride_;              // floats from one copied input row to the next
  const size_t chunk_height_;            // rows of each phase that are computed together
  call_vector<phase_macs> phases_;       // [row phase][column phase], with two column phases
};

// Whether each channel is upsampled to twice its width, and all windows contain an input element. The kernel
// interleaves two column phases, but there can be any number of row phases. The padding must not be long, since
// everything between the first window and the input is copied.
bool doubles_width(const convolution& conv) {
  const auto has_input_in_every_window = [](const window_axis& axis, int64_t input_dilation) {
    // With an input dilation of n, n successive taps then read positions with all remainders modulo n. So one of them
    // reads an element instead of the zeros between two elements.
    const bool has_taps_in_every_phase =
        std::gcd(axis.dilation, input_dilation) == 1 && axis.window_size >= input_dilation;
    const bool has_short_padding = axis.padding_before < window_span(axis) && -axis.padding_before < axis.in_size;
    return has_taps_in_every_phase && has_short_padding && axis.out_size >= input_dilation;
  };
  constexpr int64_t max_width = 1 << 13;                 // whole rows are copied at a time
  const bool is_depthwise = conv.input_channels == 1 && conv.output_channels == 1;
  return is_depthwise && conv.input_column_dilation == 2 && conv.x_axis.out_size < max_width &&
         has_input_in_every_window(conv.y_axis, conv.input_row_dilation) &&
         has_input_in_every_window(conv.x_axis, conv.input_column_dilation);
}

float estimate_upsampling_time(const convolution& conv, const layer_size& size) {
  const float taps_per_output = size.weights_per_output / static_cast<float>(2 * conv.input_row_dilation);
  return 0.036f * size.images_times_groups * size.output_positions * (taps_per_output + 7) + 900;
}

}  // namespace

constexpr convolution_algorithm upsampling = {
    .name = "upsampling",
    .compute = construct_and_run<upsampling_convolution>,
    .traits = supports_input_dilation | supports_initial_bias | supports_transposed_weights | applies_normalization,
    .estimate_time = estimate_upsampling_time,
    .supports_shape = doubles_width};

}  // namespace velt
