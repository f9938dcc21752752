// The steps of a softmax over a row, which can be processed in chunks. All chunks except the last one must have a
// multiple of 8 elements, so that the order of additions doesn't depend on the chunk size.
#pragma once

#include "kernels/activation/activation.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"
#include "kernels/simd/rounded.h"

#include <algorithm>

namespace velt::VELT_ISA {

// Calls f(eight_lanes) for each group of eight lanes of x, in order.
template <class V, class F> void for_each_eight_lanes(const V& x, F f) {
  if constexpr (std::is_same_v<V, lanes>) {
    f(x);
  } else {
    for_each_eight_lanes(x.lower(), f);
    for_each_eight_lanes(x.upper(), f);
  }
}

// Finds the maximum of a row, ignoring NaN. Keeps a maximum for each lane. Only `value` compares the lanes, because
// this takes long.
class running_maximum {
 public:
  void update(const unrolled_lanes& x) { unrolled_maxima_ = max(x, unrolled_maxima_); }
  void update(lanes x) { maxima_ = max(x, maxima_); }
  void update(lanes x, size_t n) {               // uses only the first n lanes
    if (n < 8) {
      constexpr float indices[8] = {0, 1, 2, 3, 4, 5, 6, 7};
      const lanes is_used = lanes::load(indices) < lanes(static_cast<float>(n));
      x = select(is_used, x, lanes(lowest));
    }
    update(x);
  }
  template <class In> void include_row(const In& in, size_t n) {
    size_t i = 0;
    for (; n - i >= lane_count<unrolled_lanes>; i += lane_count<unrolled_lanes>)
      update(load_blocks<unrolled_lanes>(in, i));
    for (; n - i >= 8; i += 8) update(in.load(i));
    if (i < n) update(in.load(i, n - i), n - i);
  }

  float value() const {
    lanes maxima = maxima_;
    for_each_eight_lanes(unrolled_maxima_, [&](lanes block) { maxima = max(block, maxima); });
    float values[8];
    maxima.store(values);
    for (size_t k = 4; k > 0; k /= 2)
      for (size_t i = 0; i < k; ++i) values[i] = std::max(values[i], values[i + k]);
    return values[0];
  }

 private:
  static constexpr float lowest = std::numeric_limits<float>::lowest();
  unrolled_lanes unrolled_maxima_{lowest};
  lanes maxima_ = lowest;
};

// Returns how many elements of a row are summed in one pass. Rows with more than 2^18 elements are summed in chunks of
// 2^15, because their eight fp32 sums would become so large that further terms are lost to rounding.
constexpr size_t max_running_sum_terms(size_t row_length) {
  constexpr size_t max_unsplit_row_length = 1 << 18, chunk_length = 1 << 15;
  return row_length <= max_unsplit_row_length ? row_length : chunk_length;
}

// Stores the exponentials e^(x - maximum) or, for log-softmax, the differences x - maximum. Also sums the exponentials:
// eight partial sums are reduced to one, and the last n % 8 exponentials are added one by one. `out` may be the row
// itself. The kernels that compute a row in each lane must add in the same order, see `store_unnormalized_lanes`.
template <class E, softmax_kind kind> class exponential_sum {
 public:
  // Stores e^(x - maximum), or x - maximum for log-softmax, for n elements. Adds the exponential of element i to
  // partial sum i % 8, in the same order for any block size: large blocks of up to 128 elements only save time. The
  // last n % 8 exponentials are in no partial sum, because `add_total_to` adds them one by one at the end.
  template <class In>
  [[gnu::flatten]] void add_exponentials(typename E::type* out, const In& in, float maximum, size_t n) {
    constexpr size_t block_lanes = lane_count<unrolled_lanes>;
    // Processes a block from element i on. Only the type V of the first argument matters: a block fills such a vector.
    const auto process_block = [&]<class V>(V, size_t i) {
      const V difference = load_blocks<V>(in, i) - V(maximum);
      const V exponentials = exp_nonpositive(difference);
      store_blocks<E>(out + i, kind == softmax_kind::softmax ? exponentials : difference);
      for_each_eight_lanes(exponentials, [&](lanes block) { sums_ = sums_ + block; });
    };
    size_t i = 0;
    for (; n - i >= 2 * block_lanes; i += 2 * block_lanes) process_block(twice_unrolled_lanes(0.0f), i);
    for (; n - i >= block_lanes; i += block_lanes) process_block(unrolled_lanes(0.0f), i);
    for (; n - i >= 16; i += 16) process_block(twice<lanes>(0.0f), i);
    for (; n - i >= 8; i += 8) process_block(lanes(0.0f), i);
    if (i < n) add_tail(out + i, in.load(i, n - i), maximum, n - i);
  }

  // Adds the total of the eight partial sums to `sum`, and then the last n % 8 exponentials.
  float add_total_to(float sum) const {
    float partial_sums[8];
    sums_.store(partial_sums);
    sum += ((partial_sums[2] + partial_sums[6]) + (partial_sums[0] + partial_sums[4])) +
           ((partial_sums[3] + partial_sums[7]) + (partial_sums[1] + partial_sums[5]));
    for (size_t k = 0; k < tail_length_; ++k) sum += tail_exponentials_[k];
    return sum;
  }

 private:
  // Processes the last n elements, where n is less than 8. x contains them in its first lanes.
  void add_tail(typename E::type* out, lanes x, float maximum, size_t n) {
    const lanes difference = x - lanes(maximum);
    const lanes exponentials = exp_nonpositive(difference);
    partial_block<typename E::type> tail_block;
    E::store(tail_block.raw, kind == softmax_kind::softmax ? exponentials : difference);
    tail_block.copy_to(out, n);
    exponentials.store(tail_exponentials_);
    tail_length_ = n;
  }

  lanes sums_ = 0.0f;
  float tail_exponentials_[8];
  size_t tail_length_ = 0;
};

}  // namespace velt::VELT_ISA
