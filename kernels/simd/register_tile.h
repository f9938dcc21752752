// The innermost loop of products and convolutions: a tile of sums that stay in registers beside their factors.
#pragma once

#include "kernels/simd/twice.h"

#include <cstddef>

namespace velt::VELT_ISA {

// The largest tile of each build: neighbours in a row, and columns of them.
#ifdef __AVX512F__
using tile_rows = twice<twice<lanes>>;
inline constexpr size_t tile_columns = 12;
#elif defined(__AVX__)
using tile_rows = twice<lanes>;
inline constexpr size_t tile_columns = 6;
#else
using tile_rows = lanes;
inline constexpr size_t tile_columns = 6;
#endif

// sums[n] += rows * one[n], `count` times (at least once), in order; products and sums are rounded apart.
// `Factors` says where the factors lie:
//   Rows rows() const;              the neighbours of this step
//   float one(size_t n) const;      the value of column n
//   void next();                    on to the next step
template <class Rows, size_t Columns, class Factors>
[[gnu::always_inline]] inline void add_products(Rows (&sums)[Columns], size_t count, Factors at) {
  if (count == 0) __builtin_unreachable();           // else the sums are written to memory, for a loop that never runs
  // Twice, not more: the loop's end is then foreseen more often, and no sum leaves its register.
#pragma GCC unroll 2
  for (size_t p = 0; p < count; ++p, at.next()) {
    const Rows rows = at.rows();
    // All products of a column before their sums: multipliers and adders are then both busy in every cycle.
    for (size_t n = 0; n < Columns; ++n) sums[n] = sums[n] + together(rows * Rows(at.one(n)));
  }
}

}  // namespace velt::VELT_ISA
