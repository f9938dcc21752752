// Separates even and odd elements, and interleaves two vectors.
#pragma once

#include "kernels/simd/shuffle.h"
#include "kernels/simd/twice.h"

namespace velt::VELT_ISA {

// Collects the even elements of a and b (a0 a2 a4 a6 b0 b2 b4 b6) in `even`, and the odd ones in `odd`.
#ifdef __AVX__
inline void deinterleave(lanes a, lanes b, lanes& even, lanes& odd) {
  const lanes lower = lower_halves(a, b), upper = upper_halves(a, b);
  even = _mm256_shuffle_ps(lower.v, upper.v, 0x88);
  odd = _mm256_shuffle_ps(lower.v, upper.v, 0xdd);
}
#else
inline void deinterleave(lanes a, lanes b, lanes& even, lanes& odd) {
  even = {_mm_shuffle_ps(a.lo, a.hi, 0x88), _mm_shuffle_ps(b.lo, b.hi, 0x88)};
  odd = {_mm_shuffle_ps(a.lo, a.hi, 0xdd), _mm_shuffle_ps(b.lo, b.hi, 0xdd)};
}
#endif

template <class V> inline void deinterleave(twice<V> a, twice<V> b, twice<V>& even, twice<V>& odd) {
  V evens[2], odds[2];
  deinterleave(a.lower(), a.upper(), evens[0], odds[0]);
  deinterleave(b.lower(), b.upper(), evens[1], odds[1]);
  even = {evens[0], evens[1]};
  odd = {odds[0], odds[1]};
}
#ifdef __AVX512F__
inline void deinterleave(lane_pair a, lane_pair b, lane_pair& even, lane_pair& odd) {
  const __m512i indices = _mm512_set_epi32(30, 28, 26, 24, 22, 20, 18, 16, 14, 12, 10, 8, 6, 4, 2, 0);
  even = _mm512_permutex2var_ps(a.v, indices, b.v);
  odd = _mm512_permutex2var_ps(a.v, _mm512_add_epi32(indices, _mm512_set1_epi32(1)), b.v);
}
#endif

// Interleaves the elements of a and b: a0 b0 a1 b1 and so on.
#ifdef __AVX512F__
inline void interleave(lane_pair a, lane_pair b, lane_pair& first, lane_pair& second) {
  const __m512i indices = _mm512_set_epi32(23, 7, 22, 6, 21, 5, 20, 4, 19, 3, 18, 2, 17, 1, 16, 0);
  first = _mm512_permutex2var_ps(a.v, indices, b.v);
  second = _mm512_permutex2var_ps(a.v, _mm512_add_epi32(indices, _mm512_set1_epi32(8)), b.v);
}
#elif defined(__AVX__)
inline void interleave(lanes a, lanes b, lanes& first, lanes& second) {
  const lanes lower = _mm256_unpacklo_ps(a.v, b.v), upper = _mm256_unpackhi_ps(a.v, b.v);
  first = lower_halves(lower, upper);
  second = upper_halves(lower, upper);
}
#else
inline void interleave(lanes a, lanes b, lanes& first, lanes& second) {
  first = {_mm_unpacklo_ps(a.lo, b.lo), _mm_unpackhi_ps(a.lo, b.lo)};
  second = {_mm_unpacklo_ps(a.hi, b.hi), _mm_unpackhi_ps(a.hi, b.hi)};
}
#endif
template <class V> inline void interleave(twice<V> a, twice<V> b, twice<V>& first, twice<V>& second) {
  V blocks[4];
  interleave(a.lower(), b.lower(), blocks[0], blocks[1]);
  interleave(a.upper(), b.upper(), blocks[2], blocks[3]);
  first = {blocks[0], blocks[1]};
  second = {blocks[2], blocks[3]};
}

}  // namespace velt::VELT_ISA
