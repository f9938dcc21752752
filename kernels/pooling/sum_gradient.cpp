#include "kernels/pooling/sum_gradient.h"

#include "foundation/element.h"
#include "foundation/thread_scratch.h"

#include <numeric>

namespace velt {
namespace {

// Removes the part of the windows that is after the end of the input. The step of a single window is unused, and is set
// to the size of the window, so that windows count as not overlapping.
constexpr window_axis trim_windows(window_axis axis) {
  axis.window_size = std::min(axis.window_size, axis.in_size + axis.padding_before);
  if (axis.out_size == 1) axis.step = std::max<int64_t>(1, axis.window_size);
  return axis;
}

// Returns which windows contain the elements of a row, for each vector (block) of elements. The pattern is periodic,
// except for `first_window`.
std::vector<block_windows> find_block_windows(const window_axis& x_axis) {
  std::vector<block_windows> blocks(static_cast<size_t>((x_axis.in_size - 1) / floats_per_vector + 1));
  // number of blocks after which the pattern repeats
  const int64_t period = x_axis.step / std::gcd(x_axis.step, int64_t{floats_per_vector});
  for (int64_t i = 0; i < std::ssize(blocks); ++i) {
    block_windows& block = blocks[static_cast<size_t>(i)];
    const int64_t first_position = i * floats_per_vector + x_axis.padding_before;
    if (i >= period && first_position + floats_per_vector <= x_axis.out_size * x_axis.step) {
      block = blocks[static_cast<size_t>(i - period)];
      block.first_window += static_cast<int32_t>(period * floats_per_vector / x_axis.step);
      continue;
    }
    for (int64_t lane = 0; lane < floats_per_vector; ++lane) {
      const int64_t window_index = std::min((first_position + lane) / x_axis.step, x_axis.out_size - 1);
      if (lane == 0) block.first_window = static_cast<int32_t>(window_index);
      block.window_offsets[lane] = static_cast<int32_t>(window_index) - block.first_window;
      block.covered_mask |= uint32_t{first_position + lane - window_index * x_axis.step < x_axis.window_size} << lane;
    }
  }
  return blocks;
}

}  // namespace

sum_gradient::sum_gradient(const window_axis& y_axis, const window_axis& x_axis, float gap_value)
    : y_axis_(trim_windows(y_axis)), x_axis_(trim_windows(x_axis)), gap_value_(gap_value) {
  if (y_axis_.step >= y_axis_.window_size && x_axis_.step >= x_axis_.window_size) blocks_ = find_block_windows(x_axis_);
}

void sum_gradient::add_windows_to_row(float* row, const float* dilated_values, bool rounds_to_bf16) const {
  const auto add_window_sums = select_kernels_for_cpu(pool_gradient_table).add_window_sums;
  const auto row_length = static_cast<size_t>(x_axis_.in_size);
  if (!rounds_to_bf16) return add_window_sums(row, dilated_values, row_length, x_axis_.window_size);
  for (int64_t k = 0; k < x_axis_.window_size; ++k) {
    add_window_sums(row, dilated_values + k, row_length, 1);
    for (size_t x = 0; x < row_length; ++x) row[x] = to_float(to_bf16(row[x]));
  }
}

void sum_gradient::distribute_window_values(const float* window_values, float factor, float* plane,
                                            ptrdiff_t row_stride, bool accumulates, bool rounds_to_bf16) const {
  if (!blocks_.empty())
    return select_kernels_for_cpu(pool_gradient_table)
        .broadcast_window_values(
            {window_values, plane, row_stride, y_axis_, x_axis_, blocks_.data(), accumulates, factor});
  for (int64_t y = 0; y < y_axis_.in_size && !accumulates; ++y)
    std::fill_n(plane + y * row_stride, x_axis_.in_size, 0.0f);
  // Stores the value of each window at the position where the window begins, so that the values that are added to one
  // element are adjacent: the windows that contain the element begin at most one window size before it.
  const int64_t first_window_offset = x_axis_.window_size - 1, output_count = x_axis_.out_size, step = x_axis_.step,
                dilated_length =
                    first_window_offset + std::max(x_axis_.in_size + x_axis_.padding_before, output_count * step);
  auto* const dilated_values = static_cast<float*>(thread_scratch(static_cast<size_t>(dilated_length) * sizeof(float)));
  std::fill_n(dilated_values, dilated_length, gap_value_);
  for (int64_t y = 0; y < y_axis_.out_size; ++y, window_values += output_count) {
    for (int64_t i = 0; i < output_count; ++i)
      dilated_values[first_window_offset + i * step] = window_values[i] * factor;
    const window_axis::taps row_taps = taps_in_input(y_axis_, y);
    for (int64_t i = 0; i < row_taps.tap_count; ++i)
      add_windows_to_row(plane + (row_taps.first_input_position + i) * row_stride,
                         dilated_values + x_axis_.padding_before, rounds_to_bf16);
  }
}

}  // namespace velt
