// Sums of very many terms. A running fp32 sum stops growing: where its terms are 2^24 times as small, they round to
// nothing, and long before that it is off by percents. So many terms come in parts, whose sums are added up in double
// precision. Sums of few terms keep the bits and the speed of plain ones.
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

inline constexpr size_t max_fp32_terms = 4096;    // terms, up to which a running fp32 sum is good enough

// Totals of sums that are formed in parts, with room for one double for each.
class precise_sums {
 public:
  precise_sums(float* sums, size_t count, double* totals) : sums_(sums), count_(count), totals_(totals) {
    std::fill_n(totals_, count_, 0.0);
  }
  // Takes in the sums of a part, or of `parts` that lie one behind the other. They begin with 0 again.
  void flush_sums(size_t parts = 1) const {
    for (size_t part = 0; part < parts; ++part)
      for (size_t i = 0; i < count_; ++i)
        totals_[i] += static_cast<double>(std::exchange(sums_[part * count_ + i], 0.0f));
  }
  void finish() const {
    for (size_t i = 0; i < count_; ++i) sums_[i] = static_cast<float>(totals_[i]);
  }
  // All of this: f(range) adds some of the members to the sums, `each` at a time.
  template <class F> void add(range members, size_t each, F&& f) const {
    for_each_subrange(members, each, [&](range part) { f(part), flush_sums(); });
    finish();
  }

 private:
  float* sums_;
  size_t count_;
  double* totals_;
};

// Forms `count` sums over `members` elements each: f(range) adds the members with these numbers to `sums`, which begin
// with 0. With `together`, f(range, parts) may be asked for so many parts, whose sums lie one behind the other.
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
