#include "kernels/convolution/gradient/partial_sums.h"

#include <algorithm>

namespace velt {

// --- Pixels of a partial sum -----------------------------------------------------------------------------------------

namespace {

// Always inlined, since the gradients of small layers would otherwise take 15 % longer.
[[gnu::always_inline]] inline void add_unless_empty(pixel_grids& grids, const pixel_grid& grid) {
  if (grid.rows.count > 0 && grid.columns.count > 0) grids.push_back(grid);
}
pixel_grids list_unless_empty(const pixel_grid& grid) {
  pixel_grids grids;
  add_unless_empty(grids, grid);
  return grids;
}

// Returns the pixels that a partial sum adds, for gradient_order::blocks and blocks_by_row. A block has 4 or 8 columns.
// The columns in full blocks are distributed to the sums 0 to 7 in turn, and those after the last full block belong to
// the other sums. gradient_order::blocks has blocks of 4 columns, and makes two passes over the rows. With 15 columns,
// for example, the first pass adds columns 0 to 7 to the eight sums, and the second one adds the last full block,
// columns 8 to 11, to the sums of columns 0 to 3. Columns 12, 13 and 14 each have their own sum.
pixel_grids select_block_pixels(const weight_subset& subset, size_t sum_index, const weight_outputs& outputs) {
  const strided_range rows = select_all(outputs.strip_rows);
  pixel_grids grids;
  if (sum_index < 8) {
    for (size_t pass = 0; pass < pass_count(subset.order); ++pass) {
      if (outputs.pass != all_passes && outputs.pass != pass) continue;
      const range columns = subset.interleaved_columns(outputs.column_count, pass);
      const size_t first_column = column_of_partial_sum[sum_index];
      add_unless_empty(grids, {.rows = rows, .columns = select_every_nth(8, first_column, columns)});
    }
    return grids;
  }
  // The columns after the last full block are added in the first pass.
  if (outputs.pass != all_passes && outputs.pass != 0) return grids;
  // `outputs` are those at which the weight is used, so columns count from the first of these.
  const range last_columns{subset.columns_in_blocks(outputs.column_count), outputs.column_count};
  // With gradient_order::blocks_by_row, sum 8 has all of these columns. With gradient_order::blocks, each of them has
  // its own sum. Blocks have 4 columns, so up to 3 columns are left, and they start at a multiple of 4. Selecting every
  // fourth column then selects a single one: the first for sum 8, the second for sum 9, and the third for sum 10.
  const bool has_sum_per_column = subset.order == gradient_order::blocks;
  const strided_range columns =
      has_sum_per_column ? select_every_nth(4, sum_index - 8, last_columns) : select_all(last_columns);
  add_unless_empty(grids, {.rows = rows, .columns = columns});
  return grids;
}

// Returns which columns an interleaved partial sum adds: those whose index has the returned remainder modulo the number
// of partial sums. Partial sums are merged in the order of their indices, so the remainders determine which columns are
// added to each other first: with interleaved_8, columns 0 and 4, then 1 and 5, and so on.
size_t find_column_remainder(gradient_order order, size_t sum_index) {
  constexpr size_t remainders_of_4[] = {0, 3, 2, 1}, remainders_of_8[] = {0, 4, 1, 5, 2, 6, 3, 7};
  switch (order) {
    case gradient_order::interleaved_4: return remainders_of_4[sum_index];
    case gradient_order::interleaved_8: return remainders_of_8[sum_index];
    default: return sum_index;
  }
}

// Returns the pixels that a partial sum adds, for gradient_order::interleaved_2 to interleaved_8. Columns are
// distributed in groups that have a column for each partial sum. The columns after the last full group are distributed
// in groups of half that size, and so on, down to groups of 1. With 4 partial sums, for example, 11 columns form two
// groups of 4, a group of 2 and a group of 1. But columns after the last full block of subset.block_columns columns
// always form groups of 1, so they are added to a single sum.
pixel_grids select_interleaved_pixels(const weight_subset& subset, size_t sum_index, const weight_outputs& outputs) {
  // The sum adds the column with this index in each group, if the group has so many columns.
  const size_t remainder = find_column_remainder(subset.order, sum_index);
  const size_t columns_in_blocks = subset.columns_in_blocks(outputs.column_count);
  pixel_grids grids;
  size_t first_column = 0;
  for (size_t group_size = partial_sum_count(subset.order); group_size > 0; group_size /= 2) {
    // Sizes of groups and blocks are powers of two, so end_column is always a multiple of group_size.
    const size_t columns_in_groups = outputs.column_count / group_size * group_size;
    const size_t end_column = group_size == 1 ? columns_in_groups : std::min(columns_in_groups, columns_in_blocks);
    if (remainder < group_size)
      add_unless_empty(grids, {.rows = select_all(outputs.strip_rows),
                               .columns = select_every_nth(group_size, remainder, {first_column, end_column})});
    first_column = end_column;
  }
  return grids;
}

// Returns the pixels that a partial sum of gradient_order::interleaved_8x8 adds. The last rows and columns are those
// after the full groups of eight:
// - sums 0 to 63: pixels in full groups of rows and columns. Sum 8 * i + k has row k of each group of rows, and column
//   column_of_partial_sum[i] of each group of columns.
// - sums 64 to 71 (from last_columns_sums_begin on): the last columns. Sum 64 + k has row k of each group of rows.
// - sum 72 (corner_sum_index): the last columns of the last rows.
// - sums 73 to 80 (from last_rows_sums_begin on): the other columns of the last rows. Sum 73 + i has column
//   column_of_partial_sum[i] of each group of columns.
//
// Sums are merged in pairs in the order of their indices, so adjacent rows are merged first.
pixel_grid select_8x8_pixels(size_t sum_index, const weight_outputs& outputs) {
  const size_t rows_rounded_to_8 = outputs.row_count / 8 * 8, columns_rounded_to_8 = outputs.column_count / 8 * 8;
  // A strip may have no rows in groups, or no last rows. The range then ends before it begins, which counts as empty.
  const range rows_in_groups{outputs.strip_rows.begin, std::min(outputs.strip_rows.end, rows_rounded_to_8)};
  const range last_rows{std::max(outputs.strip_rows.begin, rows_rounded_to_8), outputs.strip_rows.end};
  const range columns_in_groups{0, columns_rounded_to_8}, last_columns{columns_rounded_to_8, outputs.column_count};
  if (sum_index < last_columns_sums_begin)
    return {.rows = select_every_nth(8, sum_index % 8, rows_in_groups),
            .columns = select_every_nth(8, column_of_partial_sum[sum_index / 8], columns_in_groups)};
  if (sum_index < corner_sum_index)
    return {.rows = select_every_nth(8, sum_index - last_columns_sums_begin, rows_in_groups),
            .columns = select_all(last_columns)};
  if (sum_index == corner_sum_index) return {.rows = select_all(last_rows), .columns = select_all(last_columns)};
  return {.rows = select_all(last_rows),
          .columns = select_every_nth(8, column_of_partial_sum[sum_index - last_rows_sums_begin], columns_in_groups)};
}

}  // namespace

pixel_grids pixels_of_partial_sum(const weight_subset& subset, size_t sum_index, const weight_outputs& outputs) {
  switch (subset.order) {
    case gradient_order::blocks:
    case gradient_order::blocks_by_row: return select_block_pixels(subset, sum_index, outputs);
    case gradient_order::interleaved_8x8: return list_unless_empty(select_8x8_pixels(sum_index, outputs));
    case gradient_order::sequential:
      return list_unless_empty({.rows = select_all(outputs.strip_rows),
                                .columns = select_all({0, outputs.column_count})});
    default: return select_interleaved_pixels(subset, sum_index, outputs);
  }
}

// --- Choosing the order ----------------------------------------------------------------------------------------------

bool is_pointwise(const convolution_shape& shape) {
  const window_axis& y_axis = shape.y_axis;
  const window_axis& x_axis = shape.x_axis;
  return shape.tap_count() == 1 && y_axis.step == 1 && x_axis.step == 1 && y_axis.padding_before == 0 &&
         x_axis.padding_before == 0 && y_axis.in_size == y_axis.out_size && x_axis.in_size == x_axis.out_size;
}

convolution_shape with_flattened_rows(convolution_shape shape, gradient_order order) {
  if (!is_pointwise(shape) || is_image_major(order)) return shape;
  const auto pixel_count = static_cast<int64_t>(shape.output_plane_size());
  shape.x_axis = {.in_size = pixel_count, .out_size = pixel_count};
  shape.y_axis = {};
  if (is_row_major(order)) {
    const auto image_count = static_cast<int64_t>(shape.images);
    shape.y_axis = {.in_size = image_count, .out_size = image_count};
    shape.images = 1;
  }
  return shape;
}

// The results depend bit for bit on the order of summation. So the numbers below are part of the library's behaviour:
// they aren't tuned, and mustn't change.
namespace {

bool has_step(const convolution_shape& shape) { return shape.y_axis.step != 1 || shape.x_axis.step != 1; }

bool is_summed_in_8x8_groups(const convolution_shape& shape) {
  constexpr int64_t min_size = 52;                     // minimum output rows and columns
  return !has_step(shape) && shape.y_axis.out_size >= min_size && shape.x_axis.out_size >= min_size;
}

// Input channels are interleaved in batches whose planes have at most 2^18 bytes in all images. Returns the number of
// channels in a batch: a multiple of 8, or 0 if the planes are too large.
size_t interleaved_batch_size(const convolution_shape& shape) {
  constexpr size_t max_batch_bytes = 0x40000;
  const size_t inputs = shape.input_channels, inputs_rounded_to_8 = inputs / 8 * 8;
  const size_t bytes_per_input = sizeof(float) * shape.images * shape.input_plane_size();
  if (bytes_per_input * inputs_rounded_to_8 <= max_batch_bytes) return inputs_rounded_to_8;
  // The quotient has to be computed in single precision, which can round it up or down.
  const auto bytes_of_all_inputs = static_cast<float>(bytes_per_input * inputs);
  const float batch_share = static_cast<float>(max_batch_bytes) / bytes_of_all_inputs;
  return static_cast<size_t>(batch_share * static_cast<float>(inputs)) / 8 * 8;
}

// Returns the number of input channels whose gradients are summed in the orders interleaved_2 to interleaved_8. These
// are the first channels.
size_t count_interleaved_inputs(const convolution_shape& shape) {
  const size_t inputs = shape.input_channels;
  const bool can_interleave =
      is_pointwise(shape) ? shape.output_channels >= 4 && inputs >= 8 && shape.output_plane_size() <= 195
                          : !has_step(shape) && inputs >= 9;
  const size_t batch_size = can_interleave ? interleaved_batch_size(shape) : 0;
  if (batch_size == 0) return 0;
  // The last batch is only interleaved if it also has a multiple of 8 channels.
  const size_t last_batch_size = inputs % batch_size;
  return last_batch_size % 8 == 0 ? inputs : inputs - last_batch_size;
}

// Output channels are divided into groups of four, a pair, and a single channel. Their gradients are summed in
// different orders.
struct summation { gradient_order order; size_t block_columns; };
struct group_summations { summation fours, pair, single; };

constexpr group_summations interleaved_sums = {.fours = {gradient_order::interleaved_2, 2},
                                               .pair = {gradient_order::interleaved_4, 2},
                                               .single = {gradient_order::interleaved_8, 2}};
constexpr group_summations pointwise_interleaved_sums = {.fours = {gradient_order::interleaved_2, 4},
                                                         .pair = {gradient_order::interleaved_4, 4},
                                                         .single = {gradient_order::interleaved_8, 4}};
constexpr group_summations block_sums = {.fours = {gradient_order::blocks, 4},
                                         .pair = {gradient_order::blocks, 4},
                                         .single = {gradient_order::blocks_by_row, 4}};
constexpr group_summations pointwise_block_sums = {.fours = {gradient_order::blocks_by_row, 8},
                                                   .pair = {gradient_order::blocks_by_row, 4},
                                                   .single = {gradient_order::blocks_by_row, 4}};

// Adds a subset, or extends the last one if the new subset continues it with other output channels.
void add_subset(call_vector<weight_subset>& subsets, const weight_subset& subset) {
  if (subset.output_channels.size() == 0) return;
  weight_subset* const last = subsets.empty() ? nullptr : &subsets.back();
  const bool continues_last = last && last->output_channels.end == subset.output_channels.begin &&
                              last->order == subset.order && last->block_columns == subset.block_columns;
  if (continues_last) last->output_channels.end = subset.output_channels.end;
  else subsets.push_back(subset);
}

// Adds the subsets with the given input channels. Output channels are split into slices of at least 16 channels, the
// larger slices last. Each slice has its own groups. In a slice of 23 channels, for example, the first 20 channels are
// summed like `fours`, the next two like `pair`, and the last one like `single`. The results depend bit for bit on this
// division, so it mustn't change.
void add_subsets_of_inputs(call_vector<weight_subset>& subsets, range inputs, size_t output_count,
                           const group_summations& sums) {
  if (inputs.size() == 0) return;
  const auto add_group = [&](range outputs, const summation& sum) {
    add_subset(subsets, {.output_channels = outputs,
                         .input_channels = inputs,
                         .order = sum.order,
                         .block_columns = sum.block_columns});
  };
  const size_t slice_count = std::clamp<size_t>(output_count / 16, 1, 16);
  const size_t min_slice_size = output_count / slice_count, larger_slice_count = output_count % slice_count;
  size_t begin = 0;
  for (size_t slice = 0; slice < slice_count; ++slice) {
    const bool is_larger = slice >= slice_count - larger_slice_count;
    const size_t slice_size = is_larger ? min_slice_size + 1 : min_slice_size;
    const size_t end_of_fours = begin + slice_size / 4 * 4, end_of_pairs = begin + slice_size / 2 * 2;
    add_group({begin, end_of_fours}, sums.fours);
    add_group({end_of_fours, end_of_pairs}, sums.pair);
    add_group({end_of_pairs, begin + slice_size}, sums.single);
    begin += slice_size;
  }
}

}  // namespace

// Layers with strided weights, and those with large images and steps of 1, have a single order. In other layers, the
// first input channels use the orders interleaved_2 to interleaved_8 if there are enough of them, and the others use
// blocks. The results depend bit for bit on these orders, so they mustn't change.
call_vector<weight_subset> plan_gradient_orders(const convolution_shape& shape) {
  weight_subset all_weights{.output_channels = {0, shape.output_channels},
                            .input_channels = {0, shape.input_channels},
                            .order = gradient_order::sequential,
                            .block_columns = SIZE_MAX};
  if (!shape.are_weights_packed) return {all_weights};
  if (is_summed_in_8x8_groups(shape)) {
    all_weights.order = gradient_order::interleaved_8x8;
    all_weights.block_columns = 8;
    return {all_weights};
  }
  const bool is_pointwise_layer = is_pointwise(shape);
  const size_t interleaved_inputs = count_interleaved_inputs(shape);
  call_vector<weight_subset> subsets;
  add_subsets_of_inputs(subsets, {0, interleaved_inputs}, shape.output_channels,
                        is_pointwise_layer ? pointwise_interleaved_sums : interleaved_sums);
  add_subsets_of_inputs(subsets, {interleaved_inputs, shape.input_channels}, shape.output_channels,
                        is_pointwise_layer ? pointwise_block_sums : block_sums);
  return subsets;
}

}  // namespace velt
