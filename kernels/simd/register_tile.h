// The micro-kernel of matrix products and convolutions. It accumulates a tile of sums in registers.
#pragma once

#include "kernels/simd/twice.h"

#include <cstddef>
#include <utility>

namespace velt::VELT_ISA {

// The largest tile that fits into the registers of each instruction set. A tile has `tile_columns` columns. Each column
// is a vector of adjacent rows, of type `tile_rows`. With AVX-512, tiles with at most 16 of the 32 rows use the type
// `half_rows`.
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

// Prefetches a vector of adjacent rows. Always inlined, since GCC drops calls of functions that only prefetch.
template <class RowVector> [[gnu::always_inline]] inline void prefetch_vector(const float* rows) {
  for (size_t offset = 0; offset < sizeof(RowVector) / sizeof(float); offset += 16) __builtin_prefetch(rows + offset);
}

// For each column n, adds load_row_vector() * load_column_value(n) to sums[n] in `depth` steps. `depth` must be at
// least 1. Products and sums are rounded separately. `Operands` supplies the operands of a step:
//   RowVector load_row_vector() const;         returns a vector of adjacent rows
//   float load_column_value(size_t n) const;   returns the value of column n
//   void advance();                            proceeds to the next step
template <class RowVector, size_t Columns, class Operands>
[[gnu::always_inline]] inline void multiply_accumulate(RowVector (&sums)[Columns], size_t depth, Operands operands) {
  if (depth == 0) __builtin_unreachable();           // otherwise, the compiler would also write the sums to memory
  // Unrolled only twice. With more unrolling, the branch at the end of the loop would be mispredicted more often, and
  // sums would be spilled.
#pragma GCC unroll 2
  for (size_t k = 0; k < depth; ++k, operands.advance()) {
    const RowVector rows = operands.load_row_vector();
    // The barrier makes the compiler compute all products of a step before the sums, which keeps multipliers and adders
    // busy.
    for (size_t n = 0; n < Columns; ++n)
      sums[n] = sums[n] + value_barrier(rows * RowVector(operands.load_column_value(n)));
  }
}

// Calls process_tile(tile_size, first_column), with `tile_size` as a std::integral_constant. It must be from 1 to
// `MaxSize`.
template <size_t MaxSize, size_t Candidate = 1, class F>
[[gnu::always_inline]] inline void call_with_static_size(size_t tile_size, size_t first_column, F& process_tile) {
  if (tile_size == Candidate) process_tile(std::integral_constant<size_t, Candidate>{}, first_column);
  else if constexpr (Candidate < MaxSize)
    call_with_static_size<MaxSize, Candidate + 1>(tile_size, first_column, process_tile);
}

// Splits columns into tiles, and calls process_tile(tile_size, first_column) for each tile, where `tile_size` is a
// std::integral_constant. All tiles have `MaxColumns` columns except the last two, which are about equally wide.
template <size_t MaxColumns = tile_columns, class F> inline void for_each_tile(size_t columns, F process_tile) {
  size_t first_column = 0;
  while (first_column < columns) {
    const size_t remaining = columns - first_column;
    size_t tile_size = remaining;
    if (remaining >= 2 * MaxColumns) tile_size = MaxColumns;
    else if (remaining > MaxColumns) tile_size = (remaining + 1) / 2;
    call_with_static_size<MaxColumns>(tile_size, first_column, process_tile);
    first_column += tile_size;
  }
}

}  // namespace velt::VELT_ISA
