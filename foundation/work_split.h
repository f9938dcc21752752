// Splits loops over tensors into chunks for threads. Each function split_...() is for one kind of operation. They
// return a `work_split`, which `parallel_runs` executes, or a `tile_split` for transposes. Compiled graphs contain such
// splits.
#pragma once

#include "foundation/loop_nest.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {

// Splits a range into successive ranges of `subrange_length` elements, and calls process_subrange(range) for each. The
// last one may be shorter.
template <class F> void for_each_subrange(range elements, size_t subrange_length, F&& process_subrange) {
  for (size_t begin = elements.begin; begin < elements.end; begin += subrange_length)
    process_subrange(range{begin, std::min(elements.end, begin + subrange_length)});
}

// Describes how a loop nest is split into chunks that threads process independently. A chunk has `runs_per_chunk`
// successive runs of contiguous elements. Long runs are split, too: then a chunk only has `run_chunk_length` elements
// of each run.
struct work_split {
  bool parallel = false;
  size_t run_count = 0;
  size_t runs_per_chunk = 0;
  size_t run_chunk_length = 0;
  bool single_thread = false;            // whether the caller allows only one thread
  friend constexpr bool operator==(const work_split&, const work_split&) = default;
};

// Returns the estimated time for processing equal chunks, in units of half a chunk. With several threads, half a chunk
// is added, because a thread may be interrupted or share its core, and then all threads wait for its last chunk. This
// makes more than one chunk per thread the better choice in most cases.
constexpr size_t estimate_time_of_chunks(size_t chunk_count, size_t thread_count) {
  const size_t chunks_per_thread = (chunk_count - 1) / thread_count + 1;
  const size_t delay = thread_count > 1 ? 1 : 0;
  return chunks_per_thread * 2 + delay;
}

constexpr work_split make_single_chunk(size_t run_count, size_t run_length) {
  return {.run_count = run_count, .runs_per_chunk = run_count, .run_chunk_length = run_length};
}

constexpr bool has_several_chunks(const work_split& split, size_t run_length) {
  return split.runs_per_chunk < split.run_count || split.run_chunk_length < run_length;
}

// `equal_chunk_length` returns the length of chunks that split a length into `chunk_count` equal parts, and
// `count_chunks` the number of chunks that a length consists of. The last chunk may be shorter. The length must not be
// 0.
constexpr size_t equal_chunk_length(size_t total_length, size_t chunk_count) {
  return (total_length - 1) / chunk_count + 1;
}
constexpr size_t count_chunks(size_t total_length, size_t chunk_length) {
  return (total_length - 1) / chunk_length + 1;
}

// The functions split_...() take a description of the work: `run_count` runs of `run_length` contiguous elements.
// `single_thread` is set if the caller allows only one thread.

struct elementwise_work {
  size_t run_count = 1, run_length = 1;
  bool is_transcendental = false, single_thread = false;
};
// Splits an elementwise operation into chunks for threads, of about 2^20 elements, or 2^16 for transcendental functions
// such as exp. The data consists of `run_count` runs of `run_length` contiguous elements. Long runs are split, and
// short ones are combined: a chunk has `runs_per_chunk` whole runs.
constexpr work_split split_elementwise_work(const elementwise_work& work) {
  const auto [run_count, run_length, is_transcendental, single_thread] = work;
  work_split split = make_single_chunk(run_count, run_length);
  split.single_thread = single_thread;
  if (single_thread) return split;
  const size_t max_chunk_size = size_t{1} << (is_transcendental ? 16 : 20);
  const size_t total_elements = run_length * run_count;
  if (run_length >= max_chunk_size) {
    split.parallel = true;
    split.run_chunk_length = equal_chunk_length(run_length, count_chunks(run_length, max_chunk_size));
  } else if (total_elements > max_chunk_size) {
    split.parallel = true;
    split.runs_per_chunk = equal_chunk_length(run_count, count_chunks(total_elements, max_chunk_size));
  }
  return split;
}

