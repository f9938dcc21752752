#include "kernels/attention/score_kernels.h"

#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/bounded.h"

namespace velt::VELT_ISA {
namespace {

// Stores values as fp32, after rounding them to the type of E.
template <class E> struct rounded_fp32 {
  using type = float;
  static void store(float* p, lanes x) { rounded<E>(x).store(p); }
  static void store_pair(float* p, twice<lanes> x) { rounded<E>(x).store(p); }
};
template <class E> using stored_type = std::conditional_t<std::is_same_v<E, f32>, f32, rounded_fp32<E>>;

// Loads booleans as masks, in which all bits of a lane are equal.
struct boolean_lanes : mask_of<f32> {
#ifdef __AVX512F__
  static lane_pair load_pair(const boolean* p) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return expand_mask(_mm_test_epi8_mask(bytes, bytes));
  }
#endif
};

// Replaces x[i] by transform(x[i], mask[first_key + i]) for i < n, and updates the maximum of the row. The first loop
// computes several vectors at a time, and the second one a single vector of up to 8 elements.
template <class Mask, class F>
void transform_scores(float* x, size_t n, const Mask& mask, size_t first_key, running_maximum& row_maximum,
                      F transform) {
  using V = unrolled_lanes;
  const contiguous_reader<f32> scores{x};
  size_t i = 0;
  for (; n - i >= lane_count<V>; i += lane_count<V>) {
    const V y = transform(load_blocks<V>(scores, i), load_blocks<V>(mask, first_key + i));
    y.store(x + i);
    row_maximum.update(y);
  }
  for (; i < n; i += 8) {
    const size_t count = std::min<size_t>(8, n - i);
    const lanes y = transform(scores.load(i, count), mask.load(first_key + i, count));
    store_first_lanes<f32>(x + i, y, static_cast<int64_t>(count));
    row_maximum.update(y, count);
  }
}

// Calls process_block(x, k, n) for each contiguous part of a query's scores. The part has n scores from x on, and the
// first one is the score of key k.
template <class F> void for_each_score_block(const score_matrix& matrix, size_t query, F process_block) {
  float* x = matrix.scores + query * keys_per_score_block;
  for (size_t k = 0; k < matrix.keys; k += keys_per_score_block, x += matrix.block_stride)
    process_block(x, k, std::min(keys_per_score_block, matrix.keys - k));
}

// Replaces each score by `transform` of the score and its mask value, and stores the maximum of each query in `maxima`.
// get_mask(query) returns the mask of a query.
template <class MaskOf, class F>
[[gnu::flatten]] void transform_rows_and_find_maxima(const score_matrix& matrix, float* maxima, MaskOf get_mask,
                                                     F transform) {
  for (size_t query = 0; query < matrix.queries; ++query) {
    const auto mask = get_mask(query);
    running_maximum row_maximum;
    for_each_score_block(
        matrix, query, [&](float* x, size_t k, size_t n) { transform_scores(x, n, mask, k, row_maximum, transform); });
    maxima[query] = row_maximum.value();
  }
}
template <class Mask, class F>
void transform_rows_and_find_maxima(const score_matrix& matrix, float* maxima, const score_mask& mask_source,
                                    F transform) {
  const auto mask_row = [&](size_t query) { return static_cast<const typename Mask::type*>(mask_source.rows[query]); };
  if (mask_source.is_broadcast)
    transform_rows_and_find_maxima(
        matrix, maxima, [&](size_t query) { return broadcast_reader<Mask>(mask_row(query)); }, transform);
  else
    transform_rows_and_find_maxima(
        matrix, maxima, [&](size_t query) { return contiguous_reader<Mask>{mask_row(query)}; }, transform);
}

// Scales and masks the scores, and stores the maximum of each query in `maxima`. apply_scale(x) scales a vector of
// scores. E is the type to which each result is rounded. `transform_rows_and_find_maxima` calls the given function with
// a vector of scores and the mask values of the same keys. The booleans of a mask are loaded as lanes in which all bits
// are set or none.
template <class E, class Scale> void scale_and_mask(const score_matrix& matrix, float* maxima, Scale apply_scale) {
  const bool has_boolean_mask = matrix.boolean_mask.rows, has_additive_mask = matrix.additive_mask.rows;
  if (!has_boolean_mask && !has_additive_mask) {
    const auto get_empty_mask = [](size_t) { return zero_reader(); };
    transform_rows_and_find_maxima(matrix, maxima, get_empty_mask, [=]<class V>(V x, V) { return apply_scale(x); });
    return;
  }
  if (!has_boolean_mask) {
    transform_rows_and_find_maxima<E>(matrix, maxima, matrix.additive_mask,
                                      [=]<class V>(V x, V m) { return rounded<E>(apply_scale(x) + m); });
    return;
  }
  const float fill_value = to_float(*static_cast<const typename E::type*>(matrix.fill_value));
  // Inverts the bits of the mask, so that they are set where the scores are kept.
  const float inversion = std::bit_cast<float>(matrix.fills_where_true ? ~0u : 0u);
  transform_rows_and_find_maxima<boolean_lanes>(matrix, maxima, matrix.boolean_mask, [=]<class V>(V x, V mask) {
    return select(mask ^ V(inversion), apply_scale(x), V(fill_value));
  });
  if (has_additive_mask)
    transform_rows_and_find_maxima<E>(matrix, maxima, matrix.additive_mask,
                                      []<class V>(V x, V m) { return rounded<E>(x + m); });
}

// Replaces the scores x of a query by e^(x - max_score), and returns the sum of these exponentials. The scores are in
// blocks of 128 keys. Very long rows are summed in chunks, since a sum that is too large would lose further terms to
// rounding. E is the type to which the exponentials are rounded.
template <class E> float compute_query_exponentials(const score_matrix& matrix, size_t query, float max_score) {
  static_assert(max_running_sum_terms(SIZE_MAX) % keys_per_score_block == 0, "chunks must consist of whole blocks");
  const size_t keys_per_chunk = max_running_sum_terms(matrix.keys);
  float sum = 0;
  for (size_t first_key = 0; first_key < matrix.keys; first_key += keys_per_chunk) {
    score_matrix chunk = matrix;
    chunk.scores = matrix.scores + first_key / keys_per_score_block * matrix.block_stride;
    chunk.keys = std::min(keys_per_chunk, matrix.keys - first_key);
    exponential_sum<stored_type<E>, softmax_kind::softmax> exponentials;
    for_each_score_block(chunk, query, [&](float* x, size_t, size_t n) {
      exponentials.add_exponentials(x, contiguous_reader<f32>{x}, max_score, n);
    });
    sum = exponentials.add_total_to(sum);
  }
  return sum;
}

// Replaces the scores by their exponentials. `maxima_then_factors` first receives the maximum score of each query, and
// later the factor that normalizes the query's exponentials. All maxima are computed before the first exponential, so
// that no exponential has to wait for the maximum of its query.
template <class E> size_t compute_exponentials(const score_matrix& matrix, float* maxima_then_factors) {
  const float scale = matrix.scale ? to_float(*static_cast<const typename E::type*>(matrix.scale)) : 1;
  if (matrix.divides_by_scale)
    scale_and_mask<E>(matrix, maxima_then_factors, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) / V(scale)); });
  else
    scale_and_mask<E>(matrix, maxima_then_factors, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) * V(scale)); });
  size_t empty_queries = 0;
  for (size_t query = 0; query < matrix.queries; ++query) {
    const float sum = compute_query_exponentials<E>(matrix, query, maxima_then_factors[query]);
    const bool is_empty = sum == 0;
    if (is_empty) ++empty_queries;
    maxima_then_factors[query] = is_empty ? 1 : 1 / sum;
  }
  return empty_queries;
}

template <class E> void scale_scores(float* scores, size_t queries, size_t keys, const float* factors) {
  for (size_t query = 0; query < queries; ++query, scores += keys_per_score_block) {
    const float factor = factors[query];
    transform_blocks<stored_type<E>>(
        scores, keys, [=](lanes x) { return x * lanes(factor); }, contiguous_reader<f32>{scores});
  }
}

template <class E> constexpr score_kernels kernels = {compute_exponentials<E>, scale_scores<E>};

}  // namespace

constinit const score_kernels score_table[3] = {kernels<f32>, kernels<f16>, kernels<b16>};

}  // namespace velt::VELT_ISA
