// The order in which the gradient of a weight is summed. The pixels at which the weight was used are distributed to
// partial sums. Each of these adds its pixels one by one, and then all of them are merged. An order defines which
// pixels each partial sum has, and how the sums are merged.
#pragma once

#include "foundation/loop_nest.h"
#include "foundation/small_vector.h"
#include "kernels/convolution/gradient/weight_gradient.h"

#include <algorithm>
#include <bit>
#include <vector>

namespace velt {

enum class gradient_order : uint8_t {
  blocks,              // columns in groups of 8, then 4; each of the last columns separately
  blocks_by_row,       // for a single output channel: row by row
  interleaved_2,       // columns are distributed to 2, 4 or 8 partial sums in turn
  interleaved_4,
  interleaved_8,
  large,               // image by image: rows and columns are distributed to 64 sums
  sequential           // image by image, in a single sum: for strided weights
};
constexpr bool is_image_major(gradient_order order) { return order >= gradient_order::large; }

// Returns the number of partial sums, which are for a single image if the order goes image by image.
constexpr size_t partial_sum_count(gradient_order order) {
  switch (order) {
    case gradient_order::interleaved_2: return 2;
    case gradient_order::interleaved_4: return 4;
    case gradient_order::interleaved_8: return 8;
    case gradient_order::large: return 81;
    case gradient_order::sequential: return 1;
    case gradient_order::blocks_by_row: return 9;
    default: return 11;
  }
}

// Most partial sums add one image after the other. Those of orders with blocks add a row of all images, then the next
// row. `blocks` goes through the rows twice: the second time for a group of 4 columns after those in groups of 8.
constexpr bool is_row_major(gradient_order order) {
  return order == gradient_order::blocks || order == gradient_order::blocks_by_row;
}
constexpr size_t pass_count(gradient_order order) { return order == gradient_order::blocks ? 2 : 1; }
inline constexpr size_t all_passes = 2;                // instead of a pass: both, one after the other

// Row or column indices of some pixels, counted from the first at which the weight was used.
struct strided_range {
  size_t first, count, step;
  friend bool operator==(const strided_range&, const strided_range&) = default;
};
// Returns the indices in a range that have a remainder modulo n.
constexpr strided_range every_nth(size_t n, size_t remainder, range indices) {
  const size_t first = indices.begin + (remainder + n - indices.begin % n) % n;
  return {first, first < indices.end ? (indices.end - first - 1) / n + 1 : 0, n};
}
struct pixel_grid {
  strided_range rows, columns;
  friend bool operator==(const pixel_grid&, const pixel_grid&) = default;
};

inline constexpr size_t corner_sum = 72;               // of `large`: it starts with the total of all sums before it
// Returns how many partial sums can continue in the next strip.
constexpr size_t kept_partial_sums(gradient_order order) {
  return std::min(partial_sum_count(order), corner_sum);
}
inline constexpr size_t max_unmerged_sums = 8;         // at any time, including the total of the previous images

// Partial sums are merged in the order of their indices. Returns how many preceding sums are added to one of them,
// starting with the nearest.
constexpr size_t merged_sum_count(gradient_order order, size_t index) {
  const auto pairwise_merges = [](size_t i) { return static_cast<size_t>(std::countr_one(i)); };
  switch (order) {
    case gradient_order::interleaved_4: return index == 3 ? 3 : 0;
    case gradient_order::blocks: return index < 8 ? pairwise_merges(index) : index == 10 ? 3 : 0;
    case gradient_order::blocks_by_row: return index < 8 ? pairwise_merges(index) : 1;
    case gradient_order::large:
      if (index == corner_sum) return 0;
      return index < 64 ? pairwise_merges(index) : pairwise_merges((index - 64) % 9) + (index == 71 || index == 80);
    default: return pairwise_merges(index);
  }
}

// Which of eight adjacent columns each partial sum has. Merging first adds columns that are 4 apart, then 2 apart.
inline constexpr size_t pairwise_columns[] = {0, 4, 2, 6, 1, 5, 3, 7};

// Returns the sum of f(0) to f(7).
template <class F> auto pairwise_sum(F&& f) {
  return ((f(0) + f(1)) + (f(2) + f(3))) + ((f(4) + f(5)) + (f(6) + f(7)));
}

// Merges all partial sums in the same order, but at once.
// - column_sum(i) returns the sum of every eighth column from i on; 8: of the last columns, which are 8, 9 and 10 if
//   they have separate sums. For `large`, it only includes the remaining rows.
// - interleaved_rows_sum(i) returns the total of the eight sums that rows are distributed to.
// - add_corner(sum) adds the pixels of `corner_sum`.
template <class F, class G, class H>
auto merge_partial_sums(gradient_order order, F&& column_sum, G&& interleaved_rows_sum, H&& add_corner) {
  const auto sum_columns = [](auto&& f) { return pairwise_sum([&](size_t i) { return f(pairwise_columns[i]); }); };
  if (order == gradient_order::sequential) return column_sum(8);
  const auto sum = sum_columns(column_sum);
  if (order == gradient_order::large)
    return add_corner(sum_columns(interleaved_rows_sum) + interleaved_rows_sum(8)) + sum;
  return sum + (order == gradient_order::blocks ? column_sum(8) + (column_sum(9) + column_sum(10)) : column_sum(8));
}

// The order for the weights between some output and some input channels.
struct gradient_part {
  range outputs, inputs;
  gradient_order order;
  size_t block_columns;      // the columns after the last full block are summed separately

  size_t columns_in_blocks(size_t columns) const { return columns / block_columns * block_columns; }
  // Returns the columns that are distributed to eight partial sums.
  range interleaved_columns(size_t columns, size_t pass) const {
    const size_t columns_in_eights = columns / 8 * 8, all_in_blocks = columns_in_blocks(columns);
    return order != gradient_order::blocks ? range{0, all_in_blocks}
           : pass == 0                     ? range{0, columns_in_eights}
                                           : range{columns_in_eights, all_in_blocks};
  }
};
std::vector<gradient_part> plan_gradient_orders(const convolution_shape& shape);

// Returns the pixels of a partial sum in each image, grid by grid and row by row. `rows` are some of the `row_count`
// rows at which the weight was used.
using pixel_grids = small_vector<pixel_grid, 4>;
pixel_grids pixels_of_partial_sum(const gradient_part& part, size_t index, size_t row_count, range rows,
                                  size_t column_count, size_t pass);

// is_pointwise: whether 1 x 1 windows cover the whole input. Then orders treat each image as a single row, and if they
// go row by row, the whole batch as one image.
bool is_pointwise(const convolution_shape& shape);
convolution_shape with_flattened_rows(convolution_shape shape, gradient_order order);

}  // namespace velt
