// The micro-kernel of matrix products and convolutions, which accumulates a tile of sums in registers.
#pragma once

#include "kernels/simd/twice.h"

#include <cstddef>
#include <utility>

namespace velt::VELT_ISA {

// The largest tile that fits into the registers of each build. `tile_rows` is a vector of adjacent rows, and a tile has
// one for each of `tile_columns` columns. `half_rows` is the vector for tiles with at most 16 of 32 rows.
#ifdef __AVX512F__
using tile_rows = twice<twice<lanes>>;
using half_rows = twice<lanes>;
inline constexpr size_t tile_columns = 12;
#elif defined(__AVX__)
using tile_rows = twice<lanes>;
using half_rows = tile_rows;
inline constexpr size_t tile_columns = 6;
#else
using tile_rows = lanes;
using half_rows = tile_rows;
inline constexpr size_t tile_columns = 6;
#endif

// Prefetches adjacent rows that are needed soon. Always inlined, since GCC drops calls of functions that only prefetch.
template <class Rows> [[gnu::always_inline]] inline void prefetch_rows(const float* rows) {
  for (size_t offset = 0; offset < sizeof(Rows) / sizeof(float); offset += 16) __builtin_prefetch(rows + offset);
}

// Adds rows * column_value(n) to sums[n] in `steps` steps (at least one), in order. Products and sums are rounded
// separately.
// `Operands` supplies the operands:
//   Rows rows() const;                    returns the adjacent rows of this step
//   float column_value(size_t n) const;   returns the value of column n
//   void advance();                       proceeds to the next step
template <class Rows, size_t Columns, class Operands>
[[gnu::always_inline]] inline void multiply_accumulate(Rows (&sums)[Columns], size_t steps, Operands operands) {
  if (steps == 0) __builtin_unreachable();           // otherwise the sums would also be written to memory
  // Unrolled by two only: so the branch at the end of the loop is predicted more often, and no sum is spilled.
#pragma GCC unroll 2
  for (size_t p = 0; p < steps; ++p, operands.advance()) {
    const Rows rows = operands.rows();
    // All products of a step are computed before their sums, so that multipliers and adders are busy in every cycle.
    for (size_t n = 0; n < Columns; ++n) sums[n] = sums[n] + value_barrier(rows * Rows(operands.column_value(n)));
  }
}

// Splits columns into tiles, and calls f(count, first) for each tile: for `count` adjacent columns from `first` on.
// Tiles are as wide as possible, except that the last two have about the same width. `count` is a
// std::integral_constant.
template <size_t MaxColumns = tile_columns, class F> inline void for_each_tile(size_t columns, F f) {
  const auto call = [&]<size_t... N>(size_t count, size_t first, std::index_sequence<N...>) {
    ((count == N + 1 && (f(std::integral_constant<size_t, N + 1>{}, first), true)) || ...);
  };
  for (size_t first = 0, count; first < columns; first += count) {
    const size_t remaining = columns - first;
    count = remaining >= 2 * MaxColumns ? MaxColumns : remaining > MaxColumns ? (remaining + 1) / 2 : remaining;
    call(count, first, std::make_index_sequence<MaxColumns>{});
  }
}

}  // namespace velt::VELT_ISA
