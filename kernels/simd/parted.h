// Neighbours taken apart: every second element of a row, for windows that move by two.
#pragma once

#include "kernels/simd/each_block.h"
#include "kernels/simd/shuffle.h"

namespace velt::VELT_ISA {

#ifdef __AVX__
inline lanes every_second(lanes a, lanes b, std::false_type) { return _mm256_shuffle_ps(a.v, b.v, 0x88); }
inline lanes every_second(lanes a, lanes b, std::true_type) { return _mm256_shuffle_ps(a.v, b.v, 0xdd); }
#else
inline lanes every_second(lanes a, lanes b, std::false_type) {
  return {_mm_shuffle_ps(a.lo, b.lo, 0x88), _mm_shuffle_ps(a.hi, b.hi, 0x88)};
}
inline lanes every_second(lanes a, lanes b, std::true_type) {
  return {_mm_shuffle_ps(a.lo, b.lo, 0xdd), _mm_shuffle_ps(a.hi, b.hi, 0xdd)};
}
#endif

// The elements at even and at odd places of a row of 2 n elements, where V has n lanes.
template <class E, class V> void load_parted(const typename E::type* p, V& even, V& odd) {
#ifdef __AVX512F__
  if constexpr (std::is_same_v<V, lane_pair>) {
    const lane_pair low = load_blocks<V>(run<E>{p}, 0), high = load_blocks<V>(run<E>{p}, 16);
    const __m512i places = _mm512_set_epi32(30, 28, 26, 24, 22, 20, 18, 16, 14, 12, 10, 8, 6, 4, 2, 0);
    even = _mm512_permutex2var_ps(low.v, places, high.v);
    odd = _mm512_permutex2var_ps(low.v, _mm512_add_epi32(places, _mm512_set1_epi32(1)), high.v);
    return;
  }
#endif
  if constexpr (std::is_same_v<V, lanes>) {
    lanes a, b;                          // 0 to 3 and 8 to 11; 4 to 7 and 12 to 15
    if constexpr (std::is_same_v<E, f32>) {
      a = load_pair(p, p + 8), b = load_pair(p + 4, p + 12);
    } else {
      const lanes low = E::load(p), high = E::load(p + 8);
      a = lower_halves(low, high), b = upper_halves(low, high);
    }
    even = every_second(a, b, std::false_type{}), odd = every_second(a, b, std::true_type{});
  } else {
    typename V::part evens[2], odds[2];
    for (size_t i = 0; i < 2; ++i) load_parted<E>(p + i * lanes_of<V>, evens[i], odds[i]);
    even = {evens[0], evens[1]}, odd = {odds[0], odds[1]};
  }
}

}  // namespace velt::VELT_ISA