// Returns a chunk length that splits a run of contiguous elements into at most `max_chunks` chunks. The length is a
// multiple of 16 elements. If possible, the last chunk also has at least 16 elements, because single elements may take
// a slower code path with other rounding.
constexpr size_t chunk_length(size_t run_length, size_t max_chunks) {
  constexpr size_t granularity = 16;
  size_t length = ((run_length - 1) / max_chunks / granularity + 1) * granularity;
  while (length < run_length) {
    const size_t last_chunk_length = run_length % length;
    const bool is_last_chunk_too_short = last_chunk_length != 0 && last_chunk_length < granularity;
    if (!is_last_chunk_too_short) break;
    length += granularity;
  }
  return std::min(length, run_length);
}

// The runs of contiguous elements that a classic layer processes, in groups. One thread processes the runs of a group
// in order. If `can_split_runs` is set and there are fewer groups than threads, runs may be split at multiples of 16
// elements.
struct grouped_runs {
  size_t group_count = 1, runs_per_group = 1, run_length = 1;
  bool can_split_runs = false, is_transcendental = false;
};
// Splits the work of a classic layer (a layer that runs without a graph) into one chunk per thread. The work consists
// of groups of runs, and a run is a range of contiguous elements. A group is processed by one thread, unless its runs
// may be split, and there are fewer groups than threads. Work of less than 2^20 elements, or 2^16 for transcendental
// functions, isn't split.
constexpr work_split split_filter_work(const grouped_runs& work, size_t thread_count) {
  work_split split = make_single_chunk(work.group_count * work.runs_per_group, work.run_length);
  const size_t min_parallel_size = size_t{1} << (work.is_transcendental ? 16 : 20);
  if (thread_count < 2 || split.run_count * work.run_length < min_parallel_size) return split;
  split.runs_per_chunk = equal_chunk_length(work.group_count, thread_count) * work.runs_per_group;
  if (work.can_split_runs && work.group_count < thread_count) {
    size_t max_chunks_per_run = thread_count / work.group_count;
    // Reading few contiguous elements of many runs is slow. So if groups have several runs, chunks of cheap functions
    // have at least 2048 elements of each run.
    constexpr size_t min_chunk_length = 2048;
    if (work.runs_per_group > 1 && !work.is_transcendental)
      max_chunks_per_run = std::min(max_chunks_per_run, std::max<size_t>(1, work.run_length / min_chunk_length));
    split.run_chunk_length = chunk_length(work.run_length, max_chunks_per_run);
  }
  split.parallel = has_several_chunks(split, work.run_length);
  return split;
}

struct copied_runs {
  size_t run_count = 1, run_length = 1;
  bool single_thread = false;
};
// Splits copies and type conversions into chunks of 2^14 elements, or 2^18 if more than 256 elements are contiguous.
// The data consists of `run_count` runs of `run_length` contiguous elements. A chunk has several whole runs, or a part
// of a single long run. Work of less than two chunks isn't split.
constexpr work_split split_copy(const copied_runs& runs) {
  const auto [run_count, run_length, single_thread] = runs;
  work_split split = make_single_chunk(run_count, run_length);
  const size_t chunk_size = size_t{1} << (run_length > 256 ? 18 : 14);
  if (single_thread || run_count * run_length < 2 * chunk_size) return split;
  if (run_length < chunk_size) {
    split.runs_per_chunk = count_chunks(chunk_size, run_length);
  } else {
    const size_t chunks_per_run = (run_length + chunk_size / 2) / chunk_size;       // rounded to nearest
    split.runs_per_chunk = 1;
    split.run_chunk_length = equal_chunk_length(run_length, chunks_per_run);
  }
  split.parallel = has_several_chunks(split, run_length);
  return split;
}

// The minimum number of elements for which several threads are faster than one, even for cheap operations.
inline constexpr size_t min_parallel_elements = size_t{1} << 15;

