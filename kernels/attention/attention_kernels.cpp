#include "kernels/attention/attention_kernels.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/rounded.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

// -1 for the first of each pair of lanes, else 1: it changes signs only.
template <class V> V first_of_pairs() {
  if constexpr (std::is_same_v<V, lanes>) {
    constexpr float signs[8] = {-1, 1, -1, 1, -1, 1, -1, 1};
    return lanes::load(signs);
  } else {
    return {first_of_pairs<typename V::part>(), first_of_pairs<typename V::part>()};
  }
}

template <class E>
void rotate(typename E::type* out, const typename E::type* x, const typename E::type* cos,
            const typename E::type* sin, size_t n) {
  const auto turned = []<class V>(V value, V c, V s) {
    return rounded<E>(value * c) + rounded<E>(swap_adjacent(value) * s * first_of_pairs<V>());
  };
  transform_unrolled_blocks<E>(out, n, turned, contiguous<E>{x}, contiguous<E>{cos}, contiguous<E>{sin});
}

// As many queries as V has lanes or, for `lanes`, fewer.
template <class E, class V>
void gradient_of(float* delta, size_t delta_step, const typename E::type* y, size_t y_step, size_t keys, size_t n) {
  const auto load = [&]<class Element>(const typename Element::type* from, Element) {
    if constexpr (std::is_same_v<V, lanes>)
      if (n < 8) return contiguous<Element>{from}.load(0, n);
    return load_blocks<V>(contiguous<Element>{from}, 0);
  };
  V sum(0.0f);
  for (size_t k = 0; k < keys; ++k) sum = sum + load(y + k * y_step, E()) * load(delta + k * delta_step, f32());
  for (size_t k = 0; k < keys; ++k) {
    float* const to = delta + k * delta_step;
    store_first<f32>(to, load(y + k * y_step, E()) * (load(to, f32()) - sum), static_cast<int64_t>(n));
  }
}

template <class E>
void softmax_gradient(float* delta, size_t delta_step, const void* y, size_t y_step, size_t keys, size_t queries) {
  constexpr size_t several = lane_count<unrolled_lanes>;
  const auto* const weights = static_cast<const typename E::type*>(y);
  size_t q = 0;
  for (; queries - q >= several; q += several)
    gradient_of<E, unrolled_lanes>(delta + q, delta_step, weights + q, y_step, keys, several);
  for (; q < queries; q += 8)
    gradient_of<E, lanes>(delta + q, delta_step, weights + q, y_step, keys, std::min<size_t>(8, queries - q));
}

}  // namespace

constinit const attention_kernels attention_table = {
    rotate<f32>, rotate<f16>, {softmax_gradient<f32>, softmax_gradient<f16>, softmax_gradient<b16>}};

}  // namespace velt::VELT_ISA
