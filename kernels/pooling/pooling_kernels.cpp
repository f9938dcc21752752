#include "kernels/pooling/pooling_kernels.h"

#include "kernels/simd/parted.h"
#include "kernels/simd/row_sum.h"

#include <cstring>
#include <limits>

namespace velt::VELT_ISA {
namespace {

// --- What the functions do with the elements of a window -----------------------------------------------------------

// The first of the largest elements; a NaN is never larger.
struct maximum {
  static constexpr float start = -std::numeric_limits<float>::infinity();
  static constexpr bool adds = false, scales = false;
  template <class V> static V element(V x) { return x; }
  template <class V> static V join(V so_far, V x) { return max(x, so_far); }
  template <class V> static V scaled(V x, V) { return x; }
  template <class V> static V end(V x) { return x; }
};
struct average {
  static constexpr float start = 0;
  static constexpr bool adds = true, scales = true;
  template <class V> static V element(V x) { return x; }
  template <class V> static V join(V so_far, V x) { return so_far + x; }
  template <class V> static V scaled(V x, V factor) { return x * factor; }
  template <class V> static V end(V x) { return x; }
};
struct l2 : average {
  static constexpr bool scales = false;
  template <class V> static V element(V x) { return x * x; }
  template <class V> static V scaled(V x, V) { return x; }
  template <class V> static V end(V x) { return sqrt(x); }
};

// K of them: sums of four as (0 + 1) + (2 + 3).
template <class Pool, int K, class V> V join_all(const V (&x)[K]) {
  if constexpr (Pool::adds && K == 4) return (x[0] + x[1]) + (x[2] + x[3]);
  V result = Pool::adds ? x[0] : Pool::join(V(Pool::start), x[0]);
  for (int k = 1; k < K; ++k) result = Pool::join(result, x[k]);
  return result;
}

// --- Any window, eight outputs at a time ---------------------------------------------------------------------------

template <class E> lanes load_windows(const typename E::type* p, ptrdiff_t step, size_t n) {
  if (n == 8 && step == 1) return E::load(p);
  typename E::type raw[8] = {};
  for (size_t i = 0; i < n; ++i) raw[i] = p[static_cast<ptrdiff_t>(i) * step];
  return E::load(raw);
}

template <class Pool, class In> lanes scan_windows(const pool_scan& s, const typename In::type* first, size_t n) {
  const auto element = [&](const typename In::type* p) { return Pool::element(load_windows<In>(p, s.step, n)); };
  if (s.order == pool_order::pairs) {
    lanes x[4];
    for (int k = 0; k < 4; ++k) x[k] = element(first + k * s.taps.distance);
    return join_all<Pool>(x);
  }
  lanes result(Pool::start);
  const bool by_line = s.order == pool_order::lines;
  const pool_scan::part outer = by_line ? s.lines : s.taps, middle = by_line ? s.taps : s.lines;
  for (int64_t i = 0; i < outer.count; ++i)
    for (int64_t j = 0; j < middle.count; ++j)
      for (int64_t k = 0; k < s.depth.count; ++k)
        result = Pool::join(result, element(first + i * outer.distance + j * middle.distance + k * s.depth.distance));
  return result;
}

template <class Pool, class In, class Out> void scan(const pool_scan& s) {
  const auto* const in = static_cast<const typename In::type*>(s.in);
  auto* const out = static_cast<typename Out::type*>(s.out);
  for (size_t i = 0; i < s.count; i += 8) {
    const size_t n = std::min<size_t>(8, s.count - i);
    lanes x = scan_windows<Pool, In>(s, in + static_cast<ptrdiff_t>(i) * s.step, n);
    x = Pool::end(Pool::scaled(x, lanes(s.factor)));
    if constexpr (Pool::scales) x = x / lanes(s.divisor);
    if (n == 8 && s.out_distance == 1) {
      Out::store(out + i, x);
      continue;
    }
    partial<typename Out::type> results;
    Out::store(results.raw, x);
    for (size_t k = 0; k < n; ++k) out[static_cast<ptrdiff_t>(i + k) * s.out_distance] = results.raw[k];
  }
}

// --- Small windows: each line of the input is reduced once, and the last results stay in registers -------------------

template <int K, int S, class V, class E> void load_taps(const typename E::type* p, V (&x)[K]) {
  if constexpr (S == 1) {
    for (int k = 0; k < K; ++k) x[k] = load_blocks<V>(run<E>{p}, static_cast<size_t>(k));
  } else {
    // Nothing is read behind the last window.
    load_parted<E>(p, x[0], x[1]);
    V unused;
    if constexpr (K == 3) load_parted<E>(p + 1, unused, x[2]);
    if constexpr (K == 4) load_parted<E>(p + 2, x[2], x[3]);
  }
}

// As many columns of outputs as V has lanes, from `first` on.
template <class Pool, int K, int S, class V, class In, class Out> void strip(const pool_plane& p, int64_t first) {
  using T = typename In::type;
  constexpr int64_t span = S * (int64_t{lanes_of<V>} - 1) + K;           // elements of a line under these windows
  const int64_t begin = first * S - p.columns.before;
  const int64_t skipped = std::max<int64_t>(0, -begin), end = std::min(span, p.columns.in - begin);
  const bool inside = skipped == 0 && end == span;
  T padded[span];
  std::fill_n(padded, span, from_float<T>(Pool::start));

  const V column_factors = Pool::scales ? V::load(p.column_factors + first) : V(1.0f);
  const auto reduce_line = [&](int64_t line) {
    if (line < 0 || line >= p.rows.in) return V(Pool::start);
    const T* from = static_cast<const T*>(p.in) + line * p.in_line + begin;
    if (!inside) {
      std::memcpy(padded + skipped, from + skipped, static_cast<size_t>(end - skipped) * sizeof(T));
      from = padded;
    }
    V x[K];
    load_taps<K, S, V, In>(from, x);
    for (V& element : x) element = Pool::element(element);
    return Pool::scaled(join_all<Pool>(x), column_factors);
  };

  V kept[K];
  for (int k = S; k < K; ++k) kept[k] = reduce_line(k - S - p.rows.before);
  auto* out = static_cast<typename Out::type*>(p.out) + first;
  for (int64_t o = 0; o < p.rows.out; ++o, out += p.out_line) {
    for (int k = 0; k < K - S; ++k) kept[k] = kept[k + S];
    for (int k = K - S; k < K; ++k) kept[k] = reduce_line(o * S - p.rows.before + k);
    store_blocks<Out>(out, Pool::end(Pool::scaled(join_all<Pool>(kept), V(Pool::scales ? p.row_factors[o] : 1.0f))));
  }
}

template <class Pool, int K, int S, class In, class Out> void by_lines(const pool_plane& p) {
  using wide = twice<twice<lanes>>;
  const auto each_strip = [&]<class V>(std::type_identity<V>) {
    constexpr int64_t width = lanes_of<V>;
    if (p.columns.out < width) return false;
    // The last strip may cover columns a second time.
    for (int64_t first = 0; first < p.columns.out; first += width)
      strip<Pool, K, S, V, In, Out>(p, std::min(first, p.columns.out - width));
    return true;
  };
  each_strip(std::type_identity<wide>{}) || each_strip(std::type_identity<twice<lanes>>{}) ||
      each_strip(std::type_identity<lanes>{});
}

template <class In> float sum_elements(const void* elements, size_t n) {
  return row_sum(n, [](lanes x) { return x; }, run<In>{static_cast<const typename In::type*>(elements)});
}

template <class Pool, class In, class Out>
constexpr pool_kernels kernels = {scan<Pool, In, Out>,
                                  {{by_lines<Pool, 2, 1, In, Out>, by_lines<Pool, 2, 2, In, Out>},
                                   {by_lines<Pool, 3, 1, In, Out>, by_lines<Pool, 3, 2, In, Out>},
                                   {by_lines<Pool, 4, 1, In, Out>, by_lines<Pool, 4, 2, In, Out>}}};
template <class In, class Out>
constexpr pool_functions functions = {{kernels<maximum, In, Out>, kernels<average, In, Out>, kernels<l2, In, Out>},
                                      sum_elements<In>};

}  // namespace

extern const pool_table pool_kernels_of;
const pool_table pool_kernels_of = {{functions<f32, f32>, functions<f16, f16>, functions<f16, f32>, functions<b16, f32>}};

}  // namespace velt::VELT_ISA
