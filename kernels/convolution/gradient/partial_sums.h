// The order in which the gradient of a weight is summed. The sum has a product for each pixel at which the weight was
// used. The pixels are distributed to partial sums. Each partial sum adds its pixels one by one, and then the partial
// sums are merged. A gradient_order defines which pixels each partial sum has, and how partial sums are merged.
//
// pixels_of_partial_sum returns the pixels of a partial sum. plane_gradient.cpp and group_gradient.cpp don't call this
// function, but distribute the pixels in the same way. If you change the distribution, change these files, too.
#pragma once

#include "foundation/call_memory.h"
#include "foundation/loop_nest.h"
#include "foundation/small_vector.h"
#include "kernels/convolution/gradient/weight_gradient.h"

#include <algorithm>
#include <bit>

namespace velt {

enum class gradient_order : uint8_t {
  // The columns in full blocks (see weight_subset::block_columns) are distributed to 8 partial sums in turn. Each
  // column after the last full block has its own partial sum.
  blocks,
  blocks_by_row,       // like `blocks`, but all columns after the last full block share a partial sum
  interleaved_2,       // columns are distributed to 2 partial sums in turn
  interleaved_4,
  interleaved_8,
  // Image by image. Full groups of 8 rows and 8 columns are distributed to 64 partial sums.
  interleaved_8x8,
  sequential           // image by image, in a single sum; for strided weights
};
constexpr bool is_image_major(gradient_order order) { return order >= gradient_order::interleaved_8x8; }

// Returns the number of partial sums for the gradient of a weight. If `order` adds one image after another, these are
// the partial sums of an image.
constexpr size_t partial_sum_count(gradient_order order) {
  switch (order) {
    case gradient_order::blocks: return 8 + 3;         // blocks have 4 columns, so up to 3 columns are left over
    case gradient_order::blocks_by_row: return 8 + 1;
    case gradient_order::interleaved_2: return 2;
    case gradient_order::interleaved_4: return 4;
    case gradient_order::interleaved_8: return 8;
    case gradient_order::interleaved_8x8: return (8 + 1) * (8 + 1);
    case gradient_order::sequential: break;
  }
  return 1;
}

// Whether partial sums add row y of all images before row y + 1. Other orders add one image after another.
constexpr bool is_row_major(gradient_order order) {
  return order == gradient_order::blocks || order == gradient_order::blocks_by_row;
}
// Returns the number of passes over the rows. `blocks` makes two passes: one for the columns in groups of 8, and one
// for a remaining group of 4 columns.
constexpr size_t pass_count(gradient_order order) { return order == gradient_order::blocks ? 2 : 1; }
// The value of pixel_strip::pass for strips that are summed in all passes, one after another.
inline constexpr size_t all_passes = 2;

// The row or column indices first, first + step, first + 2 * step, ... There are `count` of them. Index 0 is the first
// row or column at which the weight was used.
struct strided_range {
  size_t first, count, step;
  constexpr size_t operator[](size_t i) const { return first + i * step; }
  friend bool operator==(const strided_range&, const strided_range&) = default;
};
// Returns the indices in a range that have the given remainder modulo n.
constexpr strided_range select_every_nth(size_t n, size_t remainder, range indices) {
  const size_t first = indices.begin + (remainder + n - indices.begin % n) % n;
  const size_t count = first < indices.end ? (indices.end - first - 1) / n + 1 : 0;
  return {.first = first, .count = count, .step = n};
}
constexpr strided_range select_all(range indices) {
  return {.first = indices.begin, .count = std::max(indices.begin, indices.end) - indices.begin, .step = 1};
}
struct pixel_grid {
  strided_range rows, columns;
  friend bool operator==(const pixel_grid&, const pixel_grid&) = default;
};

// The partial sums of gradient_order::interleaved_8x8:
// - 0 to 63: the full groups of 8 rows and 8 columns. Sum 8 * i + k has row k of each group.
// - 64 to 71: the columns after the full groups. Sum 64 + k has row k of each group.
// - 72: the corner, which is after the full groups of rows and of columns. It starts with the total of the sums above.
// - 73 to 80: the rows after the full groups, distributed by column.
inline constexpr size_t last_columns_sums_begin = 64, corner_sum_index = 72, last_rows_sums_begin = 73;

// Returns the number of partial sums of a weight's gradient that can continue in the next strip of pixels.
constexpr size_t persistent_sum_count(gradient_order order) {
  return std::min(partial_sum_count(order), corner_sum_index);
}
// Maximum number of sums that wait to be merged, including the total of the previous images.
inline constexpr size_t max_unmerged_sums = 8;

// If adjacent sums are merged in pairs, then adjacent totals in pairs, and so on: returns how many merges sum `index`
// completes. For eight sums, these are 0, 1, 0, 2, 0, 1, 0 and 3.
constexpr size_t pairwise_merge_count(size_t index) { return static_cast<size_t>(std::countr_one(index)); }

constexpr size_t merged_sum_count_8x8(size_t sum_index) {
  if (sum_index < last_columns_sums_begin) return pairwise_merge_count(sum_index);
  if (sum_index == corner_sum_index) return 0;
  // The eight sums for the last columns, and those for the last rows, are merged in pairs. Their total is then added to
  // the total of all sums before them.
  const size_t first_sum = sum_index < corner_sum_index ? last_columns_sums_begin : last_rows_sums_begin;
  const size_t index_of_eight = sum_index - first_sum;
  const size_t merge_count = pairwise_merge_count(index_of_eight);
  return index_of_eight == 7 ? merge_count + 1 : merge_count;
}

// Partial sums are merged in the order of their indices. Returns how many of the preceding sums are added to a partial
// sum when it is finished, starting with the nearest one.
constexpr size_t merged_sum_count(gradient_order order, size_t sum_index) {
  switch (order) {
    case gradient_order::blocks:
      if (sum_index < 8) return pairwise_merge_count(sum_index);
      return sum_index == 10 ? 3 : 0;                  // merges sums 9 and 8, and the total of the first eight sums
    case gradient_order::blocks_by_row: return sum_index < 8 ? pairwise_merge_count(sum_index) : 1;
    case gradient_order::interleaved_4: return sum_index == 3 ? 3 : 0;
    case gradient_order::interleaved_8x8: return merged_sum_count_8x8(sum_index);
    default: return pairwise_merge_count(sum_index);
  }
}

// For each of eight partial sums, the column that it adds of every eight adjacent columns. In this order, the first
// merges add columns that are 4 apart, and the next merges add columns that are 2 apart.
inline constexpr size_t column_of_partial_sum[] = {0, 4, 2, 6, 1, 5, 3, 7};

// Returns load_value(0) + ... + load_value(7), added in pairs.
template <class F> auto pairwise_sum(F&& load_value) {
  return ((load_value(0) + load_value(1)) + (load_value(2) + load_value(3))) +
         ((load_value(4) + load_value(5)) + (load_value(6) + load_value(7)));
}

// Merges all partial sums of a weight's gradient at once, in the order that merged_sum_count defines. Supports all
// orders but interleaved_2 to interleaved_8. `sequential` only has the sum get_column_sum(8).
// get_column_sum(i) returns the sum of columns i, i + 8, i + 16, ... Values of 8 and up are for the columns after the
// full groups of eight: 8 for all of them, or 8, 9 and 10 if they have separate sums.
//
// `interleaved_8x8` divides the image into four regions. With 19 rows and 21 columns, for example, rows 0 to 15 and
// columns 0 to 15 are in full groups of eight, and the last rows (16 to 18) and the last columns (16 to 20) aren't:
// - get_interleaved_rows_sum(i) returns a sum over the rows in full groups: for i < 8, of the columns i, i + 8, ... in
//   full groups, and for i = 8, of the last columns.
// - get_column_sum(i) returns a sum over the last rows, of the columns i, i + 8, ... in full groups.
// - add_corner(sum) adds the last columns of the last rows to `sum`, pixel by pixel.
template <class F, class G, class H>
auto merge_partial_sums(gradient_order order, F&& get_column_sum, G&& get_interleaved_rows_sum, H&& add_corner) {
  if (order == gradient_order::sequential) return get_column_sum(8);
  // Adds columns that are 4 apart first, then those that are 2 apart: ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7)).
  const auto sum_of_eight_columns = [](auto&& get_sum) {
    return pairwise_sum([&](size_t i) { return get_sum(column_of_partial_sum[i]); });
  };
  const auto sum = sum_of_eight_columns(get_column_sum);
  if (order == gradient_order::interleaved_8x8) {
    const auto interleaved_rows_sum = sum_of_eight_columns(get_interleaved_rows_sum) + get_interleaved_rows_sum(8);
    return add_corner(interleaved_rows_sum) + sum;
  }
  if (order == gradient_order::blocks) return sum + (get_column_sum(8) + (get_column_sum(9) + get_column_sum(10)));
  return sum + get_column_sum(8);
}

// Some output channels and input channels. The gradients of all weights between them are summed in the same order.
struct weight_subset {
  range output_channels, input_channels;
  gradient_order order;
  size_t block_columns;      // columns per block; the columns after the last full block are summed separately

