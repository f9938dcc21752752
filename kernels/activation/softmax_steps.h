// The steps of a softmax over a row, which may come in pieces. All pieces but the last have a multiple of 8 elements;
// the order of the sum does not depend on them.
#pragma once

#include "kernels/activation/activation.h"
#include "kernels/simd/each_block.h"
#include "kernels/simd/math.h"
#include "kernels/simd/rounded.h"

#include <algorithm>

namespace velt::VELT_ISA {

// f(block) for every block of eight lanes, in order.
template <class V, class F> void each_lanes(const V& x, F f) {
  if constexpr (std::is_same_v<V, lanes>) {
    f(x);
  } else {
    each_lanes(x.lower(), f);
    each_lanes(x.upper(), f);
  }
}

inline float largest_of(lanes x) {
  float each[8];
  x.store(each);
  return *std::max_element(each, each + 8);
}

// The largest element, NaNs apart.
template <class E> float largest(const typename E::type* x, size_t n, float start) {
  constexpr size_t several = lanes_of<several_lanes>;
  several_lanes most(start);
  const run<E> in{x};
  const size_t whole = n - n % several;
  const auto larger = [](auto a, auto b) { return max(a, b); };
  for (size_t i = 0; i < whole; i += several) most = larger(load_blocks<several_lanes>(in, i), most);
  lanes rest(start);
  each_lanes(most, [&](lanes m) { rest = larger(m, rest); });
  float result = largest_of(rest);
  for (size_t i = whole; i < n; ++i) {
    const float value = to_float(x[i]);
    if (value > result) result = value;
  }
  return result;
}

// Writes e^(x - most), or x - most, and sums the exponentials: blocks of eight from the start of the row, folded, then
// the last n % 8 elements one by one.
template <class E, softmax_kind kind> class exponentials {
 public:
  void add(typename E::type* out, const typename E::type* x, float most, size_t n) {
    constexpr size_t several = lanes_of<several_lanes>;
    const run<E> in{x};
    const auto blocks = [&]<class V>(V, size_t i) {
      const V distance = load_blocks<V>(in, i) - V(most), e = exp_below(distance);
      store_blocks<E>(out + i, kind == softmax_kind::softmax ? e : distance);
      each_lanes(e, [&](lanes block) { sums_ = sums_ + block; });
    };
    size_t i = 0;
    for (; n - i >= several; i += several) blocks(several_lanes(0.0f), i);
    for (; n - i >= 16; i += 16) blocks(twice<lanes>(0.0f), i);
    for (; n - i >= 8; i += 8) blocks(lanes(0.0f), i);
    if (i == n) return;
    rest_ = n - i;
    const lanes distance = in.load(i, rest_) - lanes(most), e = exp_below(distance);
    partial<typename E::type> last;
    E::store(last.raw, kind == softmax_kind::softmax ? e : distance);
    last.copy_to(out + i, rest_);
    e.store(last_);
  }

  float sum(float start) const {
    float each[8];
    sums_.store(each);
    start += ((each[2] + each[6]) + (each[0] + each[4])) + ((each[3] + each[7]) + (each[1] + each[5]));
    for (size_t k = 0; k < rest_; ++k) start += last_[k];
    return start;
  }

 private:
  lanes sums_ = 0.0f;
  float last_[8];
  size_t rest_ = 0;
};

}  // namespace velt::VELT_ISA
