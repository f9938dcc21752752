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
std::vector<block_windows> find_block_windows(const window_axis& columns) {
  std::vector<block_windows> blocks(static_cast<size_t>((columns.in_size - 1) / floats_per_vector + 1));
  // number of blocks after which the pattern repeats
  const int64_t period = columns.step / std::gcd(columns.step, int64_t{floats_per_vector});
  for (int64_t i = 0; i < std::ssize(blocks); ++i) {
    block_windows& block = blocks[static_cast<size_t>(i)];
    const int64_t first_position = i * floats_per_vector + columns.padding_before;
    if (i >= period && first_position + floats_per_vector <= columns.out_size * columns.step) {
      block = blocks[static_cast<size_t>(i - period)];
      block.first_window += static_cast<int32_t>(period * floats_per_vector / columns.step);
      continue;
    }
    for (int64_t lane = 0; lane < floats_per_vector; ++lane) {
      const int64_t window_index = std::min((first_position + lane) / columns.step, columns.out_size - 1);
      if (lane == 0) block.first_window = static_cast<int32_t>(window_index);
      block.window_offsets[lane] = static_cast<int32_t>(window_index) - block.first_window;
      block.covered_mask |= uint32_t{first_position + lane - window_index * columns.step < columns.window_size} << lane;
    }
  }
  return blocks;
}

}  // namespace

sum_gradient::sum_gradient(const window_axis& rows, const window_axis& columns, float gap_value)
    : rows_(trim_windows(rows)), columns_(trim_windows(columns)), gap_value_(gap_value) {
  if (rows_.step >= rows_.window_size && columns_.step >= columns_.window_size) blocks_ = find_block_windows(columns_);
}

void sum_gradient::add_windows_to_row(float* row, const float* spaced_values, bool rounds_to_bf16) const {
  const auto add_window_sums = select_kernels_for_cpu(pool_gradient_table).add_window_sums;
  const auto row_length = static_cast<size_t>(columns_.in_size);
  if (!rounds_to_bf16) return add_window_sums(row, spaced_values, row_length, columns_.window_size);
  for (int64_t k = 0; k < columns_.window_size; ++k) {
    add_window_sums(row, spaced_values + k, row_length, 1);
    for (size_t x = 0; x < row_length; ++x) row[x] = to_float(to_bf16(row[x]));
  }
}

void sum_gradient::distribute_window_values(const float* window_values, float factor, float* plane,
                                            ptrdiff_t row_stride, bool accumulates, bool rounds_to_bf16) const {
  if (!blocks_.empty())
    return select_kernels_for_cpu(pool_gradient_table)
        .broadcast_window_values(
            {window_values, plane, row_stride, rows_, columns_, blocks_.data(), accumulates, factor});
  for (int64_t y = 0; y < rows_.in_size && !accumulates; ++y)
    std::fill_n(plane + y * row_stride, columns_.in_size, 0.0f);
  // Stores the value of each window at the position where the window begins, so that the values that are added to one
  // element are adjacent: the windows that contain the element begin at most one window size before it.
  const int64_t first_window_offset = columns_.window_size - 1, output_count = columns_.out_size, step = columns_.step,
                spaced_length =
                    first_window_offset + std::max(columns_.in_size + columns_.padding_before, output_count * step);
  auto* const spaced_values = static_cast<float*>(thread_scratch(static_cast<size_t>(spaced_length) * sizeof(float)));
  std::fill_n(spaced_values, spaced_length, gap_value_);
  for (int64_t y = 0; y < rows_.out_size; ++y, window_values += output_count) {
    for (int64_t i = 0; i < output_count; ++i)
      spaced_values[first_window_offset + i * step] = window_values[i] * factor;
    const window_axis::taps row_taps = taps_in_input(rows_, y);
    for (int64_t i = 0; i < row_taps.tap_count; ++i)
      add_windows_to_row(plane + (row_taps.first_input_position + i) * row_stride,
                         spaced_values + columns_.padding_before, rounds_to_bf16);
  }
}

}  // namespace velt
