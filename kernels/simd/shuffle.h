// Shuffles, and sums of adjacent lanes, for matrix products and transpositions.
#pragma once

#include "kernels/simd/twice.h"

namespace velt::VELT_ISA {

#ifdef __AVX__

// Loads four floats, and copies them to both halves.
inline lanes broadcast_to_halves(const float* p) { return _mm256_broadcast_ps(reinterpret_cast<const __m128*>(p)); }

// Loads four floats from a into the lower half, and four floats from b into the upper half.
inline lanes load_halves(const float* a, const float* b) {
  return _mm256_insertf128_ps(_mm256_castps128_ps256(_mm_loadu_ps(a)), _mm_loadu_ps(b), 1);
}

// `lower_halves` returns the lower half of a, followed by the lower half of b. `upper_halves` does so with the upper
// halves.
inline lanes lower_halves(lanes a, lanes b) { return _mm256_permute2f128_ps(a.v, b.v, 0x20); }
inline lanes upper_halves(lanes a, lanes b) { return _mm256_permute2f128_ps(a.v, b.v, 0x31); }

// Adds adjacent lanes, and returns a0 + a1, a2 + a3, b0 + b1, b2 + b3 in the lower half, and likewise for the upper
// halves.
inline lanes add_adjacent(lanes a, lanes b) { return _mm256_hadd_ps(a.v, b.v); }

// Swaps lanes 0 and 1, 2 and 3, and so on.
inline lanes swap_adjacent(lanes a) { return _mm256_permute_ps(a.v, 0xb1); }

// Transposes an 8 x 8 matrix.
inline void transpose(lanes (&rows)[8]) {
  // First interleaves rows in pairs, and then in quads. For k = 0 and 4, quads[k + c] contains column c of four rows
  // from row k on in its lower half, and column c + 4 in its upper half.
  __m256 pairs[8], quads[8];
  for (int k = 0; k < 8; k += 2) {
    pairs[k] = _mm256_unpacklo_ps(rows[k].v, rows[k + 1].v);
    pairs[k + 1] = _mm256_unpackhi_ps(rows[k].v, rows[k + 1].v);
  }
  for (int k = 0; k < 8; k += 4)
    for (int half_index = 0; half_index < 2; ++half_index) {
      quads[k + 2 * half_index] = _mm256_shuffle_ps(pairs[k + half_index], pairs[k + half_index + 2], 0x44);
      quads[k + 2 * half_index + 1] = _mm256_shuffle_ps(pairs[k + half_index], pairs[k + half_index + 2], 0xee);
    }
  for (int k = 0; k < 4; ++k) {
    rows[k] = _mm256_permute2f128_ps(quads[k], quads[k + 4], 0x20);
    rows[k + 4] = _mm256_permute2f128_ps(quads[k], quads[k + 4], 0x31);
  }
}

#else

// Loads four floats, and copies them to both halves.
inline lanes broadcast_to_halves(const float* p) { return {_mm_loadu_ps(p), _mm_loadu_ps(p)}; }

// Loads four floats from a into the lower half, and four floats from b into the upper half.
inline lanes load_halves(const float* a, const float* b) { return {_mm_loadu_ps(a), _mm_loadu_ps(b)}; }

// `lower_halves` returns the lower half of a, followed by the lower half of b. `upper_halves` does so with the upper
// halves.
inline lanes lower_halves(lanes a, lanes b) { return {a.lo, b.lo}; }
inline lanes upper_halves(lanes a, lanes b) { return {a.hi, b.hi}; }

// Adds adjacent lanes, and returns a0 + a1, a2 + a3, b0 + b1, b2 + b3 in the lower half, and likewise for the upper
// halves.
inline lanes add_adjacent(lanes a, lanes b) { return {_mm_hadd_ps(a.lo, b.lo), _mm_hadd_ps(a.hi, b.hi)}; }

// Swaps lanes 0 and 1, 2 and 3, and so on.
inline lanes swap_adjacent(lanes a) {
  return {_mm_shuffle_ps(a.lo, a.lo, 0xb1), _mm_shuffle_ps(a.hi, a.hi, 0xb1)};
}

// Transposes an 8 x 8 matrix. Always inlined, since a function call would pass the rows through memory.
[[gnu::always_inline]] inline void transpose(lanes (&rows)[8]) {
  _MM_TRANSPOSE4_PS(rows[0].lo, rows[1].lo, rows[2].lo, rows[3].lo);
  _MM_TRANSPOSE4_PS(rows[0].hi, rows[1].hi, rows[2].hi, rows[3].hi);
  _MM_TRANSPOSE4_PS(rows[4].lo, rows[5].lo, rows[6].lo, rows[7].lo);
  _MM_TRANSPOSE4_PS(rows[4].hi, rows[5].hi, rows[6].hi, rows[7].hi);
  for (int k = 0; k < 4; ++k) {
    const __m128 upper = rows[k].hi;
    rows[k].hi = rows[k + 4].lo;
    rows[k + 4].lo = upper;
  }
}

#endif

// `broadcast_to_quarters` loads four floats, and copies them to all quarters. `even_quarters` returns quarters 0 and 2
// of a, followed by those of b. `odd_quarters` returns quarters 1 and 3.
#ifdef __AVX512F__
inline twice<lanes> broadcast_to_quarters(const float* p) { return _mm512_broadcast_f32x4(_mm_loadu_ps(p)); }
inline twice<lanes> even_quarters(twice<lanes> a, twice<lanes> b) { return _mm512_shuffle_f32x4(a.v, b.v, 0x88); }
inline twice<lanes> odd_quarters(twice<lanes> a, twice<lanes> b) { return _mm512_shuffle_f32x4(a.v, b.v, 0xdd); }
#else
inline twice<lanes> broadcast_to_quarters(const float* p) { return {broadcast_to_halves(p), broadcast_to_halves(p)}; }
inline twice<lanes> even_quarters(twice<lanes> a, twice<lanes> b) {
  return {lower_halves(a.a, a.b), lower_halves(b.a, b.b)};
}
inline twice<lanes> odd_quarters(twice<lanes> a, twice<lanes> b) {
  return {upper_halves(a.a, a.b), upper_halves(b.a, b.b)};
}
#endif

template <class V> inline twice<V> swap_adjacent(twice<V> x) {
  return {swap_adjacent(x.lower()), swap_adjacent(x.upper())};
}
#ifdef __AVX512F__
inline lane_pair swap_adjacent(lane_pair a) { return _mm512_permute_ps(a.v, 0xb1); }

// Transposes two 8 x 8 matrices, one in the lower halves of the registers, and one in the upper halves. Takes the same
// steps as for a single matrix. Always inlined, since a function call would pass the rows through memory.
[[gnu::always_inline]] inline void transpose(lane_pair (&rows)[8]) {
  __m512 pairs[8], quads[8];
  for (int k = 0; k < 8; k += 2) {
    pairs[k] = _mm512_unpacklo_ps(rows[k].v, rows[k + 1].v);
    pairs[k + 1] = _mm512_unpackhi_ps(rows[k].v, rows[k + 1].v);
  }
  for (int k = 0; k < 8; k += 4)
    for (int half_index = 0; half_index < 2; ++half_index) {
      quads[k + 2 * half_index] = _mm512_shuffle_ps(pairs[k + half_index], pairs[k + half_index + 2], 0x44);
      quads[k + 2 * half_index + 1] = _mm512_shuffle_ps(pairs[k + half_index], pairs[k + half_index + 2], 0xee);
    }
  // Select quarters 0 and 2, or 1 and 3, of two registers. A quarter has two pairs of floats.
  const __m512i even_indices = _mm512_setr_epi64(0, 1, 8, 9, 4, 5, 12, 13);
  const __m512i odd_indices = _mm512_setr_epi64(2, 3, 10, 11, 6, 7, 14, 15);
  for (int k = 0; k < 4; ++k) {
    const __m512d a = _mm512_castps_pd(quads[k]), b = _mm512_castps_pd(quads[k + 4]);
    rows[k] = _mm512_castpd_ps(_mm512_permutex2var_pd(a, even_indices, b));
    rows[k + 4] = _mm512_castpd_ps(_mm512_permutex2var_pd(a, odd_indices, b));
  }
}
#endif

}  // namespace velt::VELT_ISA
