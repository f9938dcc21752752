#include "kernels/attention/score_kernels.h"

#include "kernels/activation/softmax_steps.h"
#include "kernels/simd/bounded.h"

namespace velt::VELT_ISA {
namespace {

// fp32 numbers that are rounded as elements of E.
template <class E> struct kept_as_float {
  using type = float;
  static void store(float* p, lanes x) { rounded<E>(x).store(p); }
  static void store_pair(float* p, twice<lanes> x) { rounded<E>(x).store(p); }
};
template <class E> using kept = std::conditional_t<std::is_same_v<E, f32>, f32, kept_as_float<E>>;

// Booleans as masks of whole lanes, also two registers of them at once.
struct conditions : mask_of<f32> {
#ifdef __AVX512F__
  static lane_pair load_pair(const boolean* p) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return lanes_of_mask(_mm_test_epi8_mask(bytes, bytes));
  }
#endif
};

// x[i] = change(x[i], mask[first + i]).
template <class Mask, class F>
void change_scores(float* x, size_t n, const Mask& mask, size_t first, largest& of_row, F change) {
  using V = unrolled_lanes;
  const contiguous<f32> scores{x};
  size_t i = 0;
  for (; n - i >= lane_count<V>; i += lane_count<V>) {
    const V y = change(load_blocks<V>(scores, i), load_blocks<V>(mask, first + i));
    y.store(x + i);
    of_row.add(y);
  }
  for (; i < n; i += 8) {
    const size_t count = std::min<size_t>(8, n - i);
    const lanes y = change(scores.load(i, count), mask.load(first + i, count));
    store_first<f32>(x + i, y, static_cast<int64_t>(count));
    of_row.add(y, count);
  }
}

// f(x, k, n) for the scores of a query, key by key: n of them from key k on.
template <class F> void each_score_block(const score_rows& r, size_t query, F f) {
  float* x = r.scores + query * score_block;
  for (size_t k = 0; k < r.keys; k += score_block, x += r.block) f(x, k, std::min(score_block, r.keys - k));
}

// Changes all scores, and finds the largest of each query. `mask_of` answers its mask.
template <class MaskOf, class F>
[[gnu::flatten]] void change_rows(const score_rows& r, float* most, MaskOf mask_of, F change) {
  for (size_t query = 0; query < r.queries; ++query) {
    const auto mask = mask_of(query);
    largest of_row;
    each_score_block(r, query, [&](float* x, size_t k, size_t n) { change_scores(x, n, mask, k, of_row, change); });
    most[query] = of_row.value();
  }
}
template <class Mask, class F> void change_rows(const score_rows& r, float* most, const score_masks& masks, F change) {
  const auto row = [&](size_t query) { return static_cast<const typename Mask::type*>(masks.rows[query]); };
  if (masks.has_one_value) change_rows(r, most, [&](size_t query) { return broadcast<Mask>(row(query)); }, change);
  else change_rows(r, most, [&](size_t query) { return contiguous<Mask>{row(query)}; }, change);
}

template <class E, class Scaled> void prepare(const score_rows& r, float* most, Scaled scaled) {
  if (r.conditions.rows) {
    const float filling = to_float(*static_cast<const typename E::type*>(r.filling));
    const float turned = std::bit_cast<float>(r.hides ? ~0u : 0u);
    change_rows<conditions>(r, most, r.conditions, [=]<class V>(V x, V is_kept) {
      return select(is_kept ^ V(turned), scaled(x), V(filling));
    });
    if (r.added.rows) change_rows<E>(r, most, r.added, []<class V>(V x, V m) { return rounded<E>(x + m); });
  } else if (r.added.rows) {
    change_rows<E>(r, most, r.added, [=]<class V>(V x, V m) { return rounded<E>(scaled(x) + m); });
  } else {
    change_rows(r, most, [](size_t) { return zeros(); }, [=]<class V>(V x, V) { return scaled(x); });
  }
}

// All of the largest scores come first: rows don't wait for each other then.
template <class E> size_t exponentials_of_rows(const score_rows& r, float* factors) {
  const float scale = r.scale ? to_float(*static_cast<const typename E::type*>(r.scale)) : 1;
  if (r.is_divided)
    prepare<E>(r, factors, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) / V(scale)); });
  else
    prepare<E>(r, factors, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) * V(scale)); });
  size_t without = 0;
  for (size_t query = 0; query < r.queries; ++query) {
    float sum = 0;
    score_rows part = r;
    for (size_t first = 0; first < r.keys; first += part.keys, part.scores += part.keys / score_block * r.block) {
      part.keys = std::min(summed_together(r.keys), r.keys - first);
      exponentials<kept<E>, softmax_kind::softmax> row;
      each_score_block(part, query, [&, most = factors[query]](float* x, size_t, size_t n) {
        row.add(x, contiguous<f32>{x}, most, n);
      });
      sum = row.sum(sum);
    }
    without += sum == 0;
    factors[query] = sum == 0 ? 1 : 1 / sum;
  }
  return without;
}

template <class E> void normalise(float* scores, size_t queries, size_t keys, const float* factors) {
  for (size_t query = 0; query < queries; ++query, scores += score_block) {
    const float factor = factors[query];
    transform_blocks<kept<E>>(scores, keys, [=](lanes x) { return x * lanes(factor); }, contiguous<f32>{scores});
  }
}

template <class E> constexpr score_kernels kernels = {exponentials_of_rows<E>, normalise<E>};

}  // namespace

constinit const score_kernels score_table[3] = {kernels<f32>, kernels<f16>, kernels<b16>};

}  // namespace velt::VELT_ISA
