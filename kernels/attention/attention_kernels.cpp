#include "kernels/attention/attention_kernels.h"

#include "kernels/simd/bounded.h"
#include "kernels/simd/rounded.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {
namespace {

// Returns a vector with the lanes -1, 1, -1, 1, ... Multiplying by these factors is exact.
template <class V> V alternating_signs() {
  if constexpr (std::is_same_v<V, lanes>) {
    constexpr float signs[8] = {-1, 1, -1, 1, -1, 1, -1, 1};
    return lanes::load(signs);
  } else {
    return {alternating_signs<typename V::part>(), alternating_signs<typename V::part>()};
  }
}

template <class E>
void apply_rotary_embedding(typename E::type* out, const typename E::type* x, const typename E::type* cos,
                            const typename E::type* sin, size_t n) {
  const auto rotate_pairs = []<class V>(V pairs, V cosines, V sines) {
    return rounded<E>(pairs * cosines) + rounded<E>(swap_adjacent(pairs) * sines * alternating_signs<V>());
  };
  transform_unrolled_blocks<E>(out, n, rotate_pairs, contiguous_reader<E>{x}, contiguous_reader<E>{cos},
                               contiguous_reader<E>{sin});
}

// Loads the values of as many queries as V has lanes. If V is `lanes`, there may be fewer queries.
template <class V, class E> V load_queries(const typename E::type* values, size_t query_count) {
  const contiguous_reader<E> reader{values};
  if constexpr (std::is_same_v<V, lanes>)
    if (query_count < lane_count<lanes>) return reader.load(0, query_count);
  return load_blocks<V>(reader, 0);
}

// Computes the gradient of softmax for as many queries as V has lanes. If V is `lanes`, there may be fewer queries. `y`
// has the results of the softmax, and `delta` their gradients, which are replaced by y * (delta - sum of y * delta over
// all keys). In both matrices, the values of all queries for one key are contiguous.
template <class E, class V>
void softmax_gradient_of_columns(float* delta, size_t delta_stride, const typename E::type* y, size_t y_stride,
                                 size_t key_count, size_t query_count) {
  V sum(0.0f);
  for (size_t k = 0; k < key_count; ++k)
    sum = sum + load_queries<V, E>(y + k * y_stride, query_count) *
                    load_queries<V, f32>(delta + k * delta_stride, query_count);
  for (size_t k = 0; k < key_count; ++k) {
    float* const delta_row = delta + k * delta_stride;
    const V weights = load_queries<V, E>(y + k * y_stride, query_count);
    const V gradient = weights * (load_queries<V, f32>(delta_row, query_count) - sum);
    store_first_lanes<f32>(delta_row, gradient, static_cast<int64_t>(query_count));
  }
}

template <class E>
void softmax_gradient(float* delta, size_t delta_stride, const void* y, size_t y_stride, size_t key_count,
                      size_t query_count) {
  constexpr size_t queries_at_once = lane_count<unrolled_lanes>;
  const auto* const softmax_weights = static_cast<const typename E::type*>(y);
  size_t first_query = 0;
  for (; query_count - first_query >= queries_at_once; first_query += queries_at_once)
    softmax_gradient_of_columns<E, unrolled_lanes>(delta + first_query, delta_stride, softmax_weights + first_query,
                                                   y_stride, key_count, queries_at_once);
  for (; first_query < query_count; first_query += 8)
    softmax_gradient_of_columns<E, lanes>(delta + first_query, delta_stride, softmax_weights + first_query, y_stride,
                                          key_count, std::min<size_t>(8, query_count - first_query));
}

}  // namespace

constinit const attention_kernels attention_table = {
    .rotate_fp32 = apply_rotary_embedding<f32>,
    .rotate_fp16 = apply_rotary_embedding<f16>,
    .softmax_gradient = {softmax_gradient<f32>, softmax_gradient<f16>, softmax_gradient<b16>}};

}  // namespace velt::VELT_ISA
