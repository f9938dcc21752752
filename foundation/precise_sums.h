// Accurate sums of many fp32 terms. A single fp32 accumulator loses terms that are 2^24 times smaller than the sum, and
// is wrong by percents long before that. So the terms of long sums are split into parts: each part is summed in fp32,
// and these partial sums are added up in double precision. Sums of up to `max_fp32_terms` terms use a single fp32
// accumulator.
//
//   accumulate_sums(sums, columns, rows, [&](range part) {
//     for (size_t i = part.begin; i < part.end; ++i) ... sums[k] += x[i][k];
//   });
#pragma once

#include "foundation/work_split.h"

#include <algorithm>
#include <type_traits>
#include <utility>

namespace velt {

inline constexpr size_t max_fp32_terms = 4096;    // the maximum number of terms for a single fp32 accumulator

// Adds up partial fp32 sums in double precision, for `sum_count` sums at a time. `sums` are the partial sums, and
// `totals` the accumulators in double precision.
class precise_sums {
 public:
  precise_sums(float* sums, size_t sum_count, double* totals) : sums_(sums), sum_count_(sum_count), totals_(totals) {
    std::fill_n(totals_, sum_count_, 0.0);
  }
  // Adds the partial sums to the totals, and sets the partial sums to 0. `sums` has the layout
  // [partial_sum_count][sum_count].
  void add_sums_to_totals(size_t partial_sum_count = 1) const {
    for (size_t partial_sum = 0; partial_sum < partial_sum_count; ++partial_sum)
      for (size_t i = 0; i < sum_count_; ++i)
        totals_[i] += static_cast<double>(std::exchange(sums_[partial_sum * sum_count_ + i], 0.0f));
  }
  void store_totals() const {
    for (size_t i = 0; i < sum_count_; ++i) sums_[i] = static_cast<float>(totals_[i]);
  }
  // Computes all sums over a range of terms. Calls add_terms(range) for successive parts of `terms_per_part` terms;
  // `add_terms` adds them to `sums`. At the end, `sums` has the totals.
  template <class F> void sum_in_parts(range terms, size_t terms_per_part, F&& add_terms) const {
    for_each_subrange(terms, terms_per_part, [&](range part_terms) {
      add_terms(part_terms);
      add_sums_to_totals();
    });
    store_totals();
  }

 private:
  float* sums_;
  size_t sum_count_;
  double* totals_;
};

inline constexpr size_t max_sums = 1024;      // the maximum of `sum_count` in `accumulate_sums`

// Computes `sum_count` sums of `term_count` terms each, and stores them in `sums`. add_terms(range) adds the terms with
// these indices to `sums`, which are 0 at first. Since fp32 sums of many terms are inaccurate, long sums are divided:
// each part is summed in fp32, and the partial sums are added up in double precision.
//
// If `max_partial_sums` is more than 1, add_terms(range, partial_sum_count) gets a range that consists of
// `partial_sum_count` parts, and writes a partial sum for each part to `sums`, with the layout
// [partial_sum_count][sum_count]. So `sums` needs max_partial_sums * sum_count elements.
template <class F>
void accumulate_sums(float* sums, size_t sum_count, size_t term_count, F&& add_terms, size_t max_partial_sums = 1) {
  constexpr size_t terms_per_partial_sum = 1024;
  std::fill_n(sums, sum_count * max_partial_sums, 0.0f);
  const auto call_add_terms = [&](range terms, size_t partial_sum_count) {
    if constexpr (std::is_invocable_v<F, range, size_t>) add_terms(terms, partial_sum_count);
    else add_terms(terms);
  };
  if (term_count <= max_fp32_terms) return call_add_terms(range{0, term_count}, 1);
  double totals[max_sums];
  const precise_sums accumulator(sums, sum_count, totals);
  size_t first_term = 0;
  while (first_term < term_count) {
    const size_t partial_sum_count =
        std::clamp<size_t>((term_count - first_term) / terms_per_partial_sum, 1, max_partial_sums);
    const size_t end_term = std::min(first_term + partial_sum_count * terms_per_partial_sum, term_count);
    call_add_terms(range{first_term, end_term}, partial_sum_count);
    accumulator.add_sums_to_totals(partial_sum_count);
    first_term = end_term;
  }
  accumulator.store_totals();
}

}  // namespace velt
