#include "kernels/attention/score_kernels.h"

#include "kernels/activation/softmax_steps.h"

namespace velt::VELT_ISA {
namespace {

// fp32 numbers that are rounded as elements of E.
template <class E> struct kept_as_float {
  using type = float;
  static lanes load(const float* p) { return lanes::load(p); }
  static void store(float* p, lanes x) { E::round(x).store(p); }
};
template <class E> using kept = std::conditional_t<std::is_same_v<E, f32>, f32, kept_as_float<E>>;

// x[i] = change(x[i], mask[i]). Answers the largest result, or `most`.
template <class Mask, class F> float change_scores(float* x, size_t n, const Mask& mask, float most, F change) {
  using V = several_lanes;
  const run<f32> scores{x};
  V top(most);
  size_t i = 0;
  for (; n - i >= lanes_of<V>; i += lanes_of<V>) {
    const V y = change(load_blocks<V>(scores, i), load_blocks<V>(mask, i));
    y.store(x + i);
    top = max(y, top);
  }
  lanes largest(most);
  each_lanes(top, [&](lanes block) { largest = max(block, largest); });
  most = largest_of(largest);
  for (; i < n; i += 8) {
    const size_t count = std::min<size_t>(8, n - i);
    float y[8];
    change(scores.load(i, count), mask.load(i, count)).store(y);
    std::copy_n(y, count, x + i);
    for (size_t k = 0; k < count; ++k)
      if (y[k] > most) most = y[k];
  }
  return most;
}

// Changes the scores of a query and answers the largest one. `scaled` is the first step.
template <class E, class Scaled> float prepare(const score_rows& r, size_t query, Scaled scaled) {
  float most = std::numeric_limits<float>::lowest();
  const auto change = [&]<class Mask>(const typename Mask::type* mask, auto masked) {
    float* x = r.scores + query * score_block;
    for (size_t k = 0; k < r.keys; k += score_block, x += r.block) {
      const size_t n = std::min(score_block, r.keys - k);
      if (!mask) most = change_scores(x, n, zeros(), most, [=]<class V>(V s, V) { return scaled(s); });
      else if (r.has_one_mask_value) most = change_scores(x, n, same<Mask>(mask), most, masked);
      else most = change_scores(x, n, run<Mask>{mask + k}, most, masked);
    }
  };
  using type = typename E::type;
  const void* const mask = r.masks ? r.masks[query] : nullptr;
  if (r.filling) {
    const float filling = to_float(*static_cast<const type*>(r.filling));
    const bool hides = r.hides;
    change.template operator()<integers_as_lanes<uint8_t>>(static_cast<const uint8_t*>(mask), [=]<class V>(V x, V m) {
      const V kept = scaled(x), is_false = m == V(0.0f);
      return hides ? select(is_false, kept, V(filling)) : select(is_false, V(filling), kept);
    });
  } else {
    change.template operator()<E>(static_cast<const type*>(mask),
                                  [=]<class V>(V x, V m) { return rounded<E>(scaled(x) + m); });
  }
  return most;
}

template <class E> float prepare(const score_rows& r, size_t query) {
  const float scale = r.scale ? to_float(*static_cast<const typename E::type*>(r.scale)) : 1;
  if (r.is_divided)
    return prepare<E>(r, query, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) / V(scale)); });
  return prepare<E>(r, query, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) * V(scale)); });
}

template <class E> size_t exponentials_of_rows(const score_rows& r, float* factors) {
  size_t without = 0;
  for (size_t query = 0; query < r.queries; ++query) {
    const float most = prepare<E>(r, query);
    exponentials<kept<E>, softmax_kind::softmax> row;
    float* x = r.scores + query * score_block;
    for (size_t k = 0; k < r.keys; k += score_block, x += r.block)
      row.add(x, x, most, std::min(score_block, r.keys - k));
    const float sum = row.sum(0);
    without += sum == 0;
    factors[query] = sum == 0 ? 1 : 1 / sum;
  }
  return without;
}

template <class E> void normalise(float* scores, size_t queries, size_t keys, const float* factors) {
  for (size_t query = 0; query < queries; ++query, scores += score_block) {
    const float factor = factors[query];
    each_block<kept<E>>(scores, keys, [=](lanes x) { return x * lanes(factor); }, run<f32>{scores});
  }
}

template <class E> constexpr score_kernels kernels = {exponentials_of_rows<E>, normalise<E>};

}  // namespace

constinit const score_kernels score_table[3] = {kernels<f32>, kernels<f16>, kernels<b16>};

}  // namespace velt::VELT_ISA
