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

// Returns which window contains each element of one vector (block) of a row. Windows don't overlap, but there can be
// elements between them: with windows of 2 elements at a step of 3, the elements 0 to 5 are in the windows 0 0 - 1 1 -.
// `window_offsets` has the number of the window, counted from `first_window`, and `covered_mask` has a bit for each
// element that is in a window.
block_windows find_windows_of_block(const window_axis& x_axis, int64_t block_index) {
  const int64_t first_position = block_index * floats_per_vector + x_axis.padding_before;
  const auto find_window = [&](int64_t position) {
    return static_cast<int32_t>(std::min(position / x_axis.step, x_axis.out_size - 1));
  };
  block_windows block{};
  block.first_window = find_window(first_position);
  for (int64_t lane = 0; lane < floats_per_vector; ++lane) {
    const int64_t position = first_position + lane;
    const int32_t window = find_window(position);
    block.window_offsets[lane] = window - block.first_window;
    const bool is_covered = position - window * x_axis.step < x_axis.window_size;
    if (is_covered) block.covered_mask |= uint32_t{1} << lane;
  }
  return block;
}

// Returns which window contains each element of a row, for each vector (block) of 16 elements. Windows mustn't overlap.
// The pattern is periodic, except for `first_window`: with a step of 3, it repeats after 3 blocks, in which 16 windows
// begin. So only the first period and the end of the row are computed.
call_vector<block_windows> find_block_windows(const window_axis& x_axis) {
  const int64_t block_count = (x_axis.in_size - 1) / floats_per_vector + 1;
  const int64_t blocks_per_period = x_axis.step / std::gcd(x_axis.step, int64_t{floats_per_vector});
  const int64_t windows_per_period = blocks_per_period * floats_per_vector / x_axis.step;
  call_vector<block_windows> blocks;
  blocks.reserve(static_cast<size_t>(block_count));
  for (int64_t i = 0; i < block_count; ++i) {
    // Like the windows, this position counts from the start of the padding.
    const int64_t end_position = (i + 1) * floats_per_vector + x_axis.padding_before;
    const bool is_before_last_window_end = end_position <= x_axis.out_size * x_axis.step;
    if (i < blocks_per_period || !is_before_last_window_end) {
      blocks.push_back(find_windows_of_block(x_axis, i));
      continue;
    }
    block_windows block = blocks[static_cast<size_t>(i - blocks_per_period)];
    block.first_window += static_cast<int32_t>(windows_per_period);
    blocks.push_back(block);
  }
  return blocks;
}

}  // namespace

sum_gradient::sum_gradient(const window_axis& y_axis, const window_axis& x_axis, float gap_value)
    : y_axis_(trim_windows(y_axis)), x_axis_(trim_windows(x_axis)), gap_value_(gap_value) {
  const bool do_windows_overlap = y_axis_.step < y_axis_.window_size || x_axis_.step < x_axis_.window_size;
  if (!do_windows_overlap) blocks_ = find_block_windows(x_axis_);
}

void sum_gradient::distribute_window_values(const float* window_values, float* plane, ptrdiff_t row_stride,
                                            const options& options) const {
  if (blocks_.empty()) return add_overlapping_windows(window_values, plane, row_stride, options);
  select_kernels_for_cpu(pool_gradient_table)
      .broadcast_window_values({.window_values = window_values, .out_plane = plane, .row_stride = row_stride,
                                .y_axis = y_axis_, .x_axis = x_axis_, .windows_by_block = blocks_.data(),
                                .accumulates = options.accumulates, .factor = options.factor});
}

// Adds the windows row by row. For each row of windows, stores their values in a buffer, each at the position where its
// window begins. With windows of 3 elements at a step of 2 and the values a, b and c, the buffer has
//
//   0 0 a 0 b 0 c 0
//
// The windows that contain element i of a row without padding begin at the elements i - 2 to i. So their values are
// adjacent in the buffer, from position i on. The zeros are `gap_value_`, for which a caller can choose another value.
void sum_gradient::add_overlapping_windows(const float* window_values, float* plane, ptrdiff_t row_stride,
                                           const options& options) const {
  if (!options.accumulates)
    for (int64_t y = 0; y < y_axis_.in_size; ++y) std::fill_n(plane + y * row_stride, x_axis_.in_size, 0.0f);
  const int64_t first_window_position = x_axis_.window_size - 1;
  const int64_t padded_length = std::max(x_axis_.in_size + x_axis_.padding_before, x_axis_.out_size * x_axis_.step);
  const int64_t buffer_length = first_window_position + padded_length;
  auto* const dilated_values = static_cast<float*>(thread_scratch(static_cast<size_t>(buffer_length) * sizeof(float)));
  std::fill_n(dilated_values, buffer_length, gap_value_);
  for (int64_t y = 0; y < y_axis_.out_size; ++y, window_values += x_axis_.out_size) {
    for (int64_t x = 0; x < x_axis_.out_size; ++x)
      dilated_values[first_window_position + x * x_axis_.step] = window_values[x] * options.factor;
    const window_axis::taps row_taps = taps_in_input(y_axis_, y);
    for (int64_t i = 0; i < row_taps.tap_count; ++i) {
      float* const row = plane + (row_taps.first_input_position + i) * row_stride;
      add_windows_to_row(row, dilated_values + x_axis_.padding_before, options.rounds_to_bf16);
    }
  }
}

// Adds to each element of the row the values of all windows that contain it. `dilated_values` begins with the window
// that ends at the first element of the row.
void sum_gradient::add_windows_to_row(float* row, const float* dilated_values, bool rounds_to_bf16) const {
  const auto add_window_sums = select_kernels_for_cpu(pool_gradient_table).add_window_sums;
  const auto row_length = static_cast<size_t>(x_axis_.in_size);
  if (!rounds_to_bf16) return add_window_sums(row, dilated_values, row_length, x_axis_.window_size);
  constexpr int64_t single_window = 1;
  for (int64_t k = 0; k < x_axis_.window_size; ++k) {
    add_window_sums(row, dilated_values + k, row_length, single_window);
    for (size_t x = 0; x < row_length; ++x) row[x] = to_float(to_bf16(row[x]));
  }
}

}  // namespace velt