// Independent groups of `group_size` elements. The runs consist of contiguous groups instead of elements.
struct group_runs {
  size_t run_count = 1, run_length = 1, group_size = 1;
  bool single_thread = false;
};
// Splits a reduction into chunks for threads. A group consists of `group_size` elements that are reduced to one result.
// There are `run_count` runs of `run_length` groups each, and successive groups of a run are contiguous in memory.
// Chunks have about 2^12 to 2^16 elements. Runs are only split into chunks of at least 256 groups, since short
// contiguous accesses are slow.
constexpr work_split split_groups(const group_runs& groups) {
  const auto [run_count, run_length, group_size, single_thread] = groups;
  constexpr size_t min_chunk_size = size_t{1} << 12, max_chunk_size = size_t{1} << 16, min_groups_per_chunk = 256;
  work_split split = make_single_chunk(run_count, run_length);
  const size_t elements_per_run = run_length * group_size;
  const size_t total_elements = run_count * elements_per_run;
  if (single_thread || total_elements < min_parallel_elements) return split;
  const size_t chunk_size = std::clamp(total_elements / 16, min_chunk_size, max_chunk_size);
  if (elements_per_run < chunk_size) {
    split.runs_per_chunk = count_chunks(chunk_size, elements_per_run);
  } else {
    split.runs_per_chunk = 1;
    const size_t max_chunks_per_run =
        std::clamp<size_t>(run_length / min_groups_per_chunk, 1, elements_per_run / chunk_size);
    split.run_chunk_length = chunk_length(run_length, max_chunks_per_run);
  }
  split.parallel = has_several_chunks(split, run_length);
  return split;
}

// The chunks of a batch of matrix transposes: several whole matrices, or a tile of a larger one.
struct tile_split {
  bool parallel = false;
  size_t batches_per_block = 0;
  size_t tile_rows = 0, tile_cols = 0;
  friend constexpr bool operator==(const tile_split&, const tile_split&) = default;
};

// Returns the length of `tile_count` tiles along a dimension, rounded up to a multiple of 4.
constexpr size_t equal_tile_length(size_t dimension_size, size_t tile_count) {
  constexpr size_t granularity = 4;
  return ((dimension_size - 1) / tile_count / granularity + 1) * granularity;
}

// `rows` is the size of the dimension that is contiguous in the source, and `cols` that of the dimension that is
// contiguous in the output.
struct transposed_batch {
  size_t matrix_count = 1, rows = 1, cols = 1;
  bool single_thread = false;
};
// Splits a batch of matrix transposes into chunks of about 2^16 elements. Small matrices are combined: a chunk has
// `batches_per_block` whole matrices. Large matrices are cut into tiles of `tile_rows` by `tile_cols` elements. Work of
// less than 2^17 elements isn't split.
constexpr tile_split split_transpose(const transposed_batch& batch) {
  const auto [matrix_count, rows, cols, single_thread] = batch;
  constexpr size_t chunk_size = size_t{1} << 16;
  tile_split split{.batches_per_block = matrix_count, .tile_rows = rows, .tile_cols = cols};
  const size_t matrix_size = rows * cols;
  if (single_thread || matrix_count * matrix_size < 2 * chunk_size) return split;
  if (matrix_size < chunk_size) {
    split.batches_per_block = count_chunks(chunk_size, matrix_size);
  } else {
    split.batches_per_block = 1;
    // Split the longer side of the tile into one part more, until the tile is small enough.
    size_t row_tiles = 1, column_tiles = 1;
    while (split.tile_rows * split.tile_cols > chunk_size) {
      if (split.tile_rows > split.tile_cols) {
        ++row_tiles;
        split.tile_rows = equal_tile_length(rows, row_tiles);
      } else {
        ++column_tiles;
        split.tile_cols = equal_tile_length(cols, column_tiles);
      }
    }
  }
  split.parallel = split.batches_per_block < matrix_count || split.tile_rows < rows || split.tile_cols < cols;
  return split;
}

// Splits the work into smaller chunks than `split`, for operations that compute each element independently. A run is a
// range of `run_length` contiguous elements. There are at least 16 chunks, unless chunks would have less than 2^12
// elements.
//
// From `min_parallel_elements` on, several threads are used even if the original split has one chunk: several cores
// read data faster that other cores wrote, and the results stay in the caches of the cores that read them next. The
// split never changes results.
constexpr work_split refine_split(work_split split, size_t run_length) {
  constexpr size_t min_chunk_size = size_t{1} << 12, min_chunk_count = 16;
  const size_t total_elements = split.run_count * run_length;
  if (split.single_thread || total_elements == 0) return split;
  if (!split.parallel && total_elements < min_parallel_elements) return split;
  const size_t chunk_size = std::max(min_chunk_size, total_elements / min_chunk_count);
  const size_t runs_per_chunk = std::max<size_t>(1, chunk_size / run_length);
  split.runs_per_chunk = std::min(split.runs_per_chunk, runs_per_chunk);
  const size_t run_chunk_length = chunk_length(run_length, count_chunks(run_length, chunk_size));
  split.run_chunk_length = std::min(split.run_chunk_length, run_chunk_length);
  split.parallel = has_several_chunks(split, run_length);
  return split;
}

