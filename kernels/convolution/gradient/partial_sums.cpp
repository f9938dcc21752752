#include "kernels/convolution/gradient/partial_sums.h"

#include "kernels/convolution/gradient/area_packer.h"

#include <algorithm>

namespace velt {
namespace {

// The columns of the partial sums of gradient_order::interleaved_8: partial sum i adds column
// interleaved_columns_order[i] of every eight adjacent columns. The columns after the last group of eight are
// distributed in groups of 4, 2 and 1, to fewer partial sums.
constexpr size_t interleaved_columns_order[] = {0, 4, 1, 5, 2, 6, 3, 7};

// Returns which columns an interleaved partial sum adds: those whose index has the returned remainder modulo the number
// of partial sums.
size_t find_column_remainder(gradient_order order, size_t sum_index) {
  if (order == gradient_order::interleaved_2) return sum_index;
  return order == gradient_order::interleaved_4 ? (4 - sum_index) % 4 : interleaved_columns_order[sum_index];
}

}  // namespace

pixel_grids pixels_of_partial_sum(const weight_subset& subset, size_t sum_index, size_t row_count, range rows,
                                  size_t column_count, size_t pass) {
  const size_t columns_rounded_to_8 = column_count / 8 * 8, columns_in_blocks = subset.columns_in_blocks(column_count),
               rows_rounded_to_8 = row_count / 8 * 8;
  const range rows_in_groups{rows.begin, std::min(rows.end, rows_rounded_to_8)},
      last_rows{std::max(rows.begin, rows_rounded_to_8), rows.end};
  const strided_range all_rows = select_every_nth(1, 0, rows),
                      last_columns = select_every_nth(1, 0, {columns_rounded_to_8, column_count});
  pixel_grids grids;
  const auto add_grid = [&](const strided_range& grid_rows, const strided_range& grid_columns) {
    if (grid_rows.count && grid_columns.count) grids.push_back({grid_rows, grid_columns});
  };
  switch (subset.order) {
    // The first 64 partial sums have the full groups of eight rows and columns. The next ones have the last columns,
    // the corner, and the last rows.
    case gradient_order::interleaved_8x8:
      if (sum_index < 64)
        add_grid(select_every_nth(8, sum_index % 8, rows_in_groups),
                 select_every_nth(8, pairwise_columns[sum_index / 8], {0, columns_rounded_to_8}));
      else if (sum_index < corner_sum_index)
        add_grid(select_every_nth(8, sum_index - 64, rows_in_groups), last_columns);
      else
        add_grid(select_every_nth(1, 0, last_rows),
                 sum_index == corner_sum_index
                     ? last_columns
                     : select_every_nth(8, pairwise_columns[sum_index - 73], {0, columns_rounded_to_8}));
      break;
    case gradient_order::sequential: add_grid(all_rows, select_every_nth(1, 0, {0, column_count})); break;
    case gradient_order::blocks:
      if (pass != 1)
        add_grid(all_rows, sum_index < 8 ? select_every_nth(8, pairwise_columns[sum_index], {0, columns_rounded_to_8})
                                         : select_every_nth(4, sum_index - 8, {columns_in_blocks, column_count}));
      if (pass != 0 && sum_index < 8)
        add_grid(all_rows, select_every_nth(8, pairwise_columns[sum_index], {columns_rounded_to_8, columns_in_blocks}));
      break;
    case gradient_order::blocks_by_row:
      add_grid(all_rows, sum_index < 8 ? select_every_nth(8, pairwise_columns[sum_index], {0, columns_in_blocks})
                                       : select_every_nth(1, 0, {columns_in_blocks, column_count}));
      break;
    // Columns are distributed to the partial sums in groups that have a column for each partial sum. The columns after
    // the last full group are distributed in groups of half that size, and so on, down to groups of 1.
    default:
      for (size_t stride = partial_sum_count(subset.order), first_column = 0, end_column = 0; stride > 0;
           stride /= 2, first_column = end_column) {
        end_column = stride == 1 ? column_count : std::min(column_count / stride * stride, columns_in_blocks);
        if (const size_t remainder = find_column_remainder(subset.order, sum_index); remainder < stride)
          add_grid(all_rows, select_every_nth(stride, remainder, {first_column, end_column}));
      }
  }
  return grids;
}

// --- Choosing the order ----------------------------------------------------------------------------------------------

namespace {

constexpr size_t max_cached_bytes = 0x40000;   // working set in bytes, for a slice of output channels

// Returns the number of input channels that are copied together for a slice of output channels: a multiple of 8, or 0
// if none are copied. The quotient has to be computed in single precision.
size_t count_copied_input_channels(const convolution_shape& shape) {
  const size_t inputs = shape.input_channels, channel_bytes = 4 * shape.images * shape.input_plane_size(),
               channels_rounded_to_8 = inputs / 8 * 8;
  if (channel_bytes * channels_rounded_to_8 <= max_cached_bytes) return channels_rounded_to_8;
  const auto all_bytes = static_cast<float>(channel_bytes * inputs);
  return static_cast<size_t>(static_cast<float>(max_cached_bytes) / all_bytes * static_cast<float>(inputs)) / 8 * 8;
}

}  // namespace

bool is_pointwise(const convolution_shape& shape) {
  const window_axis &y_axis = shape.y_axis, &x_axis = shape.x_axis;
  return shape.tap_count() == 1 && y_axis.step == 1 && x_axis.step == 1 && y_axis.padding_before == 0 &&
         x_axis.padding_before == 0 && y_axis.in_size == y_axis.out_size && x_axis.in_size == x_axis.out_size;
}

convolution_shape with_flattened_rows(convolution_shape shape, gradient_order order) {
  if (!is_pointwise(shape) || is_image_major(order)) return shape;
  const auto positions = static_cast<int64_t>(shape.output_plane_size()), images = static_cast<int64_t>(shape.images);
  shape.x_axis = {positions, positions}, shape.y_axis = {};
  if (is_row_major(order)) shape.y_axis = {images, images}, shape.images = 1;
  return shape;
}

std::vector<weight_subset> plan_gradient_orders(const convolution_shape& shape) {
  const size_t inputs = shape.input_channels, outputs = shape.output_channels;
  if (!shape.are_weights_packed) return {{{0, outputs}, {0, inputs}, gradient_order::sequential, SIZE_MAX}};
  const bool is_strided = shape.y_axis.step != 1 || shape.x_axis.step != 1;
  if (!is_strided && shape.y_axis.out_size >= 52 && shape.x_axis.out_size >= 52)
    return {{{0, outputs}, {0, inputs}, gradient_order::interleaved_8x8, 8}};
  const bool is_pointwise_layer = is_pointwise(shape);
  const bool copies_input =
      is_pointwise_layer ? outputs >= 4 && inputs >= 8 && shape.output_plane_size() <= 195 : !is_strided && inputs >= 9;
  const size_t channels_per_copy = copies_input ? count_copied_input_channels(shape) : 0,
               remaining_channels = channels_per_copy ? inputs % channels_per_copy : 0,
               copied_channels = channels_per_copy == 0 ? 0
                                 : remaining_channels % 8 ? inputs - remaining_channels
                                                          : inputs;  // copies the last channels only in groups of 8

  // Output channels are split into slices of at least 16, the larger slices last. Each slice has groups of four
  // channels, then a pair, and then a single channel. The gradients of these are summed in different orders.
  std::vector<weight_subset> subsets;
  const size_t output_slices = std::clamp<size_t>(outputs / 16, 1, 16);
  for (const range inputs_range : {range{0, copied_channels}, range{copied_channels, inputs}})
    for (size_t slice = 0, first_channel = 0, end_channel = 0; slice < output_slices && length(inputs_range) > 0;
         ++slice, first_channel = end_channel) {
      end_channel = first_channel + outputs / output_slices + (slice >= output_slices - outputs % output_slices);
      const size_t end_of_fours = first_channel + (end_channel - first_channel) / 4 * 4,
                   end_of_pairs = first_channel + (end_channel - first_channel) / 2 * 2;
      const auto add_subset = [&](range channels, gradient_order order, size_t block_columns,
                                  gradient_order order_if_copied) {
        weight_subset subset{channels, inputs_range, order, block_columns};
        if (inputs_range.end == copied_channels)
          subset.order = order_if_copied, subset.block_columns = is_pointwise_layer ? 4 : 2;
        const bool extends_previous = !subsets.empty() && subsets.back().output_channels.end == channels.begin &&
                                      subsets.back().order == subset.order &&
                                      subsets.back().block_columns == subset.block_columns;
        if (extends_previous) subsets.back().output_channels.end = channels.end;
        else if (length(channels) > 0) subsets.push_back(subset);
      };
      const gradient_order default_order = is_pointwise_layer ? gradient_order::blocks_by_row : gradient_order::blocks;
      add_subset({first_channel, end_of_fours}, default_order, is_pointwise_layer ? 8 : 4,
                 gradient_order::interleaved_2);
      add_subset({end_of_fours, end_of_pairs}, default_order, 4, gradient_order::interleaved_4);
      add_subset({end_of_pairs, end_channel}, gradient_order::blocks_by_row, 4, gradient_order::interleaved_8);
    }
  return subsets;
}

}  // namespace velt
