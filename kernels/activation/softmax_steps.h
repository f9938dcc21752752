// The steps of a softmax over a row, which may come in pieces. All pieces but the last have a multiple of 8 elements;
// the order of the sum does not depend on them.
#pragma once

#include "kernels/activation/activation.h"
#include "kernels/simd/elementwise.h"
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

// The largest number of a row, NaNs apart. Numbers are folded only in the end, for which everything else would wait.
class largest {
 public:
  void add(const unrolled_lanes& x) { several_ = max(x, several_); }
  void add(lanes x, size_t n = 8) {              // the first n lanes
    constexpr float places[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    most_ = max(n == 8 ? x : select(lanes::load(places) < lanes(static_cast<float>(n)), x, lanes(least)), most_);
  }
  template <class In> void add_row(const In& in, size_t n) {
    size_t i = 0;
    for (; n - i >= lane_count<unrolled_lanes>; i += lane_count<unrolled_lanes>)
      add(load_blocks<unrolled_lanes>(in, i));
    for (; n - i >= 8; i += 8) add(in.load(i));
    if (i < n) add(in.load(i, n - i), n - i);
  }

  float value() const {
    lanes most = most_;
    each_lanes(several_, [&](lanes block) { most = max(block, most); });
    float each[8];
    most.store(each);
    for (size_t k = 4; k > 0; k /= 2)
      for (size_t i = 0; i < k; ++i) each[i] = std::max(each[i], each[i + k]);
    return each[0];
  }

 private:
  static constexpr float least = std::numeric_limits<float>::lowest();
  unrolled_lanes several_{least};
  lanes most_ = least;
};

// Eight running sums of a row of more than a quarter of a million elements would stop growing: it comes in parts of so
// many, which are summed one after the other.
constexpr size_t summed_together(size_t row) { return row <= 1 << 18 ? row : 1 << 15; }

// Writes e^(x - most), or x - most, and sums the exponentials: blocks of eight from the start of the row, folded, then
// the last n % 8 elements one by one. A row may be read from where it is written.
template <class E, softmax_kind kind> class exponentials {
 public:
  template <class In> [[gnu::flatten]] void add(typename E::type* out, const In& in, float most, size_t n) {
    constexpr size_t several = lane_count<unrolled_lanes>;
    const auto blocks = [&]<class V>(V, size_t i) {
      const V distance = load_blocks<V>(in, i) - V(most), e = exp_below(distance);
      store_blocks<E>(out + i, kind == softmax_kind::softmax ? e : distance);
      each_lanes(e, [&](lanes block) { sums_ = sums_ + block; });
    };
    size_t i = 0;
    for (; n - i >= 2 * several; i += 2 * several) blocks(twice_unrolled_lanes(0.0f), i);
    for (; n - i >= several; i += several) blocks(unrolled_lanes(0.0f), i);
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
