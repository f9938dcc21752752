// Splits work into chunks for threads. Each function split_...() decides for one kind of work, and returns a
// `work_split`, which `parallel_runs` executes. Stored records contain such splits.
#pragma once

#include "foundation/loop_nest.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

// Splits a range into successive ranges of `length` elements, and calls f(range) for each. The last one may be shorter.
template <class F> void for_each_subrange(range elements, size_t length, F&& f) {
  for (size_t first = elements.begin; first < elements.end; first += length)
    f(range{first, std::min(elements.end, first + length)});
}

// Splits a loop nest into chunks that threads process independently. Rows are the runs of the nest, and columns are the
// elements of a run. A chunk has `columns_per_chunk` contiguous columns of `rows_per_chunk` successive rows.
struct work_split {
  bool parallel = false;
  size_t rows = 0;
  size_t rows_per_chunk = 0;
  size_t columns_per_chunk = 0;
  bool single_thread = false;            // the caller allows only one thread
  friend constexpr bool operator==(const work_split&, const work_split&) = default;
};

// Returns the estimated time for processing equal chunks, in units of half a chunk. With several threads, half a chunk
// is added, because a thread may be interrupted or share its core, and then all threads wait for its last chunk. This
// makes more than one chunk per thread the better choice in most cases.
constexpr size_t time_of_chunks(size_t chunk_count, size_t thread_count) {
  return ((chunk_count - 1) / thread_count + 1) * 2 + (thread_count > 1);
}

constexpr work_split make_single_chunk(size_t rows, size_t run_length) { return {false, rows, rows, run_length}; }

// Splits elementwise operations of graphs into chunks of about 2^20 elements, or 2^16 for transcendental functions.
constexpr work_split split_elementwise(size_t rows, size_t run_length, bool is_transcendental, bool single_thread) {
  work_split split = make_single_chunk(rows, run_length);
  split.single_thread = single_thread;
  if (single_thread) return split;
  const unsigned shift = is_transcendental ? 16 : 20;
  const size_t threshold = size_t{1} << shift;
  if (run_length >= threshold) {
    split.parallel = true;
    split.columns_per_chunk = (run_length - 1) / (((run_length - 1) >> shift) + 1) + 1;
  } else if (run_length * rows > threshold) {
    split.parallel = true;
    split.rows_per_chunk = (rows - 1) / (((run_length * rows - 1) >> shift) + 1) + 1;
  }
  return split;
}

// Returns the length of chunks that split a run into at most `max_chunks` chunks. The length is a multiple of 16
// elements. If possible, the last chunk also has at least 16 elements, because single elements may take a slower path
// with other rounding.
constexpr size_t chunk_length(size_t run_length, size_t max_chunks) {
  size_t length = ((run_length - 1) / max_chunks / 16 + 1) * 16;
  while (length < run_length && run_length % length - 1 < 15) length += 16;
  return std::min(length, run_length);
}

// Work of a classic layer. The rows of a group are processed by one thread, in order. `can_split_runs` allows to split
// rows at multiples of 16 elements, if there are fewer groups than threads. `split_classic_layer` makes one chunk per
// thread. It doesn't split work of less than 2^20 elements, or 2^16 for transcendental functions.
struct grouped_rows {
  size_t groups = 1, rows_per_group = 1, run_length = 1;
  bool can_split_runs = false;
};
constexpr work_split split_classic_layer(const grouped_rows& work, bool is_transcendental, size_t threads) {
  work_split split = make_single_chunk(work.groups * work.rows_per_group, work.run_length);
  const size_t threshold = size_t{1} << (is_transcendental ? 16 : 20);
  if (threads < 2 || split.rows * work.run_length < threshold) return split;
  const size_t groups_per_chunk = (work.groups - 1) / threads + 1;
  split.rows_per_chunk = groups_per_chunk * work.rows_per_group;
  // Reading short chunks of many rows is slow. So chunks of cheap functions have at least 2048 columns.
  const size_t max_chunks_per_run =
      work.rows_per_group == 1 || is_transcendental ? threads : std::max<size_t>(1, work.run_length / 2048);
  if (work.can_split_runs && work.groups < threads)
    split.columns_per_chunk = chunk_length(work.run_length, std::min(threads / work.groups, max_chunks_per_run));
  split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < work.run_length;
  return split;
}

// Splits copies and type conversions into chunks of 2^14 elements, or 2^18 if runs have more than 256 elements. Work of
// less than two chunks isn't split.
constexpr work_split split_copy(size_t rows, size_t run_length, bool single_thread) {
  work_split split = make_single_chunk(rows, run_length);
  const size_t chunk_size = run_length >= 257 ? 0x40000 : 0x4000;
  if (single_thread || rows * run_length < 2 * chunk_size) return split;
  if (run_length < chunk_size) {
    split.rows_per_chunk = (chunk_size - 1) / run_length + 1;
  } else {
    split.rows_per_chunk = 1;
    split.columns_per_chunk = (run_length - 1) / ((run_length + 0x20000) >> 18) + 1;
  }
  split.parallel = split.rows_per_chunk < rows || split.columns_per_chunk < run_length;
  return split;
}

// The minimum number of elements for which several threads are faster, even for cheap operations.
inline constexpr size_t min_parallel_elements = size_t{1} << 15;

