// Sums the elements of rows. The order of the additions is the same for all instruction sets, and in graphs and the
// layers of the C interface.
#pragma once

#include "kernels/simd/double_lanes.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/short_rows.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {

// Longer rows are summed in double precision, because a large fp32 sum would lose small terms.
constexpr size_t max_fp32_row_length = 4096;

// Completes the sum of a row: adds the elements from i on to `partial_sums`, and returns the total. i is a multiple of
// 16. The comment of `row_sum` defines the order of the additions, which must not change.
template <class F, class... In>
float add_remaining_elements(twice<lanes> partial_sums, size_t i, size_t n, F get_terms, const In&... in) {
  const lanes a = partial_sums.lower(), b = partial_sums.upper();
  const lanes eight_sums = lower_halves(a, b) + upper_halves(a, b);
  // From here on, the lower and the upper half contain the same four sums.
  lanes four_sums = lower_halves(eight_sums, eight_sums) + upper_halves(eight_sums, eight_sums);
  if (n - i >= 8) {
    const lanes terms = get_terms(in.load(i)...);
    four_sums = (four_sums + lower_halves(terms, terms)) + upper_halves(terms, terms);
    i += 8;
  }
  float tail_terms[8];
  const size_t tail = n - i;
  size_t next_tail_term = 0;
  if (tail != 0) {
    const lanes terms = get_terms(in.load(i, tail)...);
    terms.store(tail_terms);
    if (tail >= 4) {
      four_sums = four_sums + lower_halves(terms, terms);
      next_tail_term = 4;
    }
  }
  float sums[8];
  four_sums.store(sums);
  float sum = (sums[0] + sums[2]) + (sums[1] + sums[3]);
  for (; next_tail_term < tail; ++next_tail_term) sum += tail_terms[next_tail_term];
  return sum;
}

// Accumulators of `row_sum`. add(x) adds the next `blocks` vectors of sixteen elements. `sum_with_remaining` adds the
// remaining elements from i on, and returns the sum.
struct fp32_sum {
  static constexpr size_t blocks = 1;
  void add(const twice<lanes> (&x)[blocks]) { sums = sums + x[0]; }
  template <class F, class... In> float sum_with_remaining(size_t i, size_t n, F get_terms, const In&... in) const {
    return add_remaining_elements(sums, i, n, get_terms, in...);
  }
  twice<lanes> sums{0.0f};
};

// Returns the sum of the elements from i on, with the accumulator `Sum`.
template <class Sum, class F, class... In> float sum_elements_from(size_t i, size_t n, F get_terms, const In&... in) {
  Sum sum;
  for (; n - i >= 16 * Sum::blocks; i += 16 * Sum::blocks) {
    twice<lanes> x[Sum::blocks];
    for (size_t k = 0; k < Sum::blocks; ++k) x[k] = get_terms(load_blocks<twice<lanes>>(in, i + 16 * k)...);
    sum.add(x);
  }
  return sum.sum_with_remaining(i, n, get_terms, in...);
}

// Accumulates the sum of a long row in double precision. Adjacent vectors are first added in pairs in fp32, which is
// exact if their elements are equal.
struct double_sum {
  static constexpr size_t blocks = 4;
  void add(const twice<lanes> (&x)[blocks]) {
    const twice<lanes> sum = (x[0] + x[1]) + (x[2] + x[3]);
    sums = sums + to_double(sum.lower() + sum.upper());
  }
  template <class F, class... In> float sum_with_remaining(size_t i, size_t n, F get_terms, const In&... in) const {
    double lane_sums[8];
    store(lane_sums, sums);
    const double sum = ((lane_sums[0] + lane_sums[4]) + (lane_sums[2] + lane_sums[6])) +
                       ((lane_sums[1] + lane_sums[5]) + (lane_sums[3] + lane_sums[7]));
    const double remaining_sum = sum_elements_from<fp32_sum>(i, n, get_terms, in...);
    return static_cast<float>(sum + remaining_sum);
  }
  double_lanes sums{0.0};
};

// Returns the sum of get_terms(in[i]...) for i < n in fp32, or 0 if n is 0. `get_terms` takes and returns `lanes` or
// `twice<lanes>`.
// `in` are readers (see elementwise.h):
//
//   const float sum = row_sum(n, [](auto x) { return x; }, contiguous_reader<f16>{row});
//   const float squares = row_sum(n, [](auto x) { return x * x; }, contiguous_reader<f16>{row});
//
// Order of the additions:
// - Element i is added to partial sum i % 16.
// - The sixteen partial sums are reduced to four: (0 + 4) + (8 + 12) and so on.
// - The remaining elements are added to the four sums, four at a time.
// - The four sums are reduced as (0 + 2) + (1 + 3), and the last n % 4 elements are added one by one.
//
// Rows with more than `max_fp32_row_length` elements are summed by `double_sum`. Only their last n % 64 elements are
// summed in fp32, in the order above.
template <class F, class... In> float row_sum(size_t n, F get_terms, const In&... in) {
  return n <= max_fp32_row_length ? sum_elements_from<fp32_sum>(0, n, get_terms, in...)
                                  : sum_elements_from<double_sum>(0, n, get_terms, in...);
}

// --- Sums of many rows, in the same order ---------------------------------------------------------------------------

