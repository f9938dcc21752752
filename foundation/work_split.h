// How work is cut for threads. Each named rule is one function; what it decides is a plain `work_split`,
// which stored records carry and `run_pieces` executes.
#pragma once

#include "foundation/loop_nest.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

// Rows are the runs of a nest. A piece covers `rows_per_piece` rows, or `run_per_piece` elements of one run.
struct work_split {
  bool parallel = false;
  size_t rows = 0;
  size_t rows_per_piece = 0;
  size_t run_per_piece = 0;
  friend constexpr bool operator==(const work_split&, const work_split&) = default;
};

constexpr work_split undivided(size_t rows, size_t run) { return {false, rows, rows, run}; }

// Elementwise functions in graphs: pieces of about 2^20 elements, 2^16 for transcendental functions.
constexpr work_split split_elementwise(size_t rows, size_t run, bool transcendental, bool single_thread) {
  work_split split = undivided(rows, run);
  if (single_thread) return split;
  const unsigned shift = transcendental ? 16 : 20;
  const size_t threshold = size_t{1} << shift;
  if (run >= threshold) {
    split.parallel = true;
    split.run_per_piece = (run - 1) / (((run - 1) >> shift) + 1) + 1;
  } else if (run * rows > threshold) {
    split.parallel = true;
    split.rows_per_piece = (rows - 1) / (((run * rows - 1) >> shift) + 1) + 1;
  }
  return split;
}

// Copies and casts by runs: blocks of 2^14 elements, 2^18 from runs of 257 elements on, when there is work
// for two. `parallel` says whether the cut made more than one piece.
constexpr work_split split_runs(size_t rows, size_t run, bool single_thread) {
  work_split split = undivided(rows, run);
  const size_t block = run >= 257 ? 0x40000 : 0x4000;
  if (single_thread || rows * run < 2 * block) return split;
  if (run < block) {
    split.rows_per_piece = (block - 1) / run + 1;
  } else {
    split.rows_per_piece = 1;
    split.run_per_piece = (run - 1) / ((run + 0x20000) >> 18) + 1;
  }
  split.parallel = split.rows_per_piece < rows || split.run_per_piece < run;
  return split;
}

// A nest, the inputs that supply one element per run, and its split: all that an elementwise record says.
template <size_t N> struct run_plan {
  loop_nest<N> nest;
  std::array<bool, N> fixed{};
  work_split split;
};

// Calls f(offsets, count) for every run, or piece of a run, on as many threads as the split allows.
template <size_t N, class F> void run_pieces(const run_plan<N>& plan, F&& f) {
  const auto& [nest, fixed, split] = plan;
  if (nest.run == 0 || split.rows == 0) return;
  if (!split.parallel) return for_each_run(nest, {0, split.rows}, f);
  const size_t columns = (nest.run - 1) / split.run_per_piece + 1;
  const size_t blocks = (split.rows - 1) / split.rows_per_piece + 1;
  parallel_apply(columns * blocks, [&](size_t piece) {
    const size_t first = piece / columns * split.rows_per_piece;
    const size_t column = piece % columns * split.run_per_piece;
    const size_t count = std::min(split.run_per_piece, nest.run - column);
    for_each_run(nest, {first, std::min(split.rows, first + split.rows_per_piece)},
                 [&](std::array<ptrdiff_t, N> offset, size_t) {
                   for (size_t i = 0; i < N; ++i)
                     if (!fixed[i]) offset[i] += static_cast<ptrdiff_t>(column);
                   f(std::as_const(offset), count);
                 });
  });
}

}  // namespace velt
