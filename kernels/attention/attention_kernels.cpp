#include "kernels/attention/attention_kernels.h"

#include "kernels/simd/each_block.h"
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
    return rounded<E>(value * c) + rounded<E>(swap_neighbours(value) * s * first_of_pairs<V>());
  };
  each_several_blocks<E>(out, n, turned, run<E>{x}, run<E>{cos}, run<E>{sin});
}

template <class E>
void softmax_gradient(float* delta, size_t delta_step, const void* y, size_t y_step, size_t keys, size_t queries) {
  const auto* const weights = static_cast<const typename E::type*>(y);
  for (size_t first = 0; first < queries; first += 8) {
    const size_t n = std::min<size_t>(8, queries - first);
    const auto load = [&]<class Element>(const run<Element>& in) {
      return n == 8 ? in.load(first) : in.load(first, n);
    };
    lanes sum(0.0f);
    for (size_t k = 0; k < keys; ++k)
      sum = sum + load(run<E>{weights + k * y_step}) * load(run<f32>{delta + k * delta_step});
    for (size_t k = 0; k < keys; ++k) {
      float* const to = delta + k * delta_step;
      const lanes result = load(run<E>{weights + k * y_step}) * (load(run<f32>{to}) - sum);
      float raw[8];
      result.store(raw);
      std::copy_n(raw, n, to + first);
    }
  }
}

}  // namespace

constinit const attention_kernels attention_table = {
    rotate<f32>, rotate<f16>, {softmax_gradient<f32>, softmax_gradient<f16>, softmax_gradient<b16>}};

}  // namespace velt::VELT_ISA
