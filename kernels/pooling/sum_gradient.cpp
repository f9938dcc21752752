#include "kernels/pooling/sum_gradient.h"

#include "foundation/element.h"
#include "foundation/thread_scratch.h"

#include <numeric>

namespace velt {
namespace {

// Removes the part of the windows that is after the end of the input. If there is a single window, its step is unused,
// and is set to the size of the window, so that windows don't overlap.
constexpr window_axis trim_windows(window_axis axis) {
  axis.window = std::min(axis.window, axis.in + axis.padding_before);
  if (axis.out == 1) axis.step = std::max<int64_t>(1, axis.window);
  return axis;
}

// Returns for each block of a row which windows contain its elements. The pattern is periodic, except for
// `first_window`.
std::vector<block_windows> find_block_windows(const window_axis& columns) {
  std::vector<block_windows> blocks(static_cast<size_t>((columns.in - 1) / pool_block + 1));
  // number of blocks after which the pattern repeats
  const int64_t period = columns.step / std::gcd(columns.step, int64_t{pool_block});
  for (int64_t i = 0; i < std::ssize(blocks); ++i) {
    block_windows& block = blocks[static_cast<size_t>(i)];
    const int64_t begin = i * pool_block + columns.padding_before;
    if (i >= period && begin + pool_block <= columns.out * columns.step) {
      block = blocks[static_cast<size_t>(i - period)];
      block.first_window += static_cast<int32_t>(period * pool_block / columns.step);
      continue;
    }
    for (int64_t k = 0; k < pool_block; ++k) {
      const int64_t window = std::min((begin + k) / columns.step, columns.out - 1);
      if (k == 0) block.first_window = static_cast<int32_t>(window);
      block.window_offset[k] = static_cast<int32_t>(window) - block.first_window;
      block.covered |= uint32_t{begin + k - window * columns.step < columns.window} << k;
    }
  }
  return blocks;
}

}  // namespace

sum_gradient::sum_gradient(const window_axis& rows, const window_axis& columns, float gap_value)
    : rows_(trim_windows(rows)), columns_(trim_windows(columns)), gap_value_(gap_value) {
  if (rows_.step >= rows_.window && columns_.step >= columns_.window) blocks_ = find_block_windows(columns_);
}

void sum_gradient::add_windows_to_row(float* row, const float* spaced_values, bool rounds_to_bf16) const {
  const auto add = for_this_processor(pool_gradient_table).add_window_sums;
  const auto n = static_cast<size_t>(columns_.in);
  if (!rounds_to_bf16) return add(row, spaced_values, n, columns_.window);
  for (int64_t k = 0; k < columns_.window; ++k) {
    add(row, spaced_values + k, n, 1);
    for (size_t x = 0; x < n; ++x) row[x] = to_float(to_bf16(row[x]));
  }
}

void sum_gradient::distribute_window_values(const float* window_values, float factor, float* plane,
                                            ptrdiff_t row_stride, bool accumulates, bool rounds_to_bf16) const {
  if (!blocks_.empty())
    return for_this_processor(pool_gradient_table)
        .broadcast_window_values(
            {window_values, plane, row_stride, rows_, columns_, blocks_.data(), accumulates, factor});
  for (int64_t y = 0; y < rows_.in && !accumulates; ++y) std::fill_n(plane + y * row_stride, columns_.in, 0.0f);
  // Each window's value is stored at the position where the window begins. An element at position x is in the windows
  // that begin at most one window size before x, so the values to add are contiguous.
  const int64_t first_window_offset = columns_.window - 1, output_count = columns_.out, step = columns_.step,
                length = first_window_offset + std::max(columns_.in + columns_.padding_before, output_count * step);
  auto* const spaced_values = static_cast<float*>(thread_scratch(static_cast<size_t>(length) * sizeof(float)));
  std::fill_n(spaced_values, length, gap_value_);
  for (int64_t y = 0; y < rows_.out; ++y, window_values += output_count) {
    for (int64_t i = 0; i < output_count; ++i)
      spaced_values[first_window_offset + i * step] = window_values[i] * factor;
    const window_axis::taps row_taps = taps_in_input(rows_, y);
    for (int64_t i = 0; i < row_taps.count; ++i)
      add_windows_to_row(plane + (row_taps.position + i) * row_stride, spaced_values + columns_.padding_before, rounds_to_bf16);
  }
}

}  // namespace velt
