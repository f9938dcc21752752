// Readers that load vectors from a row of elements. With a `bounded_row`, loads may begin before the row or end after
// it. With an `unbounded_row`, all loads must be inside the row. Both readers have the same interface.
#pragma once

#include "kernels/simd/elementwise.h"

#include <algorithm>

namespace velt::VELT_ISA {

// Returns a mask that is set from lane `first` on.
inline lanes mask_from_lane(ptrdiff_t first) {
  static constexpr int32_t table[] = {0, 0, 0, 0, 0, 0, 0, 0, -1, -1, -1, -1, -1, -1, -1, -1};
  return from_bits(int_lanes::load(table + 8 - std::clamp<ptrdiff_t>(first, 0, 8)));
}

// Reader for rows of which only elements inside the row are loaded.
template <class E> struct unbounded_row {
  const typename E::type* data;
  template <class V> V load(int64_t index) const { return load_blocks<V>(contiguous_reader<E>{data + index}, 0); }
};

// Reader for rows in which loads may begin before the first element or end after the last one. Memory outside of the
// row isn't accessed: lanes outside get the value `outside_value`. Loads that begin up to 48 elements after `data` are
// the fastest.
template <class E> struct bounded_row {
  using T = typename E::type;
  const T* data;
  int64_t first, end;                            // data[first] to data[end - 1] are inside the row
  float outside_value;
  uint64_t first_inside_mask = inside_mask(0);   // bit i is set if data[i] is inside the row, for i < 64

  // Returns the elements from `index` on, one for each lane of V.
  template <class V> V load(int64_t index) const {
    constexpr int64_t n = lane_count<V>;
#ifdef __AVX512F__
    if constexpr (std::is_same_v<V, lane_pair>) {
      const auto mask =
          static_cast<__mmask16>(static_cast<uint64_t>(index) <= 48 ? first_inside_mask >> index : inside_mask(index));
      const __m512 outside_lanes = _mm512_set1_ps(outside_value);
      if constexpr (std::is_same_v<E, f32>) {
        return _mm512_mask_loadu_ps(outside_lanes, mask, data + index);
      } else {
        const __m256i raw = _mm256_maskz_loadu_epi16(mask, data + index);
        T raw_elements[n];
        _mm256_storeu_epi16(raw_elements, raw);
        return _mm512_mask_mov_ps(outside_lanes, mask, E::load_pair(raw_elements).v);
      }
    }
#elif defined(__AVX__)
    if constexpr (std::is_same_v<E, f32> && n == 8) {
      const lanes mask = and_not(mask_from_lane(end - index), mask_from_lane(first - index));
      return select(mask, lanes{_mm256_maskload_ps(data + index, _mm256_castps_si256(mask.v))}, lanes(outside_value));
    } else if constexpr (std::is_same_v<E, f32>) {
      return {load<lanes>(index), load<lanes>(index + 8)};
    }
#endif
    const int64_t inside_begin = std::clamp<int64_t>(first - index, 0, n),
                  inside_end = std::clamp<int64_t>(end - index, inside_begin, n);
    T elements[n];
    std::fill_n(elements, n, from_float<T>(outside_value));
    std::copy(data + index + inside_begin, data + index + inside_end, elements + inside_begin);
    return load_blocks<V>(contiguous_reader<E>{elements}, 0);
  }

 private:
  uint64_t inside_mask(int64_t index) const {
    const auto bits_below = [](int64_t n) {
      return n <= 0 ? 0 : n >= 64 ? ~uint64_t{0} : (uint64_t{1} << n) - 1;
    };
    return bits_below(end - index) & ~bits_below(first - index);
  }
};

// Stores the first n lanes of x.
template <class Out, class V> void store_first_lanes(typename Out::type* out, const V& x, int64_t n) {
  if (n >= int64_t{lane_count<V>}) return store_blocks<Out>(out, x);
  if constexpr (std::is_same_v<V, lanes>) {
    partial_block<typename Out::type> partial;
    Out::store(partial.raw, x);
    return partial.copy_to(out, static_cast<size_t>(n));
  }
#ifdef __AVX512F__
  if constexpr (std::is_same_v<V, lane_pair> && std::is_same_v<Out, f32>)
    return _mm512_mask_storeu_ps(out, static_cast<__mmask16>((1u << n) - 1), x.v);
#elif defined(__AVX__)
  if constexpr (std::is_same_v<V, twice<lanes>> && std::is_same_v<Out, f32>) {
    const auto store = [n](float* p, int64_t offset, lanes part) {
      _mm256_maskstore_ps(p + offset, _mm256_castps_si256(and_not(mask_from_lane(n - offset), mask_from_lane(0)).v),
                          part.v);
    };
    return store(out, 0, x.lower()), store(out, 8, x.upper());
  }
#endif
  typename Out::type elements[lane_count<V>];
  store_blocks<Out>(elements, x);
#ifdef __AVX512F__
  if constexpr (std::is_same_v<V, lane_pair> && sizeof(elements) == sizeof(__m256i))
    return _mm256_mask_storeu_epi16(out, static_cast<__mmask16>((1u << n) - 1), _mm256_loadu_epi16(elements));
#endif
  std::copy_n(elements, n, out);
}

}  // namespace velt::VELT_ISA
