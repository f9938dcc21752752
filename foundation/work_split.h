// How work is split into chunks for threads. Each function `split_...` is a rule for one kind of work. Its result is a
// plain `work_split`, which stored records contain and `parallel_runs` executes.
#pragma once

#include "foundation/loop_nest.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

// Calls f(range) for successive subranges of `each` elements. The last one may be shorter.
template <class F> void for_each_subrange(range all, size_t each, F&& f) {
  for (size_t first = all.begin; first < all.end; first += each) f(range{first, std::min(all.end, first + each)});
}

// A split of rows and columns into chunks. A thread takes one chunk at a time. Rows are the runs of a loop nest, and
// columns are the elements of a run. A chunk has `columns_per_chunk` contiguous elements in each of `rows_per_chunk`
// successive rows.
struct work_split {
  bool parallel = false;
  size_t rows = 0;
  size_t rows_per_chunk = 0;
  size_t columns_per_chunk = 0;
  bool single_thread = false;            // the caller allows no other threads
  friend constexpr bool operator==(const work_split&, const work_split&) = default;
};

// Returns the estimated time in which threads process equal chunks, if a chunk takes 2 units. One unit more is added
// for several threads: one of them may be held up, or share its core with another program, and then all wait for its
// last chunk. So one chunk per thread is seldom the best split.
constexpr size_t time_of_chunks(size_t pieces, size_t threads) {
  return ((pieces - 1) / threads + 1) * 2 + (threads > 1);
}

constexpr work_split undivided(size_t rows, size_t run) { return {false, rows, rows, run}; }

// For elementwise functions in graphs: chunks of about 2^20 elements, or 2^16 for transcendental functions.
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

// Returns the chunk length that splits a run into at most `parts` chunks. It is a multiple of 16 elements, and the last
// chunk has 16 elements or more, too (if the run has), since single elements may be computed in another way.
constexpr size_t chunk_length(size_t run, size_t parts) {
  size_t piece = ((run - 1) / parts / 16 + 1) * 16;
  while (piece < run && run % piece - 1 < 15) piece += 16;
  return std::min(piece, run);
}

// For the classic layers: one chunk per thread, if there are at least 2^20 elements, or 2^16 for transcendental
// functions. Rows form groups, and one thread processes the rows of a group in order. If there are fewer groups than
// threads and the runs are `divisible`, these are split, too: at multiples of 16 elements, which makes no difference to
// kernels.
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
  // Reading short chunks of many rows is slow: those of a cheap function have 2048 elements of a row at least.
  const size_t most = work.rows_per_group == 1 || transcendental ? threads
                                                                 : std::max<size_t>(1, work.run_length / 2048);
  if (work.divisible && work.groups < threads)
    split.columns_per_chunk = chunk_length(work.run_length, std::min(threads / work.groups, most));
  split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < work.run_length;
  return split;
}

// For copies and casts: chunks of 2^14 elements, or 2^18 if runs have more than 256 elements. Work for less than two
// chunks isn't split. `parallel` says whether there is more than one chunk.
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

// From this number of elements on, several threads are used even if each element costs little.
inline constexpr size_t min_parallel_elements = size_t{1} << 15;

// For groups of `members` elements that are computed independently, such as sums. There are `rows` runs of `run`
// adjacent groups. Chunks have 2^12 to 2^16 elements. Runs are split as well, but into chunks of at least 256 adjacent
// groups, since memory is slow if it is accessed in shorter pieces.
constexpr work_split split_groups(size_t rows, size_t run, size_t members, bool single_thread) {
  work_split split = undivided(rows, run);
  const size_t row = run * members, all = rows * row, piece = std::clamp<size_t>(all / 16, 0x1000, 0x10000);
  if (single_thread || all < min_parallel_elements) return split;
  split.rows_per_chunk = row < piece ? (piece - 1) / row + 1 : 1;
  if (row > piece) split.columns_per_chunk = chunk_length(run, std::clamp<size_t>(run / 256, 1, row / piece));
  split.parallel = split.rows_per_chunk < rows || split.columns_per_chunk < run;
  return split;
}

// For transposes of `batches` matrices. `rows` is the size of the dimension that is contiguous in the source, and
// `cols` that of the one that is contiguous in the output. Blocks have 2^16 elements, and work of less than 2^17
// elements isn't split. Larger matrices are split into tiles, along the longer side first.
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

// Returns the split with which independent elements are executed. It has at least 16 chunks, unless these would have
// less than 2^12 elements. From `min_parallel_elements` on, it uses several threads even if the given split has one
// chunk: together they read faster what other cores have written, and each keeps the part that it reads next in its own
// cache. No result depends on the split.
constexpr work_split refined(work_split split, size_t run) {
  const size_t elements = split.rows * run;
  if (split.single_thread || elements == 0 || (!split.parallel && elements < min_parallel_elements)) return split;
  const size_t wanted = std::max<size_t>(0x1000, elements / 16);
  split.rows_per_chunk = std::min(split.rows_per_chunk, std::max<size_t>(1, wanted / run));
  split.columns_per_chunk = std::min(split.columns_per_chunk, chunk_length(run, (run - 1) / wanted + 1));
  split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < run;
  return split;
}

// All that an elementwise record contains: the loop nest, which inputs are broadcast (one element per run), and the
// split into chunks.
template <size_t N> struct nest_plan {
  loop_nest<N> nest;
  std::array<bool, N> broadcast{};
  work_split split;

  size_t elements() const { return nest.run_count() * nest.run_length; }
  bool is_parallel() const { return refined(split, nest.run_length).parallel; }
};

// Calls f(rows, column, count) for each chunk of a split: elements [column, column + count) of these runs. Uses as many
// threads as the split allows, and at most `threads` unless that is 0.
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

// Calls f(offsets, count) for each run, or for the part of a run that belongs to a chunk, on the threads of
// `for_each_chunk`.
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

// Like `parallel_runs`, for functions that compute each element independently: chunks are `refined`.
template <size_t N, class F> void parallel_elementwise(const nest_plan<N>& plan, F&& f, size_t threads = 0) {
  parallel_runs(plan, refined(plan.split, plan.nest.run_length), f, threads);
}

}  // namespace velt
