// Rows of elements that are loaded as vectors: a `bounded_row` also outside of its ends, an `unbounded_row` only
// inside. Both have the same interface.
#pragma once

#include "kernels/simd/elementwise.h"

#include <algorithm>

namespace velt::VELT_ISA {

// Returns a mask that is set from lane `from` on.
inline lanes lanes_from(ptrdiff_t from) {
  static constexpr int32_t steps[] = {0, 0, 0, 0, 0, 0, 0, 0, -1, -1, -1, -1, -1, -1, -1, -1};
  return from_bits(int_lanes::load(steps + 8 - std::clamp<ptrdiff_t>(from, 0, 8)));
}

// A row for which all loads are inside.
template <class E> struct unbounded_row {
  const typename E::type* data;
  template <class V> V load(int64_t at) const { return load_blocks<V>(contiguous<E>{data + at}, 0); }
};

// A row for which loads may begin or end outside. The memory there isn't accessed, and its lanes get the value
// `outside`. Loads that begin up to 48 elements after `data` are the fastest.
template <class E> struct bounded_row {
  using T = typename E::type;
  const T* data;
  int64_t first, end;                            // of the elements inside, counted from `data`
  float outside;
  uint64_t near = places_inside(0);              // a bit for each of the first 64 elements: whether it is inside

  // Returns the elements from index `at` on, as many as V has lanes.
  template <class V> V load(int64_t at) const {
    constexpr int64_t n = lane_count<V>;
#ifdef __AVX512F__
    if constexpr (std::is_same_v<V, lane_pair>) {
      const auto lanes_inside =
          static_cast<__mmask16>(static_cast<uint64_t>(at) <= 48 ? near >> at : places_inside(at));
      const __m512 others = _mm512_set1_ps(outside);
      if constexpr (std::is_same_v<E, f32>) {
        return _mm512_mask_loadu_ps(others, lanes_inside, data + at);
      } else {
        const __m256i raw = _mm256_maskz_loadu_epi16(lanes_inside, data + at);
        T x[n];
        _mm256_storeu_epi16(x, raw);
        return _mm512_mask_mov_ps(others, lanes_inside, E::load_pair(x).v);
      }
    }
#elif defined(__AVX__)
    if constexpr (std::is_same_v<E, f32> && n == 8) {
      const lanes inside = and_not(lanes_from(end - at), lanes_from(first - at));
      return select(inside, lanes{_mm256_maskload_ps(data + at, _mm256_castps_si256(inside.v))}, lanes(outside));
    } else if constexpr (std::is_same_v<E, f32>) {
      return {load<lanes>(at), load<lanes>(at + 8)};
    }
#endif
    const int64_t from = std::clamp<int64_t>(first - at, 0, n), to = std::clamp<int64_t>(end - at, from, n);
    T raw[n];
    std::fill_n(raw, n, from_float<T>(outside));
    std::copy(data + at + from, data + at + to, raw + from);
    return load_blocks<V>(contiguous<E>{raw}, 0);
  }

 private:
  uint64_t places_inside(int64_t at) const {
    const auto below = [](int64_t place) {
      return place <= 0 ? 0 : place >= 64 ? ~uint64_t{0} : (uint64_t{1} << place) - 1;
    };
    return below(end - at) & ~below(first - at);
  }
};

// Stores the first n lanes of x.
template <class Out, class V> void store_first(typename Out::type* out, const V& x, int64_t n) {
  if (n >= int64_t{lane_count<V>}) return store_blocks<Out>(out, x);
  if constexpr (std::is_same_v<V, lanes>) {
    partial<typename Out::type> last;
    Out::store(last.raw, x);
    return last.copy_to(out, static_cast<size_t>(n));
  }
#ifdef __AVX512F__
  if constexpr (std::is_same_v<V, lane_pair> && std::is_same_v<Out, f32>)
    return _mm512_mask_storeu_ps(out, static_cast<__mmask16>((1u << n) - 1), x.v);
#elif defined(__AVX__)
  if constexpr (std::is_same_v<V, twice<lanes>> && std::is_same_v<Out, f32>) {
    const auto store = [n](float* to, int64_t place, lanes eight) {
      _mm256_maskstore_ps(to + place, _mm256_castps_si256(and_not(lanes_from(n - place), lanes_from(0)).v), eight.v);
    };
    return store(out, 0, x.lower()), store(out, 8, x.upper());
  }
#endif
  typename Out::type raw[lane_count<V>];
  store_blocks<Out>(raw, x);
#ifdef __AVX512F__
  if constexpr (std::is_same_v<V, lane_pair> && sizeof(raw) == sizeof(__m256i))
    return _mm256_mask_storeu_epi16(out, static_cast<__mmask16>((1u << n) - 1), _mm256_loadu_epi16(raw));
#endif
  std::copy_n(raw, n, out);
}

}  // namespace velt::VELT_ISA