// The plan of an elementwise operation, which compiled graphs contain: its loop nest, which inputs are broadcast (have
// one element per run), and how the work is split.
template <size_t N> struct nest_plan {
  loop_nest<N> nest;
  std::array<bool, N> is_broadcast{};
  work_split split;

  size_t element_count() const { return nest.run_count() * nest.run_length; }
  bool is_parallel() const { return refine_split(split, nest.run_length).parallel; }
};

// Calls process_chunk(runs, run_offset, count) for each chunk of the work, on several threads. The data consists of
// `split.run_count` runs of `run_length` contiguous elements. A chunk has `count` elements of each run in the range
// `runs`, beginning with element `run_offset` of the run. Uses at most `max_threads` threads; 0 means no limit.
//
// For example, 4 runs of 100 elements with runs_per_chunk = 2 and run_chunk_length = 50 make 4 chunks: two parts of
// runs 0 and 1, then two parts of runs 2 and 3.
template <class F>
void for_each_chunk(const work_split& split, size_t run_length, size_t max_threads, F&& process_chunk) {
  if (run_length == 0 || split.run_count == 0) return;
  if (!split.parallel) return process_chunk(range{0, split.run_count}, size_t{0}, run_length);
  const size_t chunks_per_run = count_chunks(run_length, split.run_chunk_length);
  const size_t chunks_of_runs = count_chunks(split.run_count, split.runs_per_chunk);
  parallel_apply(chunks_per_run * chunks_of_runs, max_threads, [&](size_t chunk, size_t) {
    // Chunks are numbered along the runs first.
    const size_t first_run = chunk / chunks_per_run * split.runs_per_chunk;
    const size_t end_run = std::min(split.run_count, first_run + split.runs_per_chunk);
    const size_t run_offset = chunk % chunks_per_run * split.run_chunk_length;
    const size_t count = std::min(split.run_chunk_length, run_length - run_offset);
    process_chunk(range{first_run, end_run}, run_offset, count);
  });
}

// Calls process_runs(range) for each chunk of the work, on up to `max_threads` threads (0: no limit). Unlike those of
// `for_each_chunk`, the chunks consist of whole runs, even if `split` divides runs.
template <class F> void for_each_chunk_of_runs(const work_split& split, F&& process_runs, size_t max_threads = 0) {
  const bool has_empty_runs = split.run_chunk_length == 0;
  if (has_empty_runs || split.run_count == 0) return;
  if (!split.parallel) return process_runs(range{0, split.run_count});
  parallel_apply(count_chunks(split.run_count, split.runs_per_chunk), max_threads, [&](size_t chunk, size_t) {
    const size_t first_run = chunk * split.runs_per_chunk;
    process_runs(range{first_run, std::min(split.run_count, first_run + split.runs_per_chunk)});
  });
}

// Processes a loop nest on several threads. Calls process_run(offsets, count) for each run of contiguous elements, or
// for each part of a run if chunks split runs. offsets[i] is the offset of the elements in operand i, and `count` their
// number.
template <size_t N, class F>
void parallel_runs(const nest_plan<N>& plan, const work_split& split, F&& process_run, size_t max_threads = 0) {
  for_each_chunk(split, plan.nest.run_length, max_threads, [&](range runs, size_t run_offset, size_t run_length) {
    for_each_run(plan.nest, runs, [&](std::array<ptrdiff_t, N> offset, size_t) {
      for (size_t i = 0; i < N; ++i)
        if (!plan.is_broadcast[i]) offset[i] += static_cast<ptrdiff_t>(run_offset);
      process_run(std::as_const(offset), run_length);
    });
  });
}
template <size_t N, class F> void parallel_runs(const nest_plan<N>& plan, F&& process_run, size_t max_threads = 0) {
  parallel_runs(plan, plan.split, process_run, max_threads);
}

// Processes a loop nest like `parallel_runs`, but with the finer chunks of `refine_split`. `process_run` must compute
// each element independently.
template <size_t N, class F>
void parallel_elementwise(const nest_plan<N>& plan, F&& process_run, size_t max_threads = 0) {
  parallel_runs(plan, refine_split(plan.split, plan.nest.run_length), process_run, max_threads);
}

}  // namespace velt
