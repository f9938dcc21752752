// Declares the tables of reduction kernels: folding of groups, gradients, and cumulative sums.
#pragma once

#include "foundation/kernel_builds.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

enum class reduction_op : uint8_t {
  sum, sum_of_squares, sum_of_bf16_squares, sum_of_logs, sum_of_magnitudes, sum_of_exps, product, maximum, minimum,
  any, all, argmax, argmin
};
inline constexpr size_t reduction_op_count = static_cast<size_t>(reduction_op::argmin) + 1;
// The functions below rely on the order of the enumerators of `reduction_op`.
constexpr bool is_sum(reduction_op op) { return op < reduction_op::product; }
// Whether the order of the elements affects rounding.
constexpr bool is_order_sensitive(reduction_op op) { return op < reduction_op::maximum; }
constexpr bool finds_index(reduction_op op) { return op >= reduction_op::argmax; }

// Element types of the kernels. fp16 and bf16 are accumulated in fp32. int32 is added and multiplied in double
// precision, and compared as int32. `precise_fp32` is fp32, accumulated in double precision.
enum class reduction_element_type : uint8_t { fp32, fp16, bf16, int32, boolean, precise_fp32 };
inline constexpr size_t reduction_element_type_count = 6;

// Type of an accumulator.
enum class reduction_state : uint8_t { fp32, fp64, int32 };
constexpr reduction_state select_accumulator_type(reduction_op op, reduction_element_type element_type) {
  if (op == reduction_op::any || op == reduction_op::all) return reduction_state::int32;
  if (element_type == reduction_element_type::precise_fp32) return reduction_state::fp64;
  if (element_type != reduction_element_type::int32) return reduction_state::fp32;
  return is_order_sensitive(op) ? reduction_state::fp64 : reduction_state::int32;
}

inline constexpr size_t max_fold_columns = 1024;   // maximum number of columns per kernel call
// Rows of up to 8 elements have their own kernels, which get up to 256 transposed rows at a time.
// `short_rows_per_call` must be a multiple of 16, because `short_row_kernels::transpose` always stores sixteen rows.
inline constexpr size_t max_short_row_elements = 8, short_rows_per_call = 256;

struct fold_args {
  float epsilon = 0;               // added to elements before the logarithm
  uint64_t* indices = nullptr;     // for argmax and argmin: the index found for each accumulator
  uint64_t first_index = 0;        // index of the first element in `in`, for argmax and argmin
  const float* exp_shifts = nullptr;  // subtracted from elements before the exponential, one for each accumulator;
                                      // null: 0
  // The columns of several batch items can be folded in one call. `batch_stride` is the distance of the items in
  // elements, and must be positive. The accumulators of all items are adjacent, and start with the same value. Argmax
  // and argmin then store their indices in the accumulators, and use `indices` as a scratch buffer for one item.
  size_t batch_count = 1;
  ptrdiff_t batch_stride = 0;
  // Returns the number of batch items whose columns can all be loaded eight elements at a time. This isn't safe in the
  // last items, because fewer than seven readable elements may follow their last column.
  size_t padded_item_count() const {
    // The last item is followed by no elements, the item before it by `batch_stride`, and so on.
    constexpr ptrdiff_t min_following_elements = 7;
    const auto unsafe_item_count = static_cast<size_t>((min_following_elements - 1) / batch_stride + 1);
    return batch_count - std::min(batch_count, unsafe_item_count);
  }

  // Returns the arguments for a call that starts with accumulator `first_group`.
  fold_args starting_at_group(size_t first_group) const {
    fold_args result = *this;
    result.indices += first_group;
    if (exp_shifts) result.exp_shifts += first_group;
    return result;
  }
};

// Kernels that fold elements into accumulators: they add or multiply the elements, or find the largest one, for
// example. The accumulators must be initialized, and can be passed to several calls. Kernels may overwrite the eight
// elements after the last accumulator. Strides are in elements.
struct reduction_fold_kernels {
  // Folds each column into an accumulator, row by row.
  using fold_columns = void (*)(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                                const fold_args&);
  // Folds each row of contiguous elements into an accumulator. Element i is folded into partial result i % 8. The
  // partial results are combined as ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7)), and then with the last row_length % 8
  // elements, one by one. More partial results are used in double precision, and for operations whose result doesn't
  // depend on the order of the elements.
  using fold_rows = void (*)(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
                             const fold_args&);
  // A kernel is null if the operation doesn't support the element type.
  fold_columns columns[reduction_op_count][reduction_element_type_count];
  fold_rows rows[reduction_op_count][reduction_element_type_count];

  // Kernels for fp32, fp16 and bf16 that add the sum of each row to `sums`. The elements of a row are added in the
  // order of `row_sum` (kernels/simd/row_sum.h).
  void (*sum_rows[3])(float* sums, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride);

