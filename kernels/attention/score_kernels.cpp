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

// Booleans as masks of whole lanes.
struct conditions {
  using type = uint8_t;
  static lanes load(const uint8_t* p) { return from_bits(integers<uint8_t>::load(p) > int_lanes(0)); }
#ifdef __AVX512F__
  static lane_pair load_pair(const uint8_t* p) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return lanes_of_mask(_mm_test_epi8_mask(bytes, bytes));
  }
#endif
};

// x[i] = change(x[i], mask[i]). Answers the largest.
template <class Mask, class F> float change_scores(float* x, size_t n, const Mask& mask, F change) {
  using V = several_lanes;
  const run<f32> scores{x};
  largest of_row;
  size_t i = 0;
  for (; n - i >= lanes_of<V>; i += lanes_of<V>) {
    const V y = change(load_blocks<V>(scores, i), load_blocks<V>(mask, i));
    y.store(x + i);
    of_row.add(y);
  }
  for (; i < n; i += 8) {
    const size_t count = std::min<size_t>(8, n - i);
    const lanes y = change(scores.load(i, count), mask.load(i, count));
    store_first<f32>(x + i, y, static_cast<int64_t>(count));
    of_row.add(y, count);
  }
  return of_row.value();
}

// Changes all scores, and finds the largest of each query. `mask_of` answers its mask.
template <class MaskOf, class F>
[[gnu::flatten]] void change_rows(const score_rows& r, float* most, MaskOf mask_of, F change) {
  for (size_t query = 0; query < r.queries; ++query)
    most[query] = change_scores(r.scores + query * r.step, r.keys, mask_of(query), change);
}
template <class Mask, class F> void change_rows(const score_rows& r, float* most, const score_masks& masks, F change) {
  const auto row = [&](size_t query) { return static_cast<const typename Mask::type*>(masks.rows[query]); };
  if (masks.has_one_value) change_rows(r, most, [&](size_t query) { return same<Mask>(row(query)); }, change);
  else change_rows(r, most, [&](size_t query) { return run<Mask>{row(query)}; }, change);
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
template <class E> size_t weigh(const score_rows& r, float* most) {
  const float scale = r.scale ? to_float(*static_cast<const typename E::type*>(r.scale)) : 1;
  if (r.is_divided)
    prepare<E>(r, most, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) / V(scale)); });
  else
    prepare<E>(r, most, [=]<class V>(V x) { return rounded<E>(rounded<E>(x) * V(scale)); });
  size_t without = 0;
  for (size_t query = 0; query < r.queries; ++query) {
    const run<f32> row{r.scores + query * r.step};
    exponentials<kept<E>, softmax_kind::softmax> all;
    all.add(r.scores + query * r.step, row, most[query], r.keys);
    const float sum = all.sum(0), factor = sum == 0 ? 1 : 1 / sum;
    without += sum == 0;
    each_block<kept<E>>(r.scores + query * r.step, r.keys, [=](lanes x) { return x * lanes(factor); }, row);
  }
  return without;
}

}  // namespace

constinit const score_kernel score_table[3] = {weigh<f32>, weigh<f16>, weigh<b16>};

}  // namespace velt::VELT_ISA
