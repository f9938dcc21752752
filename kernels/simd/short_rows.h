// Contiguous rows of a few elements, such as the coordinates of points. Sixteen rows are transposed, so that each row
// is a lane:
//
//   for_each_sixteen_rows<3>(points, count, [&](size_t first, sixteen_rows (&xyz)[3], size_t n) { ... });
#pragma once

#include "kernels/simd/twice.h"

#include <algorithm>
#include <utility>

namespace velt::VELT_ISA {

using sixteen_rows = twice<lanes>;
inline constexpr size_t longest_short_row = 8;

#ifdef __AVX512F__

// For each of n registers, the indices of its elements in n other registers, which are numbered in pairs.
template <size_t n> struct places_in_pairs {
  alignas(64) int32_t place[n][16];
  __mmask16 pair[n][(n + 1) / 2];
  constexpr explicit places_in_pairs(bool from_lines) : place(), pair() {
    for (size_t r = 0; r < n; ++r)
      for (size_t i = 0; i < 16; ++i) {
        const size_t element = 16 * r + i, from = from_lines ? element % n * 16 + element / n : i * n + r;
        place[r][i] = static_cast<int32_t>(from % 32);
        pair[r][from / 32] |= static_cast<__mmask16>(1u << i);
      }
  }
};
template <size_t n> void pick(sixteen_rows (&out)[n], const sixteen_rows (&in)[n], const places_in_pairs<n>& from) {
  const auto second = [&](size_t pair) { return in[std::min(2 * pair + 1, n - 1)].v; };
  for (size_t r = 0; r < n; ++r) {
    const __m512i place = _mm512_load_si512(from.place[r]);
    __m512 picked = _mm512_permutex2var_ps(in[0].v, place, second(0));
    for (size_t pair = 1; 2 * pair < n; ++pair)
      picked = _mm512_mask_mov_ps(picked, from.pair[r][pair],
                                  _mm512_permutex2var_ps(in[2 * pair].v, place, second(pair)));
    out[r] = picked;
  }
}

// Transposes sixteen rows: lines[k] has element k of each row. `store_rows` does the reverse.
template <size_t n> void transpose_rows(sixteen_rows (&lines)[n], const float* x) {
  static constexpr places_in_pairs<n> from(false);
  sixteen_rows in[n];
  for (size_t r = 0; r < n; ++r) in[r] = sixteen_rows::load(x + 16 * r);
  pick(lines, in, from);
}
template <size_t n> void store_rows(float* out, const sixteen_rows (&lines)[n]) {
  static constexpr places_in_pairs<n> from(true);
  sixteen_rows rows[n];
  pick(rows, lines, from);
  for (size_t r = 0; r < n; ++r) rows[r].store(out + 16 * r);
}

#else

template <size_t n> void transpose_rows(sixteen_rows (&lines)[n], const float* __restrict x) {
  float turned[n][16];
  for (size_t i = 0; i < 16; ++i)
    for (size_t k = 0; k < n; ++k) turned[k][i] = x[i * n + k];
  for (size_t k = 0; k < n; ++k) lines[k] = sixteen_rows::load(turned[k]);
}
template <size_t n> void store_rows(float* __restrict out, const sixteen_rows (&lines)[n]) {
  float turned[n][16];
  for (size_t k = 0; k < n; ++k) lines[k].store(turned[k]);
  for (size_t i = 0; i < 16; ++i)
    for (size_t k = 0; k < n; ++k) out[i * n + k] = turned[k][i];
}

#endif

// Stores the first `count` rows only.
template <size_t n> void store_rows(float* out, const sixteen_rows (&lines)[n], size_t count) {
  if (count == 16) return store_rows(out, lines);
  float last[16 * n];
  store_rows(last, lines);
  std::copy_n(last, count * n, out);
}

// Calls f(first, lines, count) for sixteen rows at a time, and for the last `count` rows; missing rows are zeros.
template <size_t n, class F> void for_each_sixteen_rows(const float* x, size_t rows, F f) {
  sixteen_rows lines[n];
  size_t i = 0;
  for (; rows - i >= 16; i += 16) {
    transpose_rows(lines, x + i * n);
    f(i, lines, size_t{16});
  }
  if (i == rows) return;
  float last[16 * n] = {};
  std::copy_n(x + i * n, (rows - i) * n, last);
  transpose_rows(lines, last);
  f(i, lines, rows - i);
}

// Returns `sums` plus the sum of each row, which is added up in the order of `row_sum`.
template <size_t n> sixteen_rows add_rows_to(sixteen_rows sums, const sixteen_rows (&x)[n]) {
  constexpr size_t parted = n / 4 * 4;
  sixteen_rows sum = x[0];
  if constexpr (parted == 4) sum = (x[0] + x[2]) + (x[1] + x[3]);
  if constexpr (parted == 8) sum = ((x[0] + x[4]) + (x[2] + x[6])) + ((x[1] + x[5]) + (x[3] + x[7]));
  for (size_t k = std::max<size_t>(parted, 1); k < n; ++k) sum = sum + x[k];
  return sums + sum;
}

// Calls f with the length as a compile-time constant, if it is from 1 to `longest_short_row`.
template <class F> void with_static_length(size_t length, F&& f) {
  const auto find = [&]<size_t... less>(std::index_sequence<less...>) {
    ((length == less + 1 ? f(std::integral_constant<size_t, less + 1>{}) : void()), ...);
  };
  find(std::make_index_sequence<longest_short_row>{});
}

}  // namespace velt::VELT_ISA
