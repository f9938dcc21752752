// Depthwise convolutions with dilated input, such as layers that upsample images. Adjacent results of a row belong to
// two phases, which use different taps. The phases are summed separately, and interleaved in registers.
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
#include <vector>

namespace velt {
namespace {

constexpr size_t min_parallel_outputs = size_t{1} << 15;

// The outputs of an axis, split into phases. With an input dilation of n, each phase has every n-th output, and its
// outputs use the same taps.
struct upsampled_axis {
  std::vector<output_subset> phases;
  size_t input_length;
  // max_phase_outputs: number of outputs in the largest phase. For n outputs of a phase, padding_before + n +
  // padding_after input elements are copied.
  size_t max_phase_outputs = 0, padding_before = 0, padding_after = 0;

  upsampled_axis(const window_axis& axis, int64_t input_dilation)
      : phases(split_into_phases(axis, input_dilation)),
        input_length(static_cast<size_t>(undilated_length(axis, input_dilation))) {
    const auto raise_to = [](size_t& value, int64_t min_value) {
      value = std::max(value, static_cast<size_t>(std::max<int64_t>(0, min_value)));
    };
    std::ranges::sort(phases, {}, &output_subset::first_output);
    for (const output_subset& phase : phases) {
      raise_to(max_phase_outputs, phase.axis.out_size);
      raise_to(padding_before, phase.axis.padding_before);
      raise_to(padding_after, window_span(phase.axis) - 1 - phase.axis.padding_before);
    }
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
    for (const output_subset& y : y_axis_.phases)
      for (const output_subset& x : x_axis_.phases) build_mac_list(y, x);
  }

  void run() const {
    const size_t planes = conv_.images * conv_.groups,
                 output_count = planes * static_cast<size_t>(conv_.y_axis.out_size * conv_.x_axis.out_size),
                 threads =
                     output_count < min_parallel_outputs ? 1 : available_threads(resolve_thread_count(conv_.threads)),
                 tasks = std::min(planes, threads == 1 ? 1 : 4 * threads);
    parallel_apply(tasks, threads, [&](size_t i, size_t) {
      const auto [begin, end] = even_chunk(planes, i, tasks);
      for (size_t plane = begin; plane < end; ++plane)
        for (size_t first_row = 0; first_row < y_axis_.max_phase_outputs; first_row += chunk_height_)
          compute_rows(plane / conv_.groups, plane % conv_.groups, first_row);
    });
  }

 private:
  // The multiply-accumulates for the results in one phase of the rows and one phase of the columns. These results use
  // the same taps.
  struct phase_macs {
    std::vector<mac_offsets> mac_list;
    ptrdiff_t input_offset;              // floats from the start of the copied input to the first window
  };

  void build_mac_list(const output_subset& row_phase, const output_subset& column_phase) {
    const auto row_stride = static_cast<ptrdiff_t>(row_stride_);
    phase_macs phase{{}, (static_cast<ptrdiff_t>(y_axis_.padding_before) - row_phase.axis.padding_before) * row_stride +
                             static_cast<ptrdiff_t>(x_axis_.padding_before) - column_phase.axis.padding_before};
    for (int64_t row_tap = 0; row_tap < row_phase.axis.window_size; ++row_tap)
      for (int64_t column_tap = 0; column_tap < column_phase.axis.window_size; ++column_tap) {
        const size_t tap = row_phase.tap_index(row_tap) * static_cast<size_t>(conv_.x_axis.window_size) +
                           column_phase.tap_index(column_tap);
        phase.mac_list.push_back({static_cast<int32_t>(row_tap * row_phase.axis.dilation * row_stride +
                                                       column_tap * column_phase.axis.dilation),
                                  static_cast<int32_t>(&weight_at(conv_, 0, 0, 0, tap) - conv_.weights)});
      }
    phases_.push_back(std::move(phase));
  }

