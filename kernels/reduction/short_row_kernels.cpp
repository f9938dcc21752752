/*
 * Reduces, searches or transposes many short rows, sixteen at a time, with one lane per row. Each
 * kernel first turns the row length into a compile-time constant, so that its loops over elements
 * have a fixed count. Reductions and index searches pass a folding function to a shared helper,
 * which finishes and stores the results. The kernels are reached through a constant table, indexed
 * by operation for the reductions.
 */
#include "kernels/reduction/kernel_tables.h"
#include "kernels/reduction/reduction_ops.h"
#include "kernels/simd/short_rows.h"

namespace velt::VELT_ISA {
namespace {

static_assert(max_short_row_elements == max_short_row_length);

// Reduces rows of n elements. fold_elements(initial, x) folds the elements of sixteen rows: x[k] has element k of each
// row.
template <size_t n, class Fold> void reduce_rows(float* results, const short_row_args& args, Fold fold_elements) {
  const sixteen_lanes initial_accumulators(args.initial_value), scale(args.scale);
  for_each_sixteen_rows<n>(
      args.elements, args.rows,
      [=, takes_square_root = args.takes_square_root](size_t first_row, const sixteen_lanes(&x)[n], size_t row_count) {
        const sixteen_lanes accumulators = fold_elements(initial_accumulators, x);
        // The scale is ignored if the square root is taken. Elements 1, 2, 3 and 6 with initial
        // value 0 fold to the sum 12, which a scale of 0.25 turns into 3.
        const sixteen_lanes reduced = takes_square_root ? sqrt(accumulators) : accumulators * scale;
        if (row_count == 16) return reduced.store(results + first_row);
        // A direct store writes sixteen floats, too many for a last group with fewer rows. Of 20
        // rows, the second group has 4, so only 4 floats are copied.
        float tail[16];
        reduced.store(tail);
        std::copy_n(tail, row_count, results + first_row);
      });
}

template <class Op> void reduce_short_rows(float* results, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(results, args, [](sixteen_lanes accumulators, const sixteen_lanes (&x)[n]) {
      for (const sixteen_lanes& element : x) accumulators = Op::combine(accumulators, Op::transform(element, 0.0f));
      return accumulators;
    });
  });
}
// Finds the index of the maximum or minimum of each row, for sixteen rows at a time. Indices are stored as fp32. x[k]
// has element k of each row.
template <class Op> void find_extremum_indices(float* indices, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto length) {
    constexpr size_t n = length;
    // The indices are finished like other results, so they stay intact only with a scale of 1 and
    // no square root.
    reduce_rows<n>(indices, args, [](sixteen_lanes best_values, const auto& x) {
      // Index 0 is also the result if no element is better than the initial value.
      sixteen_lanes best_indices(0.0f);
      for (size_t k = 0; k < n; ++k) {
        // Must precede the update of `best_values`, or x[k] would be compared with itself. For the
        // maximum of 3, 7, 5 and an initial value below 3, the index goes 0, 1, 1.
        best_indices = select(Op::is_better(x[k], best_values), sixteen_lanes(static_cast<float>(k)), best_indices);
        best_values = Op::combine(best_values, x[k]);
      }
      return best_indices;
    });
  });
}
void sum_transposed_rows(float* results, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto length) {
    constexpr size_t n = length;
    reduce_rows<n>(results, args, [](sixteen_lanes accumulators, const sixteen_lanes(&x)[n]) {
      return add_elements_per_row(accumulators, x);
    });
  });
}
void transpose_short_rows(float* out, const short_row_args& args) {
  with_static_length(args.row_length, [&](auto n) {
    for_each_sixteen_rows<n>(args.elements, args.rows, [&](size_t first_row, const auto& x, size_t) {
      // Element k of row r goes to k * short_rows_per_call + r. All sixteen lanes are stored even
      // if fewer rows remain, so `out` needs room for them.
      for (size_t k = 0; k < n; ++k) x[k].store(out + k * short_rows_per_call + first_row);
    });
  });
}

// Returns the kernels for rows of up to eight elements. Operations without such a kernel have null.
constexpr short_row_kernels make_short_row_kernels() {
  short_row_kernels kernels{};
  const auto set_kernel = [&](reduction_op op, auto kernel) { kernels.reduce[static_cast<size_t>(op)] = kernel; };
  set_kernel(reduction_op::sum, reduce_short_rows<reduction_ops::sum>);
  set_kernel(reduction_op::sum_of_squares, reduce_short_rows<reduction_ops::sum_of_squares>);
  set_kernel(reduction_op::sum_of_magnitudes, reduce_short_rows<reduction_ops::sum_of_magnitudes>);
  set_kernel(reduction_op::product, reduce_short_rows<reduction_ops::product>);
  set_kernel(reduction_op::maximum, reduce_short_rows<reduction_ops::maximum>);
  set_kernel(reduction_op::minimum, reduce_short_rows<reduction_ops::minimum>);
  set_kernel(reduction_op::argmax, find_extremum_indices<reduction_ops::maximum>);
  set_kernel(reduction_op::argmin, find_extremum_indices<reduction_ops::minimum>);
  kernels.sum = sum_transposed_rows;
  kernels.transpose = transpose_short_rows;
  return kernels;
}

}  // namespace

constinit const short_row_kernels short_row_table = make_short_row_kernels();

}  // namespace velt::VELT_ISA