  size_t columns_in_blocks(size_t columns) const { return columns / block_columns * block_columns; }
  // Returns the columns that are distributed to eight partial sums in a pass: see pass_count.
  range interleaved_columns(size_t columns, size_t pass) const {
    if (order != gradient_order::blocks) return {0, columns_in_blocks(columns)};
    const size_t columns_rounded_to_8 = columns / 8 * 8;
    if (pass == 0) return {0, columns_rounded_to_8};
    return {columns_rounded_to_8, columns_in_blocks(columns)};
  }
};
// Divides the weights of a layer into subsets, each with its own order of summation. The orders only depend on the
// sizes of the layer, and on whether its weights are packed.
call_vector<weight_subset> plan_gradient_orders(const convolution_shape& shape);

// The outputs at which a weight is used, and those of them that are in a strip of pixels.
struct weight_outputs {
  size_t row_count, column_count;
  range strip_rows;          // counted from the first row at which the weight is used
  size_t pass;               // the pass that sums the strip, or all_passes
};
// Returns the pixels of a strip that a partial sum adds in each image, as grids in the order of summation.
using pixel_grids = small_vector<pixel_grid, 4>;
pixel_grids pixels_of_partial_sum(const weight_subset& subset, size_t sum_index, const weight_outputs& outputs);

// Whether the kernel is 1 x 1 and each input pixel has an output.
bool is_pointwise(const convolution_shape& shape);
// Returns the shape in which the gradient of a layer is summed. If the kernel is 1 x 1, and `order` doesn't add one
// image after another, each image becomes a single row. If is_row_major(order), the whole batch then becomes a single
// image with a row for each image. Other shapes stay the same.
convolution_shape with_flattened_rows(convolution_shape shape, gradient_order order);

}  // namespace velt
