// Accurate sums of many fp32 terms. A single fp32 accumulator loses terms that are 2^24 times smaller than the sum, and
// is wrong by percents long before that. So long sums are split into parts: each part is summed in fp32, and the
// partial sums are added up in double precision. Sums of up to `max_fp32_terms` terms use a single fp32 accumulator.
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

// Adds partial fp32 sums in double precision. `sums` and `totals` are arrays of `count` elements.
class precise_sums {
 public:
  precise_sums(float* sums, size_t count, double* totals) : sums_(sums), count_(count), totals_(totals) {
    std::fill_n(totals_, count_, 0.0);
  }
  // Adds the partial sums to the totals, and sets them to 0. `sums` has `part_count` arrays of `count` partial sums,
  // one after the other.
  void flush_sums(size_t part_count = 1) const {
    for (size_t part = 0; part < part_count; ++part)
      for (size_t i = 0; i < count_; ++i)
        totals_[i] += static_cast<double>(std::exchange(sums_[part * count_ + i], 0.0f));
  }
  void finish() const {
    for (size_t i = 0; i < count_; ++i) sums_[i] = static_cast<float>(totals_[i]);
  }
  // Computes sums over a range of terms. Calls f(range) for successive parts of `part_size` terms, which f adds to
  // `sums`. At the end, `sums` has the totals.
  template <class F> void add_in_parts(range terms, size_t part_size, F&& f) const {
    for_each_subrange(terms, part_size, [&](range part) { f(part), flush_sums(); });
    finish();
  }

 private:
  float* sums_;
  size_t count_;
  double* totals_;
};

// Computes `count` sums of `term_count` terms each. f(range) adds the terms with these indices to `sums`, which are 0
// at first. If `max_parts` is more than 1, f(range, part_count) is called for up to `max_parts` parts of the terms at
// once. It writes `count` partial sums for each part, one part after the other, so that `sums` needs max_parts * count
// elements.
inline constexpr size_t max_sums = 1024;      // the maximum of `count` in `accumulate_sums`
template <class F> void accumulate_sums(float* sums, size_t count, size_t term_count, F&& f, size_t max_parts = 1) {
  constexpr size_t part_size = 1024;
  std::fill_n(sums, count * max_parts, 0.0f);
  const auto add_parts = [&](range part, size_t part_count) {
    if constexpr (std::is_invocable_v<F, range, size_t>) f(part, part_count);
    else f(part);
  };
  if (term_count <= max_fp32_terms) return add_parts(range{0, term_count}, 1);
  double totals[max_sums];
  const precise_sums precise(sums, count, totals);
  for (range part; part.begin < term_count; part.begin = part.end) {
    const size_t part_count = std::clamp<size_t>((term_count - part.begin) / part_size, 1, max_parts);
    part.end = std::min(part.begin + part_count * part_size, term_count);
    add_parts(part, part_count);
    precise.flush_sums(part_count);
  }
  precise.finish();
}

}  // namespace velt