  // Computes some output rows of a channel. With an input row dilation of n, the output rows form n phases, each with
  // every n-th row. Computes the same number of rows in each phase, from its row `first_row` on.
  void compute_rows(size_t image, size_t channel, size_t first_row) const {
    const size_t row_dilation = static_cast<size_t>(conv_.input_row_dilation),
                 height = static_cast<size_t>(conv_.y_axis.out_size),
                 width = static_cast<size_t>(conv_.x_axis.out_size),
                 staged_floats = round_up(y_axis_.staged_length(chunk_height_) * row_stride_, positions_per_block) +
                                 2 * positions_per_block;
    const bool writes_directly = can_store_directly(conv_);
    auto* const staged = static_cast<float*>(
        thread_scratch((staged_floats + (writes_directly ? 0 : chunk_height_ * width)) * sizeof(float)));
    stage_input(image, channel, first_row, staged, staged_floats);
    const kernel_activation activation = kernel_activation_of(conv_.activation);
    const float* const weights = conv_.weights + channel * conv_.tap_count();
    for (size_t row_phase = 0; row_phase < y_axis_.phases.size(); ++row_phase) {
      const size_t first_output_row = row_phase + first_row * row_dilation,
                   rows = first_output_row < height
                              ? std::min(chunk_height_, ceil_div(height - first_output_row, row_dilation))
                              : 0;
      const auto phase_args = [&](size_t column_phase) -> phase_pair_args::phase {
        const auto& [mac_list, input_offset] = phases_[2 * row_phase + column_phase];
        return {staged + input_offset, mac_list.data(), mac_list.size()};
      };
      if (rows == 0) continue;
      void* const out = conv_.output.element_ptr(image, channel, first_output_row, 0);
      const ptrdiff_t row_stride = conv_.output.row_stride * conv_.input_row_dilation;
      float* const sums = writes_directly ? static_cast<float*>(out) : staged + staged_floats;
      kernels_.convolve_phase_pairs({.phases = {phase_args(0), phase_args(1)},
                                     .weights = weights,
                                     .input_row_stride = row_stride_,
                                     .row_count = rows,
                                     .row_length = width,
                                     .out = sums,
                                     .row_stride = writes_directly ? row_stride : static_cast<ptrdiff_t>(width),
                                     .initial_sum = channel_initial_sum(conv_, channel),
                                     .final_bias = final_bias(conv_, channel),
                                     .is_clamped = activation.is_clamped,
                                     .max_value = activation.max_value});
      if (!writes_directly) {
        if (!activation.is_supported)
          apply_bias_and_activation(VELTDataTypeFloat32, sums, sums, conv_.activation, rows * width, 0);
        write_fp32_rows(from_fp32_, sums, width, {out, row_stride, conv_.output.column_stride, rows, width});
      }
      for (size_t r = 0; conv_.normalization && r < rows; ++r)
        apply_normalization(conv_, channel,
                            conv_.output.element_ptr(image, channel, first_output_row + r * row_dilation, 0), width);
    }
  }

  void stage_input(size_t image, size_t channel, size_t first_row, float* out, size_t float_count) const {
    std::fill_n(out, float_count, 0.0f);
    const size_t zero_rows = y_axis_.padding_before > first_row ? y_axis_.padding_before - first_row : 0,
                 first_input_row = first_row + zero_rows - y_axis_.padding_before,
                 rows = y_axis_.staged_length(chunk_height_) - zero_rows;
    if (first_input_row >= y_axis_.input_length) return;
    read_rows_as_fp32(to_fp32_,
                      {conv_.input.element_ptr(image, channel, first_input_row, 0), conv_.input.row_stride,
                       conv_.input.column_stride, std::min(rows, y_axis_.input_length - first_input_row),
                       std::min(x_axis_.input_length, row_stride_ - x_axis_.padding_before)},
                      out + zero_rows * row_stride_ + x_axis_.padding_before, row_stride_);
  }

  const convolution& conv_;
  const convolution_kernels& kernels_ = select_kernels_for_cpu(convolution_table);
  const element_conversion to_fp32_{conv_.input.type, VELTDataTypeFloat32},
      from_fp32_{VELTDataTypeFloat32, conv_.output.type};
  const upsampled_axis y_axis_, x_axis_;
  const size_t row_stride_;              // floats from one copied input row to the next
  const size_t chunk_height_;            // rows of each phase that are computed together
  std::vector<phase_macs> phases_;       // [row phase][column phase]
};

// Whether each channel is upsampled to twice its width, and all windows contain an input element. The padding must not
// be long, since everything between the first window and the input is copied.
bool doubles_width(const convolution& conv) {
  const auto has_input_in_every_window = [](const window_axis& axis, int64_t input_dilation) {
    return std::gcd(axis.dilation, input_dilation) == 1 && axis.window_size >= input_dilation &&
           axis.out_size >= input_dilation && axis.padding_before < window_span(axis) &&
           -axis.padding_before < axis.in_size;
  };
  return conv.input_channels == 1 && conv.output_channels == 1 && conv.input_column_dilation == 2 &&
         conv.x_axis.out_size < 1 << 13 && has_input_in_every_window(conv.y_axis, conv.input_row_dilation) &&
         has_input_in_every_window(conv.x_axis, conv.input_column_dilation);
}

float estimate_upsampling_time(const convolution& conv, const layer_size& size) {
  return 0.036f * size.images_times_groups * size.output_positions *
             (size.weights_per_output / static_cast<float>(2 * conv.input_row_dilation) + 7) +
         900;
}

}  // namespace

constexpr convolution_algorithm upsampling{
    "upsampling", construct_and_run<upsampling_convolution>,
    supports_input_dilation | supports_initial_bias | supports_transposed_weights | applies_normalization,
    estimate_upsampling_time, doubles_width};

}  // namespace velt
