// The micro-kernel of matrix products and convolutions: a tile of sums that stay in registers.
#pragma once

#include "kernels/simd/twice.h"

#include <cstddef>
#include <utility>

namespace velt::VELT_ISA {

// The largest tile of each build: `tile_rows` is a vector of adjacent rows, for each of `tile_columns` columns.
// `half_rows` are the last 16 of 32 rows.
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

// Prefetches adjacent rows that are needed soon. Always inlined, since this compiler drops calls that do nothing else.
template <class Rows> [[gnu::always_inline]] inline void prefetch_rows(const float* from) {
  for (size_t line = 0; line < sizeof(Rows) / sizeof(float); line += 16) __builtin_prefetch(from + line);
}

// Adds rows * one[n] to sums[n] in `count` steps (at least one), in order. Products and sums are rounded separately.
// `Factors` supplies the factors:
//   Rows rows() const;              the adjacent rows of this step
//   float one(size_t n) const;      the value of column n
//   void next();                    goes on to the next step
template <class Rows, size_t Columns, class Factors>
[[gnu::always_inline]] inline void multiply_accumulate(Rows (&sums)[Columns], size_t count, Factors at) {
  if (count == 0) __builtin_unreachable();           // else the sums are written to memory, for a loop that never runs
  // Unrolled by two, not more: so the end of the loop is predicted more often, and no sum is spilled.
#pragma GCC unroll 2
  for (size_t p = 0; p < count; ++p, at.next()) {
    const Rows rows = at.rows();
    // All products of a column before their sums: so multipliers and adders are both busy in every cycle.
    for (size_t n = 0; n < Columns; ++n) sums[n] = sums[n] + value_barrier(rows * Rows(at.one(n)));
  }
}

// Splits columns into tiles, and calls f(count, first) for each: for `count` adjacent columns from `first` on. Tiles
// are as wide as possible, except that the last two have about the same width. The count is a std::integral_constant.
template <size_t Most = tile_columns, class F> inline void for_each_tile(size_t columns, F f) {
  const auto call = [&]<size_t... N>(size_t count, size_t first, std::index_sequence<N...>) {
    ((count == N + 1 && (f(std::integral_constant<size_t, N + 1>{}, first), true)) || ...);
  };
  for (size_t first = 0, count; first < columns; first += count) {
    const size_t rest = columns - first;
    count = rest >= 2 * Most ? Most : rest > Most ? (rest + 1) / 2 : rest;
    call(count, first, std::make_index_sequence<Most>{});
  }
}

}  // namespace velt::VELT_ISA
