// The sum over a row, in the order that all builds and both halves of the library share.
#pragma once

#include "kernels/simd/double_lanes.h"
#include "kernels/simd/each_block.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {

// Rows of more elements are long: a running fp32 sum of so many stops growing.
constexpr size_t longest_plain_row = 4096;

// The sum of a long row in double precision. It takes 64 neighbours at a time and adds them by pairs first, where equal
// elements are not rounded.
class long_sum {
 public:
  void add(const twice<lanes> (&x)[4]) {
    const twice<lanes> sum = (x[0] + x[1]) + (x[2] + x[3]);
    sums_ = sums_ + to_double(sum.lower() + sum.upper());
  }
  float with(float rest) const {
    double s[8];
    store(s, sums_);
    return static_cast<float>((((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]))) +
                              static_cast<double>(rest));
  }

 private:
  double_lanes sums_{0.0};
};

// The end of such a sum: a and b hold its sixteen sums up to element i, a multiple of 16.
template <class F, class... In> float finish_row_sum(lanes a, lanes b, size_t i, size_t n, F f, const In&... in) {
  // From here on both halves hold the same four sums.
  const lanes pairs = lower_halves(a, b) + upper_halves(a, b);
  lanes four = lower_halves(pairs, pairs) + upper_halves(pairs, pairs);
  if (n - i >= 8) {
    const lanes x = f(in.load(i)...);
    four = (four + lower_halves(x, x)) + upper_halves(x, x);
    i += 8;
  }
  float last[8];
  const size_t rest = n - i;
  size_t single = 0;
  if (rest != 0) {
    const lanes x = f(in.load(i, rest)...);
    x.store(last);
    if (rest >= 4) {
      four = four + lower_halves(x, x);
      single = 4;
    }
  }
  float sums[8];
  four.store(sums);
  float sum = (sums[0] + sums[2]) + (sums[1] + sums[3]);
  for (; single < rest; ++single) sum += last[single];
  return sum;
}

// The elements from i on, a multiple of 16, as if the row began there.
template <class F, class... In> float plain_row_sum(size_t i, size_t n, F f, const In&... in) {
  lanes a(0.0f), b(0.0f);
  for (; n - i >= 16; i += 16) {
    a = a + f(in.load(i)...);
    b = b + f(in.load(i + 8)...);
  }
  return finish_row_sum(a, b, i, n, f, in...);
}

// f(in[0]...) + ... + f(in[n - 1]...) in fp32; n = 0 gives 0. `f` takes lanes and answers lanes, `in` are the readers
// of each_block.h:
//
//   const float sum = row_sum(n, [](lanes x) { return x; }, run<f16>{row});
//   const float squares = row_sum(n, [&](lanes x) { return (x - mean) * (x - mean); }, run<f16>{row});
//
// Sixteen sums run side by side, element i in sum i mod 16, and become four: (0 + 4) + (8 + 12) and so on. These take
// the blocks of four that are left and are added as (0 + 2) + (1 + 3); the last elements follow one by one. Long rows
// are a `long_sum`, and this for the last n mod 64 elements.
template <class F, class... In> float row_sum(size_t n, F f, const In&... in) {
  if (n <= longest_plain_row) return plain_row_sum(0, n, f, in...);
  const auto at = [&](size_t i) { return twice<lanes>(f(in.load(i)...), f(in.load(i + 8)...)); };
  long_sum sum;
  size_t i = 0;
  for (; n - i >= 64; i += 64) sum.add({at(i), at(i + 16), at(i + 32), at(i + 48)});
  return sum.with(plain_row_sum(i, n, f, in...));
}

}  // namespace velt::VELT_ISA
