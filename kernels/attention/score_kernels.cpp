#include "kernels/attention/score_kernels.h"

#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/bounded.h"

namespace velt::VELT_ISA {
namespace {

// Stores fp32 values that are rounded to the type of E.
template <class E> struct rounded_fp32 {
  using type = float;
  static void store(float* p, lanes x) { rounded<E>(x).store(p); }
  static void store_pair(float* p, twice<lanes> x) { rounded<E>(x).store(p); }
};
template <class E> using stored_type = std::conditional_t<std::is_same_v<E, f32>, f32, rounded_fp32<E>>;

// Converts booleans to masks with all bits of a lane, for one or two vectors.
struct boolean_lanes : mask_of<f32> {
#ifdef __AVX512F__
  static lane_pair load_pair(const boolean* p) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return expand_mask(_mm_test_epi8_mask(bytes, bytes));
  }
#endif
};

// Stores x[i] = transform(x[i], mask[first + i]), and updates the maximum.
template <class Mask, class F>
void transform_scores(float* x, size_t n, const Mask& mask, size_t first, running_maximum& row_maximum, F transform) {
  using V = unrolled_lanes;
  const contiguous<f32> scores{x};
  size_t i = 0;
  for (; n - i >= lane_count<V>; i += lane_count<V>) {
    const V y = transform(load_blocks<V>(scores, i), load_blocks<V>(mask, first + i));
    y.store(x + i);
    row_maximum.add(y);
  }
  for (; i < n; i += 8) {
    const size_t count = std::min<size_t>(8, n - i);
    const lanes y = transform(scores.load(i, count), mask.load(first + i, count));
    store_first_lanes<f32>(x + i, y, static_cast<int64_t>(count));
    row_maximum.add(y, count);
  }
}

// Calls f(x, k, n) for each contiguous part of a query's scores. It has n scores, from key k on.
template <class F> void for_each_score_block(const score_matrix& r, size_t query, F f) {
  float* x = r.scores + query * keys_per_score_block;
  for (size_t k = 0; k < r.keys; k += keys_per_score_block, x += r.block_stride)
    f(x, k, std::min(keys_per_score_block, r.keys - k));
}

// Transforms all scores, and stores the maximum of each query in `maxima`. `mask_of` returns the mask of a query.
template <class MaskOf, class F>
[[gnu::flatten]] void transform_rows(const score_matrix& r, float* maxima, MaskOf mask_of, F transform) {
  for (size_t query = 0; query < r.queries; ++query) {
    const auto mask = mask_of(query);
    running_maximum row_maximum;
    for_each_score_block(
        r, query, [&](float* x, size_t k, size_t n) { transform_scores(x, n, mask, k, row_maximum, transform); });
    maxima[query] = row_maximum.value();
  }
}
template <class Mask, class F>
void transform_rows(const score_matrix& r, float* maxima, const score_mask& mask_source, F transform) {
  const auto mask_row = [&](size_t query) { return static_cast<const typename Mask::type*>(mask_source.rows[query]); };
  if (mask_source.is_broadcast)
    transform_rows(r, maxima, [&](size_t query) { return broadcast<Mask>(mask_row(query)); }, transform);
  else transform_rows(r, maxima, [&](size_t query) { return contiguous<Mask>{mask_row(query)}; }, transform);
}

template <class E, class Scale> void scale_and_mask(const score_matrix& r, float* maxima, Scale scale) {
  if (r.boolean_mask.rows) {
    const float fill_value = to_float(*static_cast<const typename E::type*>(r.fill_value));
    const float inversion = std::bit_cast<float>(r.filled_value ? ~0u : 0u);
    transform_rows<boolean_lanes>(r, maxima, r.boolean_mask, [=]<class V>(V x, V mask) {
      return select(mask ^ V(inversion), scale(x), V(fill_value));
    });
    if (r.additive_mask.rows)
      transform_rows<E>(r, maxima, r.additive_mask, []<class V>(V x, V m) { return rounded<E>(x + m); });
  } else if (r.additive_mask.rows) {
    transform_rows<E>(r, maxima, r.additive_mask, [=]<class V>(V x, V m) { return rounded<E>(scale(x) + m); });
  } else {
    transform_rows(r, maxima, [](size_t) { return zeros(); }, [=]<class V>(V x, V) { return scale(x); });
  }
}

// Computes the maxima of all queries first, so that the exponentials of one query don't have to wait for its maximum.
template <class E> size_t compute_exponentials(const score_matrix& r, float* factors) {
  const float scale = r.scale ? to_float(*static_cast<const typename E::type*>(r.scale)) : 1;
  if (r.divides_by_scale)
    scale_and_mask<E>(r, factors, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) / V(scale)); });
  else
    scale_and_mask<E>(r, factors, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) * V(scale)); });
  size_t empty_queries = 0;
  for (size_t query = 0; query < r.queries; ++query) {
    float sum = 0;
    score_matrix chunk = r;
    for (size_t first_key = 0; first_key < r.keys;
         first_key += chunk.keys, chunk.scores += chunk.keys / keys_per_score_block * r.block_stride) {
      chunk.keys = std::min(max_running_sum_terms(r.keys), r.keys - first_key);
      exponential_sum<stored_type<E>, softmax_kind::softmax> row;
      for_each_score_block(chunk, query, [&, max_score = factors[query]](float* x, size_t, size_t n) {
        row.add(x, contiguous<f32>{x}, max_score, n);
      });
      sum = row.sum(sum);
    }
    empty_queries += sum == 0;
    factors[query] = sum == 0 ? 1 : 1 / sum;
  }
  return empty_queries;
}

template <class E> void normalise(float* scores, size_t queries, size_t keys, const float* factors) {
  for (size_t query = 0; query < queries; ++query, scores += keys_per_score_block) {
    const float factor = factors[query];
    transform_blocks<stored_type<E>>(scores, keys, [=](lanes x) { return x * lanes(factor); }, contiguous<f32>{scores});
  }
}

template <class E> constexpr score_kernels kernels = {compute_exponentials<E>, normalise<E>};

}  // namespace

constinit const score_kernels score_table[3] = {kernels<f32>, kernels<f16>, kernels<b16>};

}  // namespace velt::VELT_ISA
