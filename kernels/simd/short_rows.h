// Functions for contiguous rows of a few elements, such as the coordinates of points. Sixteen rows are transposed at a
// time, so that each row is a lane:
//
//   for_each_sixteen_rows<3>(points, count, [&](size_t first_row, sixteen_lanes (&xyz)[3], size_t row_count) { ... });
#pragma once

#include "kernels/simd/twice.h"

#include <algorithm>
#include <utility>

namespace velt::VELT_ISA {

using sixteen_lanes = twice<lanes>;
inline constexpr size_t max_short_row_length = 8;

#ifdef __AVX512F__

enum class transposition { rows_to_columns, columns_to_rows };

// Permutation indices that transpose the elements of n registers. Source registers are permuted in pairs: `index`
// selects an element from a pair, and `pair_mask` tells which pair the element comes from.
template <size_t n> struct transposition_indices {
  alignas(64) int32_t index[n][16];
  __mmask16 pair_mask[n][(n + 1) / 2];
  constexpr explicit transposition_indices(transposition direction) : index(), pair_mask() {
    for (size_t output_register = 0; output_register < n; ++output_register)
      for (size_t i = 0; i < 16; ++i) {
        const size_t source_element = direction == transposition::rows_to_columns
                                          ? element_of_row(i, output_register)
                                          : element_of_column(16 * output_register + i);
        index[output_register][i] = static_cast<int32_t>(source_element % 32);
        pair_mask[output_register][source_element / 32] |= static_cast<__mmask16>(1u << i);
      }
  }

 private:
  // Both return an index into the elements of all source registers, which have 16 elements each.
  static constexpr size_t element_of_row(size_t row, size_t column) { return row * n + column; }
  static constexpr size_t element_of_column(size_t element_in_rows) {
    const size_t row = element_in_rows / n, column = element_in_rows % n;
    return 16 * column + row;
  }
};
template <size_t n>
void permute_registers(sixteen_lanes (&out)[n], const sixteen_lanes (&in)[n], const transposition_indices<n>& indices) {
  // If n is odd, the last register has no partner. No index selects an element from the register that takes its place.
  const auto get_second_of_pair = [&](size_t pair) { return in[std::min(2 * pair + 1, n - 1)].v; };
  for (size_t output_register = 0; output_register < n; ++output_register) {
    const __m512i index = _mm512_load_si512(indices.index[output_register]);
    __m512 result = _mm512_permutex2var_ps(in[0].v, index, get_second_of_pair(0));
    for (size_t pair = 1; 2 * pair < n; ++pair)
      result = _mm512_mask_mov_ps(result, indices.pair_mask[output_register][pair],
                                  _mm512_permutex2var_ps(in[2 * pair].v, index, get_second_of_pair(pair)));
    out[output_register] = result;
  }
}

// Transposes sixteen rows, so that columns[k] contains element k of each row. `store_columns_as_rows` is the inverse
// function.
template <size_t n> void transpose_rows(sixteen_lanes (&columns)[n], const float* x) {
  static constexpr transposition_indices<n> indices(transposition::rows_to_columns);
  sixteen_lanes in[n];
  for (size_t r = 0; r < n; ++r) in[r] = sixteen_lanes::load(x + 16 * r);
  permute_registers(columns, in, indices);
}
template <size_t n> void store_columns_as_rows(float* out, const sixteen_lanes (&columns)[n]) {
  static constexpr transposition_indices<n> indices(transposition::columns_to_rows);
  sixteen_lanes rows[n];
  permute_registers(rows, columns, indices);
  for (size_t r = 0; r < n; ++r) rows[r].store(out + 16 * r);
}

#else

template <size_t n> void transpose_rows(sixteen_lanes (&columns)[n], const float* __restrict x) {
  float transposed[n][16];
  for (size_t i = 0; i < 16; ++i)
    for (size_t k = 0; k < n; ++k) transposed[k][i] = x[i * n + k];
  for (size_t k = 0; k < n; ++k) columns[k] = sixteen_lanes::load(transposed[k]);
}
template <size_t n> void store_columns_as_rows(float* __restrict out, const sixteen_lanes (&columns)[n]) {
  float transposed[n][16];
  for (size_t k = 0; k < n; ++k) columns[k].store(transposed[k]);
  for (size_t i = 0; i < 16; ++i)
    for (size_t k = 0; k < n; ++k) out[i * n + k] = transposed[k][i];
}

#endif

// Stores only the first `count` of sixteen rows.
template <size_t n> void store_columns_as_rows(float* out, const sixteen_lanes (&columns)[n], size_t count) {
  if (count == 16) return store_columns_as_rows(out, columns);
  float rows[16 * n];
  store_columns_as_rows(rows, columns);
  std::copy_n(rows, count * n, out);
}

// Calls process_rows(first, columns, count) for sixteen rows of n elements at a time. `first` is the index of the first
// row, and `count` the number of rows. columns[k] has element k of each of these rows. In the last call, missing rows
// are filled with zeros.
template <size_t n, class F> void for_each_sixteen_rows(const float* x, size_t rows, F process_rows) {
  sixteen_lanes columns[n];
  size_t first_row = 0;
  for (; rows - first_row >= 16; first_row += 16) {
    transpose_rows(columns, x + first_row * n);
    process_rows(first_row, columns, size_t{16});
  }
  if (first_row == rows) return;
  float last_rows[16 * n] = {};
  std::copy_n(x + first_row * n, (rows - first_row) * n, last_rows);
  transpose_rows(columns, last_rows);
  process_rows(first_row, columns, rows - first_row);
}

// Returns `sums` plus the sum of each row. The elements of a row are added in the order of `row_sum`.
template <size_t n> sixteen_lanes add_elements_per_row(sixteen_lanes sums, const sixteen_lanes (&x)[n]) {
  constexpr size_t grouped_count = n / 4 * 4;
  sixteen_lanes sum = x[0];
  if constexpr (grouped_count == 4) sum = (x[0] + x[2]) + (x[1] + x[3]);
  if constexpr (grouped_count == 8) sum = ((x[0] + x[4]) + (x[2] + x[6])) + ((x[1] + x[5]) + (x[3] + x[7]));
  for (size_t k = std::max<size_t>(grouped_count, 1); k < n; ++k) sum = sum + x[k];
  return sums + sum;
}

// Calls function(length), where `length` is a std::integral_constant. Does nothing unless the length is from 1 to
// `max_short_row_length`.
template <class F> void with_static_length(size_t length, F&& function) {
  const auto call_with_static_length = [&]<size_t... length_minus_one>(std::index_sequence<length_minus_one...>) {
    ((length == length_minus_one + 1 ? function(std::integral_constant<size_t, length_minus_one + 1>{}) : void()), ...);
  };
  call_with_static_length(std::make_index_sequence<max_short_row_length>{});
}

}  // namespace velt::VELT_ISA
