// The sum over a row, in the order that all builds and both halves of the library share.
#pragma once

#include "kernels/simd/double_lanes.h"
#include "kernels/simd/each_block.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {

// Rows of more elements are long: a running fp32 sum of so many stops growing.
constexpr size_t longest_plain_row = 4096;

// The end of a sum: sixteen sums hold the elements up to i, a multiple of 16.
template <class F, class... In>
float finish_row_sum(twice<lanes> sixteen, size_t i, size_t n, F f, const In&... in) {
  const lanes a = sixteen.lower(), b = sixteen.upper(), pairs = lower_halves(a, b) + upper_halves(a, b);
  // From here on both halves hold the same four sums.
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

// A row is summed some blocks of sixteen at a time: add(x) takes the next ones, and finish(i, n, f, in...) what is left
// from element i on.
struct plain_sum {
  static constexpr size_t blocks = 1;
  void add(const twice<lanes> (&x)[blocks]) { sums = sums + x[0]; }
  template <class F, class... In> float finish(size_t i, size_t n, F f, const In&... in) const {
    return finish_row_sum(sums, i, n, f, in...);
  }
  twice<lanes> sums{0.0f};
};

template <class Sum, class F, class... In> float sum_from(size_t i, size_t n, F f, const In&... in) {
  Sum sum;
  for (; n - i >= 16 * Sum::blocks; i += 16 * Sum::blocks) {
    twice<lanes> x[Sum::blocks];
    for (size_t k = 0; k < Sum::blocks; ++k) x[k] = f(load_blocks<twice<lanes>>(in, i + 16 * k)...);
    sum.add(x);
  }
  return sum.finish(i, n, f, in...);
}

// The sum of a long row in double precision. Neighbours are added by pairs first, where equal elements are not rounded.
struct long_sum {
  static constexpr size_t blocks = 4;
  void add(const twice<lanes> (&x)[blocks]) {
    const twice<lanes> sum = (x[0] + x[1]) + (x[2] + x[3]);
    sums = sums + to_double(sum.lower() + sum.upper());
  }
  template <class F, class... In> float finish(size_t i, size_t n, F f, const In&... in) const {
    double s[8];
    store(s, sums);
    return static_cast<float>((((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]))) +
                              static_cast<double>(sum_from<plain_sum>(i, n, f, in...)));
  }
  double_lanes sums{0.0};
};

// f(in[0]...) + ... + f(in[n - 1]...) in fp32; n = 0 gives 0. `f` takes and answers lanes, or two blocks of them,
// `in` are the readers of each_block.h:
//
//   const float sum = row_sum(n, [](auto x) { return x; }, run<f16>{row});
//   const float squares = row_sum(n, [](auto x) { return x * x; }, run<f16>{row});
//
// Sixteen sums run side by side, element i in sum i mod 16, and become four: (0 + 4) + (8 + 12) and so on. These take
// the blocks of four that are left and are added as (0 + 2) + (1 + 3); the last elements follow one by one. Long rows
// are a `long_sum`, and this for the last n mod 64 elements.
template <class F, class... In> float row_sum(size_t n, F f, const In&... in) {
  return n <= longest_plain_row ? sum_from<plain_sum>(0, n, f, in...) : sum_from<long_sum>(0, n, f, in...);
}

}  // namespace velt::VELT_ISA
