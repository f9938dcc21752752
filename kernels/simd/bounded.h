// Readers that load vectors from a row of elements. With a `bounded_row`, loads may begin before the row or end after
// it. With an `unbounded_row`, all loads must be inside the row. Both readers have the same interface.
#pragma once

#include "kernels/simd/elementwise.h"

#include <algorithm>
#include <bit>

namespace velt::VELT_ISA {

// Returns a mask that is set from lane `first` on: in all lanes if `first` is 0 or less, and in none from 8 on.
inline lanes mask_from_lane(ptrdiff_t first) {
  // The bits are stored as floats, because AVX loads eight of them at once, but only four integers.
  constexpr float set = std::bit_cast<float>(-1);
  static constexpr float table[] = {0, 0, 0, 0, 0, 0, 0, 0, set, set, set, set, set, set, set, set};
  return lanes::load(table + 8 - std::clamp<ptrdiff_t>(first, 0, 8));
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
#ifdef __AVX512F__
    if constexpr (std::is_same_v<V, lane_pair>) return load_masked_pair(index);
    else return load_copy<V>(index);
#elif defined(__AVX__)
    if constexpr (!std::is_same_v<E, f32>) return load_copy<V>(index);
    else if constexpr (std::is_same_v<V, lanes>) return load_masked(index);
    else return {load_masked(index), load_masked(index + 8)};
#else
    return load_copy<V>(index);
#endif
  }

 private:
#ifdef __AVX512F__
  // Returns data[index] to data[index + 15]. Elements outside of the row aren't accessed, but replaced by
  // `outside_value`.
  lane_pair load_masked_pair(int64_t index) const {
    // Near the start of the row, `first_inside_mask` already has the sixteen bits from `index` on.
    const bool has_mask = index >= 0 && index <= 64 - 16;
    const auto is_inside = static_cast<__mmask16>(has_mask ? first_inside_mask >> index : inside_mask(index));
    const __m512 outside_lanes = _mm512_set1_ps(outside_value);
    if constexpr (std::is_same_v<E, f32>) {
      return _mm512_mask_loadu_ps(outside_lanes, is_inside, data + index);
    } else {
      static_assert(sizeof(T) == 2, "elements of other sizes need masked loads of their own");
      T elements[16];
      _mm256_storeu_epi16(elements, _mm256_maskz_loadu_epi16(is_inside, data + index));
      return _mm512_mask_mov_ps(outside_lanes, is_inside, E::load_pair(elements).v);
    }
  }
#elif defined(__AVX__)
  lanes load_masked(int64_t index) const {
    const lanes is_inside = and_not(mask_from_lane(end - index), mask_from_lane(first - index));
    const lanes elements = _mm256_maskload_ps(data + index, _mm256_castps_si256(is_inside.v));
    return select(is_inside, elements, lanes(outside_value));
  }
#endif

  // Copies the elements inside the row to a buffer, and loads them from there.
  template <class V> V load_copy(int64_t index) const {
    constexpr int64_t n = lane_count<V>;
    const int64_t inside_begin = std::clamp<int64_t>(first - index, 0, n);
    const int64_t inside_end = std::clamp<int64_t>(end - index, inside_begin, n);
    T elements[n];
    std::fill_n(elements, n, from_float<T>(outside_value));
    std::copy(data + index + inside_begin, data + index + inside_end, elements + inside_begin);
    return load_blocks<V>(contiguous_reader<E>{elements}, 0);
  }

  // Returns a mask whose bit i is set if data[index + i] is inside the row.
  uint64_t inside_mask(int64_t index) const { return bits_below(end - index) & ~bits_below(first - index); }
  static uint64_t bits_below(int64_t n) {
    if (n <= 0) return 0;
    if (n >= 64) return ~uint64_t{0};
    return (uint64_t{1} << n) - 1;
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
    // Selects the lanes below n: all lanes except those from lane n on.
    const auto store_existing = [n](float* p, int64_t first_lane, lanes part) {
      const lanes exists = and_not(mask_from_lane(n - first_lane), mask_from_lane(0));
      _mm256_maskstore_ps(p + first_lane, _mm256_castps_si256(exists.v), part.v);
    };
    store_existing(out, 0, x.lower());
    store_existing(out, 8, x.upper());
    return;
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