// Splits independent groups of `group_size` elements, such as the terms of sums. There are `rows` runs of `run_length`
// contiguous groups. Chunks have about 2^12 to 2^16 elements. Runs are only split into chunks of at least 256 groups,
// since accesses to short pieces of memory are slow.
constexpr work_split split_groups(size_t rows, size_t run_length, size_t group_size, bool single_thread) {
  work_split split = make_single_chunk(rows, run_length);
  const size_t run_size = run_length * group_size, total = rows * run_size,
               chunk_size = std::clamp<size_t>(total / 16, 0x1000, 0x10000);
  if (single_thread || total < min_parallel_elements) return split;
  split.rows_per_chunk = run_size < chunk_size ? (chunk_size - 1) / run_size + 1 : 1;
  if (run_size > chunk_size)
    split.columns_per_chunk = chunk_length(run_length, std::clamp<size_t>(run_length / 256, 1, run_size / chunk_size));
  split.parallel = split.rows_per_chunk < rows || split.columns_per_chunk < run_length;
  return split;
}

// A split of `batches` matrices that are transposed. `rows` is the size of the dimension that is contiguous in the
// source, and `cols` that of the dimension that is contiguous in the output. Chunks have about 2^16 elements: several
// whole matrices, or a tile of a larger one. Work of less than 2^17 elements isn't split.
struct tile_split {
  bool parallel = false;
  size_t batches_per_block = 0;
  size_t tile_rows = 0, tile_cols = 0;
  friend constexpr bool operator==(const tile_split&, const tile_split&) = default;
};

constexpr tile_split split_transpose(size_t batches, size_t rows, size_t cols, bool single_thread) {
  constexpr size_t block_size = 0x10000;
  tile_split split{false, batches, rows, cols};
  if (single_thread || batches * rows * cols < 2 * block_size) return split;
  if (rows * cols < block_size) {
    split.batches_per_block = (block_size - 1) / (rows * cols) + 1;
  } else {
    split.batches_per_block = 1;
    const auto tile_size = [](size_t size, size_t max_chunks) { return (size - 1) / max_chunks / 4 * 4 + 4; };
    for (size_t row_parts = 1, col_parts = 1; split.tile_rows * split.tile_cols > block_size;) {
      if (split.tile_rows > split.tile_cols) split.tile_rows = tile_size(rows, ++row_parts);
      else split.tile_cols = tile_size(cols, ++col_parts);
    }
  }
  split.parallel = split.batches_per_block < batches || split.tile_rows < rows || split.tile_cols < cols;
  return split;
}

// Returns a finer split, for operations that compute each element independently. There are at least 16 chunks, unless
// chunks would have less than 2^12 elements. From `min_parallel_elements` on, several threads are used even if the
// original split has one chunk: data that other cores wrote is read faster by several cores, and stays in the caches of
// the cores that read it next. The split never changes results.
constexpr work_split refine_split(work_split split, size_t run_length) {
  const size_t elements = split.rows * run_length;
  if (split.single_thread || elements == 0 || (!split.parallel && elements < min_parallel_elements)) return split;
  const size_t chunk_size = std::max<size_t>(0x1000, elements / 16);
  split.rows_per_chunk = std::min(split.rows_per_chunk, std::max<size_t>(1, chunk_size / run_length));
  split.columns_per_chunk =
      std::min(split.columns_per_chunk, chunk_length(run_length, (run_length - 1) / chunk_size + 1));
  split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < run_length;
  return split;
}

// The stored plan of an elementwise operation: its loop nest, which inputs are broadcast (have one element per run),
// and how the work is split.
template <size_t N> struct nest_plan {
  loop_nest<N> nest;
  std::array<bool, N> broadcast{};
  work_split split;

  size_t elements() const { return nest.run_count() * nest.run_length; }
  bool is_parallel() const { return refine_split(split, nest.run_length).parallel; }
};

// Calls f(rows, column, count) for each chunk: columns [column, column + count) of a range of rows. Uses at most
// `threads` threads; 0 means no limit.
template <class F> void for_each_chunk(const work_split& split, size_t run_length, size_t threads, F&& f) {
  if (run_length == 0 || split.rows == 0) return;
  if (!split.parallel) return f(range{0, split.rows}, size_t{0}, run_length);
  const size_t chunks_per_run = (run_length - 1) / split.columns_per_chunk + 1;
  const size_t run_chunks = (split.rows - 1) / split.rows_per_chunk + 1;
  parallel_apply(chunks_per_run * run_chunks, threads, [&](size_t chunk, size_t) {
    const size_t first = chunk / chunks_per_run * split.rows_per_chunk;
    const size_t column = chunk % chunks_per_run * split.columns_per_chunk;
    f(range{first, std::min(split.rows, first + split.rows_per_chunk)}, column,
      std::min(split.columns_per_chunk, run_length - column));
  });
}

// Calls f(offsets, count) for each run, or for each part of a run if chunks split runs. Chunks are processed in
// parallel.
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

// Like `parallel_runs`, but with the finer chunks of `refine_split`. For functions that compute each element
// independently.
template <size_t N, class F> void parallel_elementwise(const nest_plan<N>& plan, F&& f, size_t threads = 0) {
  parallel_runs(plan, refine_split(plan.split, plan.nest.run_length), f, threads);
}

}  // namespace velt
