// Tables of the reduction kernels, which fold the elements of each group into an accumulator.
#pragma once

#include "foundation/kernel_builds.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace velt {

enum class reduction_step : uint8_t {
  sum, squares, squares_in_bf16, logarithms, magnitudes, exponentials, product, maximum, minimum, any, all, argmax,
  argmin
};
inline constexpr size_t reduction_step_count = static_cast<size_t>(reduction_step::argmin) + 1;
// These functions rely on the order of the enumerators.
constexpr bool is_sum(reduction_step step) { return step < reduction_step::product; }
constexpr bool depends_on_order(reduction_step step) { return step < reduction_step::maximum; }  // by rounding
constexpr bool finds_index(reduction_step step) { return step >= reduction_step::argmax; }

// Element types of the kernels. fp16 and bf16 are accumulated in fp32. int32 is added and multiplied in double
// precision, and compared as int32. `precise_fp32` is fp32, accumulated in double precision.
enum class reduction_element : uint8_t { fp32, fp16, bf16, int32, boolean, precise_fp32 };
inline constexpr size_t reduction_element_count = 6;

// Types of accumulators.
enum class reduction_state : uint8_t { fp32, fp64, int32 };
constexpr reduction_state accumulator_type_of(reduction_step step, reduction_element element) {
  if (step == reduction_step::any || step == reduction_step::all) return reduction_state::int32;
  if (element == reduction_element::precise_fp32) return reduction_state::fp64;
  if (element != reduction_element::int32) return reduction_state::fp32;
  return depends_on_order(step) ? reduction_state::fp64 : reduction_state::int32;
}

inline constexpr size_t max_fold_columns = 1024;   // per kernel call
// Rows of up to 8 elements are transposed, 256 rows at a time.
inline constexpr size_t max_short_row_elements = 8, short_rows_per_call = 256;

struct fold_args {
  float epsilon = 0;               // is added to elements before the logarithm
  uint64_t* indices = nullptr;     // of argmax and argmin, one for each accumulator
  uint64_t first_index = 0;        // index of the first element
  const float* shifts = nullptr;   // are subtracted before the exponential, one for each accumulator; null: 0
  // The columns of several batch items can be folded in one call. `batch_stride` is their distance in elements, and is
  // positive. All accumulators are adjacent, and have the same initial value. Argmax and argmin store indices in them,
  // and `indices` is a scratch buffer for one item.
  size_t batch_count = 1;
  ptrdiff_t batch_stride = 0;
  // Returns the number of items whose columns can be loaded in blocks of 8: at least seven elements follow them.
  size_t padded_batch_count() const {
    return batch_count - std::min(batch_count, static_cast<size_t>(6 / batch_stride + 1));
  }

  // Returns the arguments for the accumulators from `group` on.
  fold_args starting_at(size_t group) const {
    fold_args result = *this;
    result.indices += group;
    if (shifts) result.shifts += group;
    return result;
  }
};

// Kernels that fold elements into accumulators. These hold initial values, or the results of previous calls. Kernels
// may overwrite the eight elements after the last accumulator. Strides are in elements.
struct reduction_fold_kernels {
  // Folds each column into its accumulator, row by row.
  using fold_columns = void (*)(void* accumulators, const void* in, size_t columns, size_t rows, ptrdiff_t row_stride,
                                const fold_args&);
  // Folds each row of contiguous elements into its accumulator. Element i is folded into partial result i mod 8, and
  // these are combined as ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7)). The last n mod 8 elements follow one by one. If
  // the order doesn't matter, and in double precision, there are more partial results.
  using fold_rows = void (*)(void* accumulators, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride,
                             const fold_args&);
  fold_columns columns[reduction_step_count][reduction_element_count];  // null if the step doesn't support the type
  fold_rows rows[reduction_step_count][reduction_element_count];

  // Add the sum of each row to `sums`, in the order of `row_sum`. For fp32, fp16 and bf16.
  void (*sum_rows[3])(float* sums, const void* in, size_t row_length, size_t rows, ptrdiff_t row_stride);

