// How work is cut for threads. Each named rule is one function; what it decides is a plain `work_split`,
// which stored records carry and `parallel_runs` executes.
#pragma once

#include "foundation/loop_nest.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

// Calls f(range) for neighbouring parts of a range. The last one may be shorter.
template <class F> void for_each_subrange(range all, size_t each, F&& f) {
  for (size_t first = all.begin; first < all.end; first += each) f(range{first, std::min(all.end, first + each)});
}

// Rows are the runs of a nest. A piece has `columns_per_chunk` neighbouring elements in each of `rows_per_chunk` rows.
struct work_split {
  bool parallel = false;
  size_t rows = 0;
  size_t rows_per_chunk = 0;
  size_t columns_per_chunk = 0;
  bool single_thread = false;            // the caller wants no other one
  friend constexpr bool operator==(const work_split&, const work_split&) = default;
};

// How long threads take for pieces of which one takes 2. A thread may be held up, or share its core with another
// program: then the last piece is waited for, so that a piece for each thread is seldom the best cut.
constexpr size_t time_of_chunks(size_t pieces, size_t threads) {
  return ((pieces - 1) / threads + 1) * 2 + (threads > 1);
}

constexpr work_split undivided(size_t rows, size_t run) { return {false, rows, rows, run}; }

// Elementwise functions in graphs: pieces of about 2^20 elements, 2^16 for transcendental functions.
constexpr work_split split_elementwise(size_t rows, size_t run, bool transcendental, bool single_thread) {
  work_split split = undivided(rows, run);
  split.single_thread = single_thread;
  if (single_thread) return split;
  const unsigned shift = transcendental ? 16 : 20;
  const size_t threshold = size_t{1} << shift;
  if (run >= threshold) {
    split.parallel = true;
    split.columns_per_chunk = (run - 1) / (((run - 1) >> shift) + 1) + 1;
  } else if (run * rows > threshold) {
    split.parallel = true;
    split.rows_per_chunk = (rows - 1) / (((run * rows - 1) >> shift) + 1) + 1;
  }
  return split;
}

// The length of pieces that cut a run into at most `parts`: a multiple of 16 elements, and no piece is shorter than 16,
// since single elements may be computed in another way.
constexpr size_t chunk_length(size_t run, size_t parts) {
  size_t piece = ((run - 1) / parts / 16 + 1) * 16;
  while (piece < run && run % piece - 1 < 15) piece += 16;
  return std::min(piece, run);
}

// The classic layers: a piece for each thread, from 2^20 elements on, 2^16 for transcendental functions. Rows come in
// groups that one thread takes in order. Where there are fewer groups than threads, runs are cut at multiples of 16
// elements, which no kernel notices, if they may be.
struct grouped_rows {
  size_t groups = 1, rows_per_group = 1, run_length = 1;
  bool divisible = false;
};
constexpr work_split split_classic(const grouped_rows& work, bool transcendental, size_t threads) {
  work_split split = undivided(work.groups * work.rows_per_group, work.run_length);
  const size_t threshold = size_t{1} << (transcendental ? 16 : 20);
  if (threads < 2 || split.rows * work.run_length < threshold) return split;
  const size_t groups_per_piece = (work.groups - 1) / threads + 1;
  split.rows_per_chunk = groups_per_piece * work.rows_per_group;
  // Reading many rows in short pieces is slow: each piece of a cheap function has 2048 elements of a row at least.
  const size_t most = work.rows_per_group == 1 || transcendental ? threads
                                                                 : std::max<size_t>(1, work.run_length / 2048);
  if (work.divisible && work.groups < threads)
    split.columns_per_chunk = chunk_length(work.run_length, std::min(threads / work.groups, most));
  split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < work.run_length;
  return split;
}

// Copies and casts by runs: blocks of 2^14 elements, 2^18 from runs of 257 elements on, when there is work
// for two. `parallel` says whether the cut made more than one piece.
constexpr work_split split_runs(size_t rows, size_t run, bool single_thread) {
  work_split split = undivided(rows, run);
  const size_t block = run >= 257 ? 0x40000 : 0x4000;
  if (single_thread || rows * run < 2 * block) return split;
  if (run < block) {
    split.rows_per_chunk = (block - 1) / run + 1;
  } else {
    split.rows_per_chunk = 1;
    split.columns_per_chunk = (run - 1) / ((run + 0x20000) >> 18) + 1;
  }
  split.parallel = split.rows_per_chunk < rows || split.columns_per_chunk < run;
  return split;
}

// From here on several threads share elements that cost little each.
inline constexpr size_t min_parallel_elements = size_t{1} << 15;

