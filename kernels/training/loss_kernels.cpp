#include "foundation/precise_sums.h"
#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/math.h"
#include "kernels/training/losses.h"

namespace velt::VELT_ISA {
namespace {

// --- Losses of single elements: of input x for label t, and their slopes over x ------------------------------------

// The logarithm of 1 + e, for e from 0 to 1. Small ones would round away in the sum.
lanes log_above_1(lanes e) {
  return select(e < lanes(0x1p-10f), e - lanes(0.5f) * e * e, log_core(e + lanes(1.0f)));
}

struct sigmoid_cross_entropy {
  lanes kept, spread;
  explicit sigmoid_cross_entropy(const loss_item& item) : kept(1 - item.parameter), spread(item.parameter * 0.5f) {}
  lanes loss(lanes x, lanes t) const {
    // A class that a logit of -infinity rules out may have the label 0. With any other one its loss is infinite.
    const lanes target = t * kept + spread, none = (x == lanes(-infinity)) & (target == lanes(0.0f));
    return max(x, lanes(0.0f)) - and_not(none, target * x) + log_above_1(exp(-abs(x)));
  }
  lanes slope(lanes x, lanes t) const {
    const lanes e = exp(-abs(x)), sigmoid = select(x >= lanes(0.0f), lanes(1.0f), e) / (e + lanes(1.0f)),
                target = t * kept + spread;
    // Where both are as good as 1, their difference is lost.
    return select((x > lanes(9.0f)) & (target == lanes(1.0f)), -e, sigmoid - target);
  }
};

struct square_error {
  explicit square_error(const loss_item&) {}
  lanes loss(lanes x, lanes t) const { return (x - t) * (x - t); }
  lanes slope(lanes x, lanes t) const { return lanes(2.0f) * (x - t); }
};

struct huber {
  lanes threshold;
  bool is_forward;
  explicit huber(const loss_item& item) : threshold(item.parameter), is_forward(!item.out_delta) {}
  lanes loss(lanes x, lanes t) const {
    const lanes d = x - t, size = abs(d);
    return select(size <= threshold, lanes(0.5f) * d * d, size * threshold - lanes(0.5f) * threshold * threshold);
  }
  // A NaN has the slope of a large number: a positive one in forward calls, else one of its own sign.
  lanes slope(lanes x, lanes t) const {
    const lanes d = x - t, sign = sign_of(d);
    return min(abs(d), threshold) | (is_forward ? and_not(is_nan(d), sign) : sign);
  }
};

struct log_loss {                               // x is a probability
  static constexpr float epsilon = 1e-7f;
  explicit log_loss(const loss_item&) {}
  lanes loss(lanes x, lanes t) const {
    const lanes one(1.0f), some(epsilon);
    return -t * log(x + some) - (one - t) * log(one - x + some);
  }
  lanes slope(lanes x, lanes t) const {
    const lanes one(1.0f), some(epsilon);
    return (x - t + some * (one - lanes(2.0f) * t)) / ((one - x + some) * (x + some));
  }
};

struct cosine_distance {                        // 1 less these products
  explicit cosine_distance(const loss_item&) {}
  lanes loss(lanes x, lanes t) const { return x * t; }
  lanes slope(lanes, lanes t) const { return -t; }
};

struct hinge {
  explicit hinge(const loss_item&) {}
  static lanes side(lanes t) { return lanes(2.0f) * t - lanes(1.0f); }
  lanes loss(lanes x, lanes t) const { return max(lanes(1.0f) - x * side(t), lanes(0.0f)); }
  lanes slope(lanes x, lanes t) const {
    const lanes one(1.0f);
    return select(side(t) == one, (x <= one) & -one, (x >= -one) & one);
  }
};

struct absolute_error {
  explicit absolute_error(const loss_item&) {}
  lanes loss(lanes x, lanes t) const { return abs(x - t); }
  lanes slope(lanes x, lanes t) const { return select(x - t >= lanes(0.0f), lanes(1.0f), lanes(-1.0f)); }
};

// --- Access --------------------------------------------------------------------------------------------------------

// Eight elements from i on, or those that are left; or as many as V holds.
template <class E> lanes read(const void* data, size_t i, size_t n) {
  const contiguous<E> all{static_cast<const typename E::type*>(data)};
  return n >= 8 ? all.load(i) : all.load(i, n);
}
template <class E, class V> V read(const void* data, size_t i, size_t n) {
  if constexpr (std::is_same_v<V, lanes>) return read<E>(data, i, n);
  else return load_blocks<V>(contiguous<E>{static_cast<const typename E::type*>(data)}, i);
}
template <class E> void write(void* data, size_t i, size_t n, lanes x) {
  auto* const to = static_cast<typename E::type*>(data) + i;
  if (n >= 8) return E::store(to, x);
  partial<typename E::type> last;
  E::store(last.raw, x);
  last.copy_to(to, n);
}
template <class E, class V> void write(void* data, size_t i, size_t, V x) {
  store_blocks<E>(static_cast<typename E::type*>(data) + i, x);
}

// Eight numbers over and over.
template <class V> V repeat(lanes x) {
  if constexpr (std::is_same_v<V, lanes>) return x;
  else return {repeat<typename V::part>(x), repeat<typename V::part>(x)};
}

// A weight or a gradient: one for all, or one for each.
template <class E> class factor {
 public:
  factor(const void* data, bool is_one) : data_(data), is_one_(is_one || !data) {
    one_ = data && is_one ? broadcast<E>(static_cast<const typename E::type*>(data)).value : lanes(1.0f);
  }
  lanes at(size_t i, size_t n) const { return is_one_ ? one_ : read<E>(data_, i, n); }
  template <class V> V at(size_t i, size_t n) const {
    return is_one_ ? repeat<V>(one_) : read<E, V>(data_, i, n);
  }

 private:
  const void* const data_;
  const bool is_one_;
  lanes one_;
};

template <class E, class V> void write_gradient(const loss_item& item, size_t i, size_t n, V gradient) {
  if (item.accumulate) gradient = gradient + read<E, V>(item.gradient, i, n);
  write<E>(item.gradient, i, n, gradient);
}

// Eight sums side by side become one.
float fold(lanes sums) {
  float s[8];
  sums.store(s);
  return ((s[0] + s[4]) + (s[2] + s[6])) + ((s[1] + s[5]) + (s[3] + s[7]));
}

float add_in_order(float sum, lanes x, size_t n) {
  float each[8];
  x.store(each);
  for (size_t k = 0; k < std::min<size_t>(n, 8); ++k) sum += each[k];
  return sum;
}

// add(range) adds some of the classes to `sums`. These stay in registers where the caller inlines everything.
template <bool are_many, class V, size_t N, class F>
void add_classes(V* const (&sums)[N], size_t classes, F&& add) {
  if constexpr (!are_many) return add(range{0, classes});
  constexpr size_t width = lane_count<V>;
  float kept[width * N];
  const auto load = [&] { for (size_t k = 0; k < N; ++k) *sums[k] = V::load(kept + width * k); };
  accumulate_sums(kept, width * N, classes, [&](range part) {
    load();
    add(part);
    for (size_t k = 0; k < N; ++k) sums[k]->store(kept + width * k);
  });
  load();
}

// --- Items ---------------------------------------------------------------------------------------------------------

template <class E, class Loss> float add_elements(const loss_item& item, range part) {
  constexpr bool is_distance = std::is_same_v<Loss, cosine_distance>;
  const size_t n = item.classes * item.positions;
  const Loss function(item);
  const factor<E> weights(item.weights, item.one_weight), deltas(item.out_delta, item.one_out_delta);
  lanes sums(0.0f);
  float sum = is_distance && part.begin == 0 ? 1 : 0;
  for (size_t i = part.begin; i < part.end; i += 8) {
    const size_t rest = n - i;
    const lanes x = read<E>(item.x, i, rest), t = read<E>(item.labels, i, rest), w = weights.at(i, rest);
    if (item.needs_sum) {
      const lanes loss = function.loss(x, t) * w;
      if (item.losses) write<E>(item.losses, i, rest, loss);
      if (item.sums_in_lanes && rest >= 8) sums = sums + loss;
      else sum = add_in_order(sum, is_distance ? -loss : loss, rest);
    }
    if (item.gradient)
      write_gradient<E>(item, i, rest, function.slope(x, t) * lanes(item.scale) * w * deltas.at(i, rest));
  }
  return item.sums_in_lanes ? fold(sums) + sum : sum;
}

template <class V> V smooth(V label, const loss_item& item) {
  return label * V(1 - item.parameter) + V(item.parameter / static_cast<float>(item.classes));
}

// The slope of a position's loss over the logit of a class. `of_labels` is what the labels weigh together: the weight
// of the class, unless classes have their own.
template <class V> V softmax_slope(V probability, V label, V weight, V of_labels) {
  return (probability - label) * weight - probability * (weight - of_labels);
}

// What a class adds to the loss of its position. One that a logit of -infinity rules out adds nothing, unless it has a
// label.
template <class V> V softmax_loss(V logarithm, V label) {
  return and_not((logarithm == V(-infinity)) & (label == V(0.0f)), logarithm * label);
}

// Calls f(V(0), i) for all blocks of elements from i on, as many at a time as V holds, up to `most`.
template <size_t most, class F> void each_wide_block(range part, const F& f) {
  size_t i = part.begin;
  if constexpr (constexpr size_t several = lane_count<unrolled_lanes>; several <= most)
    for (; i + several <= part.end; i += several) f(unrolled_lanes(0.0f), i);
  if constexpr (most >= 16)
    for (; i + 16 <= part.end; i += 16) f(twice<lanes>(0.0f), i);
  for (; i < part.end; i += 8) f(lanes(0.0f), i);
}

// One position, its classes side by side. The loss comes from the logarithm of the sum, and stays finite.
template <class E, bool are_few, bool are_many> [[gnu::flatten]] float softmax_row(const loss_item& item) {
  constexpr size_t together = are_few ? 8 : 64;
  const size_t n = item.classes;
  const factor<E> weights(item.weights, item.one_weight), delta(item.out_delta, true);
  constexpr float lowest = std::numeric_limits<float>::lowest();
  // f(block) for the eight numbers of each, where those behind the last class are `none`.
  const auto each_eight = [&]<class V>(V x, size_t i, float none, const auto& f) {
    alignas(32) static constexpr float numbers[8] = {0, 1, 2, 3, 4, 5, 6, 7};
    if constexpr (std::is_same_v<V, lanes>)
      x = select(lanes::load(numbers) < lanes(static_cast<float>(std::min<size_t>(n - i, 8))), x, lanes(none));
    each_lanes(x, f);
  };
  lanes top(lowest);
  each_wide_block<together>({0, n}, [&]<class V>(V, size_t i) {
    each_eight(read<E, V>(item.x, i, n - i), i, lowest, [&](lanes x) { top = max(x, top); });
  });
  float tops[8];
  top.store(tops);
  const float most = *std::max_element(tops, tops + 8);

  const size_t blocks = (n + 7) / 8;
  lanes sums(0.0f), labels(0.0f), losses(0.0f);
  add_classes<are_many>({&sums, &labels}, blocks, [&](range part) {
    each_wide_block<together>({8 * part.begin, std::min(8 * part.end, n)}, [&]<class V>(V, size_t i) {
      const V e = exp(read<E, V>(item.x, i, n - i) - V(most));
      e.store(item.scratch + i);
      each_eight(e, i, 0, [&](lanes x) { sums = sums + x; });
      if (!item.one_weight)
        each_eight(smooth(read<E, V>(item.labels, i, n - i), item) * weights.template at<V>(i, n - i), i, 0,
                   [&](lanes x) { labels = labels + x; });
    });
  });
  const lanes sum(fold(sums)), inverse = lanes(1.0f) / sum, logarithm = log(sum),
                               scale = lanes(item.scale) * delta.at(0, 1),
                               of_labels = scale * (item.one_weight ? weights.at(0, 1) : lanes(fold(labels)));
  add_classes<are_many>({&losses}, blocks, [&](range part) {
    each_wide_block<together>({8 * part.begin, std::min(8 * part.end, n)}, [&]<class V>(V, size_t i) {
      const size_t rest = n - i;
      const V w = weights.template at<V>(i, rest), t = smooth(read<E, V>(item.labels, i, rest), item),
              p = V::load(item.scratch + i) * repeat<V>(inverse);
      if (item.needs_sum)
        each_eight(softmax_loss(read<E, V>(item.x, i, rest) - V(most) - repeat<V>(logarithm), t * w), i, 0,
                   [&](lanes x) { losses = losses - x; });
      if (item.gradient)
        write_gradient<E>(item, i, rest, softmax_slope(p, t, repeat<V>(scale) * w, repeat<V>(of_labels)));
    });
  });
  const float loss = fold(losses);
  if (item.losses) write<E>(item.losses, 0, 1, lanes(loss));
  return loss;
}

// Positions side by side, as many as registers carry. Their logits are copied: where classes lie a power of two apart,
// they would be gone from the cache before the next look.
template <class E, bool are_many> [[gnu::flatten]] float softmax_columns(const loss_item& item, range part) {
  const size_t n = item.positions;
  const factor<E> weights(item.weights, item.one_weight), deltas(item.out_delta, item.one_out_delta);
  float sum = 0;
  each_wide_block<positions_together(are_many)>(part, [&]<class V>(V none, size_t i) {
    const size_t rest = n - i;
    const auto distance = [&](size_t c) { return item.scratch + 2 * c * lane_count<V>; };
    const auto exponential = [&](size_t c) { return distance(c) + lane_count<V>; };
    V most(std::numeric_limits<float>::lowest()), total = none, labels = none, loss = none;
    for (size_t c = 0; c < item.classes; ++c) {
      const V x = read<E, V>(item.x, c * n + i, rest);
      x.store(distance(c));
      most = max(x, most);
    }
    add_classes<are_many>({&total, &labels}, item.classes, [&](range some) {
      for (size_t c = some.begin; c < some.end; ++c) {
        const V x = V::load(distance(c)) - most, e = exp(x);
        x.store(distance(c));
        e.store(exponential(c));
        total = total + e;
        if (!item.one_weight)
          labels = labels + smooth(read<E, V>(item.labels, c * n + i, rest), item) *
                                weights.template at<V>(c * n + i, rest);
      }
    });
    const V inverse = V(1.0f) / total, logarithm = log(total), scale = V(item.scale) * deltas.template at<V>(i, rest),
            of_labels = scale * (item.one_weight ? weights.template at<V>(0, 1) : labels);
    add_classes<are_many>({&loss}, item.classes, [&](range some) {
      for (size_t c = some.begin; c < some.end; ++c) {
        const size_t at = c * n + i;
        const V p = V::load(exponential(c)) * inverse, w = weights.template at<V>(at, rest),
                t = smooth(read<E, V>(item.labels, at, rest), item);
        if (item.needs_sum) loss = loss - softmax_loss(V::load(distance(c)) - logarithm, t * w);
        if (item.gradient) write_gradient<E>(item, at, rest, softmax_slope(p, t, scale * w, of_labels));
      }
    });
    if (item.losses) write<E>(item.losses, i, rest, loss);
    each_lanes(loss, [&, left = rest](lanes eight) mutable {
      sum = add_in_order(sum, eight, left);
      left -= 8;
    });
  });
  return sum;
}

template <class E> float softmax_cross_entropy(const loss_item& item, range part) {
  const bool are_many = item.classes > max_fp32_terms;
  if (item.positions == 1)
    return (item.classes < 32 ? softmax_row<E, true, false>
            : are_many        ? softmax_row<E, false, true>
                              : softmax_row<E, false, false>)(item);
  return (are_many ? softmax_columns<E, true> : softmax_columns<E, false>)(item, part);
}

// Of probabilities. What has the label or the weight 0 counts nothing, even at a probability of 0.
template <class E> float categorical_cross_entropy(const loss_item& item, range part) {
  const size_t n = item.positions;
  const factor<E> weights(item.weights, item.one_weight), deltas(item.out_delta, item.one_out_delta);
  float sum = 0;
  for (size_t i = part.begin; i < part.end; i += 8) {
    const size_t rest = n - i;
    const lanes scale = lanes(item.scale) * deltas.at(i, rest);
    lanes loss(0.0f);
    for (size_t c = 0; c < item.classes; ++c) {
      const size_t at = c * n + i;
      const lanes p = read<E>(item.x, at, rest), t = read<E>(item.labels, at, rest), w = weights.at(at, rest),
                  counts = t * w != lanes(0.0f);
      if (item.needs_sum) loss = loss - (t * log(p) * w & counts);
      if (item.gradient) write_gradient<E>(item, at, rest, -(t * scale * w) / p & counts);
    }
    if (item.losses) write<E>(item.losses, i, rest, loss);
    sum = add_in_order(sum, loss, rest);
  }
  return sum;
}

}  // namespace

template <class E> constexpr std::array<loss_kernel, 11> all_losses = {
    nullptr,
    softmax_cross_entropy<E>,
    add_elements<E, sigmoid_cross_entropy>,
    add_elements<E, square_error>,
    add_elements<E, huber>,
    nullptr,
    add_elements<E, log_loss>,
    add_elements<E, cosine_distance>,
    add_elements<E, hinge>,
    add_elements<E, absolute_error>,
    categorical_cross_entropy<E>};
constinit const loss_kernels loss_table = {all_losses<f32>, all_losses<b16>};

}  // namespace velt::VELT_ISA
