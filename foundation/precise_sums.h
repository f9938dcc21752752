// Precise fp32 sums of very many terms. A running fp32 sum stops growing: terms that are 2^24 times as small as the sum
// are rounded away, and long before that the sum is wrong by percents. So long sums are formed in parts, and the
// partial sums are accumulated in double precision. Sums of up to `max_fp32_terms` terms are plain fp32 sums, with the
// same bits and the same speed.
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

inline constexpr size_t max_fp32_terms = 4096;    // up to so many terms, a running fp32 sum is accurate enough

// Accumulates partial fp32 sums in double precision. `sums` and `totals` have room for `count` values each.
class precise_sums {
 public:
  precise_sums(float* sums, size_t count, double* totals) : sums_(sums), count_(count), totals_(totals) {
    std::fill_n(totals_, count_, 0.0);
  }
  // Adds the partial sums to the totals, and resets them to 0. `parts`: how many sets of partial sums there are, one
  // after the other.
  void flush_sums(size_t parts = 1) const {
    for (size_t part = 0; part < parts; ++part)
      for (size_t i = 0; i < count_; ++i)
        totals_[i] += static_cast<double>(std::exchange(sums_[part * count_ + i], 0.0f));
  }
  void finish() const {
    for (size_t i = 0; i < count_; ++i) sums_[i] = static_cast<float>(totals_[i]);
  }
  // Sums all `members`. Calls f(range) for `each` of them at a time, which adds these to the partial sums, and finally
  // writes the totals to the sums.
  template <class F> void add(range members, size_t each, F&& f) const {
    for_each_subrange(members, each, [&](range part) { f(part), flush_sums(); });
    finish();
  }

 private:
  float* sums_;
  size_t count_;
  double* totals_;
};

// Computes `count` sums over `members` elements each. f(range) adds the elements with these indices to `sums`, which
// are 0 at first. If `together` is more than 1, f(range, parts) may be called for up to so many parts at once: it
// writes a set of sums for each part, one after the other, and `sums` needs room for all these sets.
inline constexpr size_t max_sums = 1024;      // the largest `count`
template <class F> void accumulate_sums(float* sums, size_t count, size_t members, F&& f, size_t together = 1) {
  constexpr size_t several = 1024;
  std::fill_n(sums, count * together, 0.0f);
  const auto add = [&](range part, size_t parts) {
    if constexpr (std::is_invocable_v<F, range, size_t>) f(part, parts);
    else f(part);
  };
  if (members <= max_fp32_terms) return add(range{0, members}, 1);
  double totals[max_sums];
  const precise_sums all(sums, count, totals);
  for (range part; part.begin < members; part.begin = part.end) {
    const size_t parts = std::clamp<size_t>((members - part.begin) / several, 1, together);
    part.end = std::min(part.begin + parts * several, members);
    add(part, parts);
    all.flush_sums(parts);
  }
  all.finish();
}

}  // namespace velt