  // Transpose eight rows to `row_length` rows of eight elements, in fp32 or int32.
  void (*transpose_eight_rows[reduction_element_count])(void* transposed, const void* const* rows, size_t row_length);
};

// Adjacent rows of up to `max_short_row_elements` elements, in fp32 or int32.
struct short_row_args {
  const float* x = nullptr;        // or int32 elements
  size_t row_length = 0, rows = 0;
  float initial_value = 0;         // of each accumulator
  float scale = 1;                 // the result is the accumulator times this factor,
  bool takes_square_root = false;  // or its square root
};
struct short_row_kernels {
  // Reduce each row, folding its elements in order. Indices are stored as fp32. Null for steps without such a kernel.
  void (*reduce[reduction_step_count])(float* results, const short_row_args&);
  // Sums each row in the order of `row_sum`.
  void (*sum)(float* results, const short_row_args&);
  // Transposes up to `short_rows_per_call` rows. This is also the stride of the transposed rows.
  void (*transpose)(float* transposed, const short_row_args&);
};

// The derivative of a result y with respect to an element q of its group, times g, the gradient of y. If there are
// weights, q is the product of an element and its weight.
enum class reduction_slope : uint8_t {
  none,                            // the function has no gradient
  one,                             // g
  over_count,                      // g / n, where n is the number of elements in the group
  twice_element,                   // g * 2 q
  reciprocal,                      // g / (q + epsilon)
  sign,                            // g or -g
  where_equal,                     // g if q equals y, otherwise 0
  over_norm,                       // g * q / y
  softmax,                         // g * exp(q - y)
  reciprocal_of_sum,               // g * exp(-y), as y is the logarithm of a sum
  other_factors                    // g * y / q, or 0 if y is 0; callers correct groups with a single 0
};
inline constexpr size_t reduction_slope_count = static_cast<size_t>(reduction_slope::other_factors) + 1;
constexpr bool reads_result(reduction_slope slope) { return slope >= reduction_slope::where_equal; }

// Rows of contiguous elements, with their weights and gradients. Results are contiguous, too, or each row has one
// result.
struct reduction_gradient_args {
  struct operand { float* data = nullptr; ptrdiff_t row_stride = 0; };   // in elements
  operand x, w, y, g, dx, dw;      // w, dx and dw may be null, and so may what the slope doesn't read
  bool has_result_per_element = false;
  bool accumulates_dx = false;     // adds to dx instead of overwriting it; always adds to dw
  float parameter = 0;             // number of elements in a group, or epsilon
  size_t row_length = 0, rows = 0;
};

// Cumulative sums of fp32, fp16 or int32 elements. Sums of fp16 elements are fp32. Two more tables sum fp32 and fp16
// elements in double precision, for more than `max_fp32_terms` elements.
struct running_sum_kernels {
  // Computes the cumulative sums of each column, row by row. `sums` has the running sum of each column.
  void (*columns)(void* sums, void* out, const void* in, size_t columns, size_t rows, ptrdiff_t out_stride,
                  ptrdiff_t in_stride, bool exclusive);
  // Computes the cumulative sums of eight contiguous rows; if `reverse`, from the end.
  void (*rows)(void* sums, void* const* out, const void* const* in, size_t row_length, bool exclusive, bool reverse);
  // For adjacent rows of up to `max_short_row_elements` elements. Null in the tables for double precision.
  void (*short_rows)(void* out, const void* in, size_t row_length, size_t rows, bool exclusive, bool reverse);
};

struct reduction_gradient_kernels {
  void (*for_slope[reduction_slope_count])(const reduction_gradient_args&);      // null for `none`
};

VELT_BUILDS(short_row_kernels, short_row_table);
VELT_BUILDS(reduction_gradient_kernels, reduction_gradient_table);
VELT_BUILDS(reduction_fold_kernels, reduction_fold_table);
VELT_BUILDS(running_sum_kernels, running_sum_tables, [5]);

}  // namespace velt