// Up to this length, summing eight rows at a time is faster than summing them one after another.
constexpr size_t max_eight_rows_length = 47;

// Adds the sums of eight rows to `sums`. Rows must have at least 4 elements.
template <class F>
void add_eight_row_sums(float* sums, const float* x, size_t row_length, ptrdiff_t row_stride, const float* means,
                        F get_terms) {
  const size_t tail = row_length % 4;
  // Register k has the four partial sums of row k, followed by those of row k + 4. Register k + 4 has the last four
  // terms of the same rows, because the partial sums lack the last row_length % 4 terms.
  lanes partial_sums[8];
  for (ptrdiff_t k = 0; k < 4; ++k) {
    const float* const row = x + k * row_stride;
    const float* const fourth_next_row = x + (k + 4) * row_stride;
    const lanes mean = lower_halves(means[k], means[k + 4]);
    const auto load_terms = [=](size_t i) { return get_terms(load_halves(row + i, fourth_next_row + i), mean); };
    lanes interleaved_sums[4] = {0.0f, 0.0f, 0.0f, 0.0f};
    size_t i = 0;
    for (; row_length - i >= 16; i += 16)
      for (size_t j = 0; j < 4; ++j) interleaved_sums[j] = interleaved_sums[j] + load_terms(i + 4 * j);
    partial_sums[k] = (interleaved_sums[0] + interleaved_sums[1]) + (interleaved_sums[2] + interleaved_sums[3]);
    for (; row_length - i >= 4; i += 4) partial_sums[k] = partial_sums[k] + load_terms(i);
    partial_sums[k + 4] = tail != 0 ? load_terms(row_length - 4) : partial_sums[k];
  }
  // Afterwards, the registers have, for i from 0 to 3:
  //
  //   register i:       partial sum i of rows 0 to 3 | term i of the last four, of rows 0 to 3
  //   register i + 4:   partial sum i of rows 4 to 7 | term i of the last four, of rows 4 to 7
  //
  // The partial sums are added first. Of the last four terms, those from 4 - tail on are still missing in the sums, and
  // are added afterwards. Without a tail, the upper halves aren't used.
  transpose(partial_sums);
  lanes sum = lower_halves((partial_sums[0] + partial_sums[2]) + (partial_sums[1] + partial_sums[3]),
                           (partial_sums[4] + partial_sums[6]) + (partial_sums[5] + partial_sums[7]));
  for (size_t i = 1; i < 4; ++i) {
    const bool is_in_tail = i + tail >= 4;
    if (is_in_tail) sum = sum + upper_halves(partial_sums[i], partial_sums[i + 4]);
  }
  (lanes::load(sums) + sum).store(sums);
}

// Adds the sums of short rows to `sums`, several rows at a time, and returns the number of rows that were processed.
// get_terms(elements, means) returns the terms of the sums. `means` has a value for each row, and must not be null. The
// caller checks that rows have up to `max_eight_rows_length` elements, since longer ones are summed faster one by one.
//
// Not inlined, so that the caller's loop over the remaining rows stays small and `row_sum` is inlined there.
template <class F>
[[gnu::noinline]] size_t add_short_row_sums(float* sums, const float* x, size_t row_length, size_t rows,
                                            ptrdiff_t row_stride, const float* means, F get_terms) {
  size_t row = 0;
  const bool is_contiguous = row_stride == static_cast<ptrdiff_t>(row_length);
  if (row_length <= max_short_row_length && is_contiguous)
    // `length` is the row length as a compile-time constant, which `for_each_sixteen_rows` needs.
    with_static_length(row_length, [&](auto length) {
      row = rows / 16 * 16;                        // only full groups, so `row_count` is always 16
      // columns[k] has element k of sixteen rows. It is replaced by the terms of these elements, which are then added.
      for_each_sixteen_rows<length>(x, row, [=](size_t first_row, auto& columns, size_t /*row_count*/) {
        for (sixteen_lanes& column : columns) column = get_terms(column, sixteen_lanes::load(means + first_row));
        add_elements_per_row(sixteen_lanes::load(sums + first_row), columns).store(sums + first_row);
      });
    });
  for (; row_length >= 4 && rows - row >= 8; row += 8)
    add_eight_row_sums(sums + row, x + static_cast<ptrdiff_t>(row) * row_stride, row_length, row_stride, means + row,
                       get_terms);
  return row;
}

// Adds the sum of get_terms(x[i], means[r]) over all elements i of row r to sums[r], for each row r. `row_stride` is
// the distance between rows in elements. `means` must not be null, even if `get_terms` ignores its second argument.
template <class E, class F>
void add_row_sums(float* sums, const typename E::type* x, size_t row_length, size_t rows, ptrdiff_t row_stride,
                  const float* means, F get_terms) {
  size_t row = 0;
  if constexpr (std::is_same_v<E, f32>)
    if (row_length <= max_eight_rows_length && rows >= 8)
      row = add_short_row_sums(sums, x, row_length, rows, row_stride, means, get_terms);
  for (; row < rows; ++row) {
    const contiguous_reader<E> elements{x + static_cast<ptrdiff_t>(row) * row_stride};
    const auto get_row_terms = [=, mean = means[row]]<class V>(V values) { return get_terms(values, V(mean)); };
    sums[row] += row_sum(row_length, get_row_terms, elements);
  }
}

}  // namespace velt::VELT_ISA