  // Kernels for each element type that transpose eight rows to `row_length` rows of eight elements, and convert the
  // elements to fp32 or int32. Up to seven more rows are written, so that `transposed` has a multiple of eight.
  void (*transpose_eight_rows[reduction_element_type_count])(void* transposed, const void* const* rows,
                                                             size_t row_length);
};

// Adjacent rows of up to `max_short_row_elements` elements, and the last step of their reduction: a multiplication or a
// square root.
struct short_row_args {
  const float* elements = nullptr;  // elements in fp32 or int32
  size_t row_length = 0, rows = 0;
  float initial_value = 0;         // initial value of each accumulator
  float scale = 1;                 // factor by which the accumulators are multiplied
  bool takes_square_root = false;  // whether results are the square roots of the accumulators
};
struct short_row_kernels {
  // Kernels for each operation that fold the elements of each row in order, and write one result per row. Argmax and
  // argmin write indices as fp32. Operations without a kernel for short rows have null.
  void (*reduce[reduction_op_count])(float* results, const short_row_args&);
  // Sums each row, with the summation order of `row_sum` (kernels/simd/row_sum.h).
  void (*sum)(float* results, const short_row_args&);
  // Transposes up to `short_rows_per_call` rows. The stride of the transposed rows is `short_rows_per_call`.
  void (*transpose)(float* transposed, const short_row_args&);
};

// Formula for the gradient of wx, which is an element times its weight, or the element itself if there are no weights.
// y is the result of the element's group, and dy the gradient of y.
enum class reduction_derivative : uint8_t {
  none,                            // the function has no gradient
  unscaled,                        // dy
  divided_by_count,                // dy / n, where n is the number of elements in the group
  times_twice_element,             // dy * 2 wx
  divided_by_element,              // dy / (wx + epsilon)
  times_sign,                      // dy, or -dy if wx is negative
  if_equal,                        // dy if wx equals y, otherwise 0
  times_element_over_norm,         // dy * wx / y, or 0 if y is 0
  times_softmax,                   // dy * exp(wx - y)
  divided_by_sum,                  // dy * exp(-y), where y is the logarithm of the sum
  times_result_over_element        // dy * y / wx, or 0 if y is 0; the caller corrects groups that have a single 0
};
inline constexpr size_t reduction_derivative_count =
    static_cast<size_t>(reduction_derivative::times_result_over_element) + 1;
// Whether the formula reads y. Relies on the order of the enumerators: `if_equal` and all formulas after it read y.
constexpr bool reads_result(reduction_derivative derivative) { return derivative >= reduction_derivative::if_equal; }

// Arguments of the gradient kernels: rows of contiguous elements x with weights w, results y, and gradients. There is
// one result for each element or for each row (`has_result_per_element`).
struct reduction_gradient_args {
  struct operand { float* data = nullptr; ptrdiff_t row_stride = 0; };   // in elements
  operand x, w, y, dy, dx, dw;     // w, dx, dw and operands that the formula doesn't read may be null
  bool has_result_per_element = false;
  bool accumulates_dx = false;     // adds to dx instead of overwriting it; dw is always added to
  float parameter = 0;             // number of elements in a group, or epsilon, depending on the function
  size_t row_length = 0, rows = 0;
};

// Kernels for cumulative sums. The tables are for fp32, fp16 and int32 elements; fp16 elements are summed in fp32. Two
// more tables sum fp32 and fp16 elements in double precision, for more than `max_fp32_terms` elements.
struct running_sum_kernels {
  // Computes the cumulative sums of each column, row by row. `sums` holds the running sum of each column between calls.
  // Up to seven elements after the last sum are overwritten.
  void (*sum_columns)(void* sums, void* out, const void* in, size_t columns, size_t rows, ptrdiff_t out_stride,
                      ptrdiff_t in_stride, bool exclusive);
  // Computes the cumulative sums of eight contiguous rows, from the last element to the first if `reverse` is true.
  void (*sum_eight_rows)(void* sums, void* const* out, const void* const* in, size_t row_length, bool exclusive,
                         bool reverse);
  // Computes the cumulative sums of adjacent rows with up to `max_short_row_elements` elements. Null in the tables for
  // double precision.
  void (*sum_short_rows)(void* out, const void* in, size_t row_length, size_t rows, bool exclusive, bool reverse);
};

struct reduction_gradient_kernels {
  void (*by_derivative[reduction_derivative_count])(
      const reduction_gradient_args&);  // null for reduction_derivative::none
};

VELT_BUILDS(short_row_kernels, short_row_table);
VELT_BUILDS(reduction_gradient_kernels, reduction_gradient_table);
VELT_BUILDS(reduction_fold_kernels, reduction_fold_table);
VELT_BUILDS(running_sum_kernels, running_sum_tables, [5]);

}  // namespace velt