// Groups of `members` elements that are computed on their own, such as sums, in `rows` runs of `run` neighbours: pieces
// of 2^12 to 2^16 elements. Runs are cut as well, but not below 256 neighbours, since memory is slow in smaller bits.
constexpr work_split split_groups(size_t rows, size_t run, size_t members, bool single_thread) {
  work_split split = undivided(rows, run);
  const size_t row = run * members, all = rows * row, piece = std::clamp<size_t>(all / 16, 0x1000, 0x10000);
  if (single_thread || all < min_parallel_elements) return split;
  split.rows_per_chunk = row < piece ? (piece - 1) / row + 1 : 1;
  if (row > piece) split.columns_per_chunk = chunk_length(run, std::clamp<size_t>(run / 256, 1, row / piece));
  split.parallel = split.rows_per_chunk < rows || split.columns_per_chunk < run;
  return split;
}

// Transposes of `batches` matrices that are `rows` long in the source's fastest direction and `cols` in the
// output's: blocks of 2^16 elements, from 2^17 on. Larger matrices are cut into tiles, the longer side first.
struct tile_split {
  bool parallel = false;
  size_t batches_per_block = 0;
  size_t tile_rows = 0, tile_cols = 0;
  friend constexpr bool operator==(const tile_split&, const tile_split&) = default;
};

constexpr tile_split split_tiles(size_t batches, size_t rows, size_t cols, bool single_thread) {
  constexpr size_t block = 0x10000;
  tile_split split{false, batches, rows, cols};
  if (single_thread || batches * rows * cols < 2 * block) return split;
  if (rows * cols < block) {
    split.batches_per_block = (block - 1) / (rows * cols) + 1;
  } else {
    split.batches_per_block = 1;
    const auto part = [](size_t size, size_t parts) { return (size - 1) / parts / 4 * 4 + 4; };
    for (size_t row_parts = 1, col_parts = 1; split.tile_rows * split.tile_cols > block;) {
      if (split.tile_rows > split.tile_cols) split.tile_rows = part(rows, ++row_parts);
      else split.tile_cols = part(cols, ++col_parts);
    }
  }
  split.parallel = split.batches_per_block < batches || split.tile_rows < rows || split.tile_cols < cols;
  return split;
}

// How a split of independent elements is executed. Several threads share `min_parallel_elements` or more even if the
// split has one piece: they fetch what other cores have written at the same time, and each keeps the part that it reads
// next in its own cache. There are 16 pieces at least, though none below 2^12 elements. No result depends on the cuts.
constexpr work_split refined(work_split split, size_t run) {
  const size_t elements = split.rows * run;
  if (split.single_thread || elements == 0 || (!split.parallel && elements < min_parallel_elements)) return split;
  const size_t wanted = std::max<size_t>(0x1000, elements / 16);
  split.rows_per_chunk = std::min(split.rows_per_chunk, std::max<size_t>(1, wanted / run));
  split.columns_per_chunk = std::min(split.columns_per_chunk, chunk_length(run, (run - 1) / wanted + 1));
  split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < run;
  return split;
}

// A nest, the inputs that supply one element per run, and its split: all that an elementwise record says.
template <size_t N> struct nest_plan {
  loop_nest<N> nest;
  std::array<bool, N> broadcast{};
  work_split split;

  size_t elements() const { return nest.run_count() * nest.run_length; }
  bool is_parallel() const { return refined(split, nest.run_length).parallel; }
};

// Calls f(rows, column, count) for every piece of a split: elements [column, column + count) of these runs. It
// uses as many threads as the split allows, and at most `threads` unless that is 0.
template <class F> void for_each_chunk(const work_split& split, size_t run, size_t threads, F&& f) {
  if (run == 0 || split.rows == 0) return;
  if (!split.parallel) return f(range{0, split.rows}, size_t{0}, run);
  const size_t columns = (run - 1) / split.columns_per_chunk + 1;
  const size_t blocks = (split.rows - 1) / split.rows_per_chunk + 1;
  parallel_apply(columns * blocks, threads, [&](size_t piece, size_t) {
    const size_t first = piece / columns * split.rows_per_chunk;
    const size_t column = piece % columns * split.columns_per_chunk;
    f(range{first, std::min(split.rows, first + split.rows_per_chunk)}, column,
      std::min(split.columns_per_chunk, run - column));
  });
}

// Calls f(offsets, count) for every run, or piece of a run, in the same way.
template <size_t N, class F>
void parallel_runs(const nest_plan<N>& plan, const work_split& split, F&& f, size_t threads = 0) {
  for_each_chunk(split, plan.nest.run_length, threads, [&](range rows, size_t column, size_t count) {
    for_each_run(plan.nest, rows, [&](std::array<ptrdiff_t, N> offset, size_t) {
      for (size_t i = 0; i < N; ++i)
        if (!plan.broadcast[i]) offset[i] += static_cast<ptrdiff_t>(column);
      f(std::as_const(offset), count);
    });
  });
}
template <size_t N, class F> void parallel_runs(const nest_plan<N>& plan, F&& f, size_t threads = 0) {
  parallel_runs(plan, plan.split, f, threads);
}

// The same for functions that compute each element on its own.
template <size_t N, class F> void parallel_elementwise(const nest_plan<N>& plan, F&& f, size_t threads = 0) {
  parallel_runs(plan, refined(plan.split, plan.nest.run_length), f, threads);
}

}  // namespace velt
