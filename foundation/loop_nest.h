// Loop nests over strided tensors. Code that iterates over tensors of any shape describes its operands as a
// `loop_nest`, simplifies it with the functions below, and visits its runs. A run is a range of contiguous elements
// that the innermost loop processes.
//
//   loop_nest<2> nest;                          // output [2, 3, 4], input read as if transposed
//   nest.add_dimension(2, {12, 4}); nest.add_dimension(3, {4, 8}); nest.add_dimension(4, {1, 1});
//   sort_by_output_stride(nest); merge_dimensions(nest); split_off_run(nest);
//   for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t run_length) { ... });
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <utility>

namespace velt {

// The indices from `begin` to `end` - 1.
struct range {
  size_t begin = 0, end = 0;
  constexpr size_t size() const { return end - begin; }
};

// Splits [0, total) into `chunk_count` chunks whose sizes differ by at most one, and returns the chunk with index
// `chunk`.
constexpr range even_chunk(size_t total, size_t chunk, size_t chunk_count) {
  return {total * chunk / chunk_count, total * (chunk + 1) / chunk_count};
}

// A loop nest over N operands. Operand 0 is the output. Each iteration processes a run of `run_length` contiguous
// elements; a run length of 0 marks an empty nest. Dimension 0 is the innermost loop. Strides are in elements, and may
// be negative, or 0 for a broadcast.
template <size_t N, size_t Capacity = 9> struct loop_nest {
  static constexpr size_t capacity = Capacity;

  size_t run_length = 1;
  size_t rank = 0;
  std::array<size_t, capacity> size{};
  std::array<std::array<ptrdiff_t, capacity>, N> stride{};

  // Adds a dimension as the new outermost loop. `strides` has the stride of each operand.
  constexpr void add_dimension(size_t dimension_size, const std::array<ptrdiff_t, N>& strides) {
    size[rank] = dimension_size;
    for (size_t i = 0; i < N; ++i) stride[i][rank] = strides[i];
    ++rank;
  }

  constexpr void remove_dimension(size_t dimension) {
    for (size_t k = dimension; k + 1 < rank; ++k) {
      size[k] = size[k + 1];
      for (auto& operand_strides : stride) operand_strides[k] = operand_strides[k + 1];
    }
    --rank;
    // Unused elements must be 0, because `operator==` compares them, too.
    size[rank] = 0;
    for (auto& operand_strides : stride) operand_strides[rank] = 0;
  }

  constexpr void swap_dimensions(size_t a, size_t b) {
    std::swap(size[a], size[b]);
    for (auto& operand_strides : stride) std::swap(operand_strides[a], operand_strides[b]);
  }

  // Returns the number of iterations, each of which processes one run of contiguous elements: the product of all sizes,
  // or 0 if the nest is empty.
  constexpr size_t run_count() const {
    size_t n = run_length == 0 ? 0 : 1;
    for (size_t k = 0; k < rank; ++k) n *= size[k];
    return n;
  }

  friend constexpr bool operator==(const loop_nest&, const loop_nest&) = default;
};

// Removes dimensions of size 1. If a dimension has size 0, the nest becomes empty.
template <size_t N, size_t C> constexpr void remove_unit_dimensions(loop_nest<N, C>& nest) {
  for (size_t k = nest.rank; k-- > 0;) {
    if (nest.size[k] == 0) {
      nest = {};
      nest.run_length = 0;
      return;
    }
    if (nest.size[k] == 1) nest.remove_dimension(k);
  }
}

// Sorts the dimensions by ascending output stride. Negative strides come last. Don't replace this exchange sort: it
// isn't stable, and compiled graphs depend on the order in which it leaves dimensions with equal strides.
template <size_t N> constexpr void sort_by_output_stride(loop_nest<N>& nest) {
  const auto output_stride = [&](size_t k) { return static_cast<size_t>(nest.stride[0][k]); };
  for (size_t j = 0; j < nest.rank; ++j)
    for (size_t k = j + 1; k < nest.rank; ++k)
      if (output_stride(k) < output_stride(j)) nest.swap_dimensions(j, k);
}

// Whether a single loop can replace the loops over dimensions k and k + 1: in every operand, stride[k + 1] is
// size[k] * stride[k].
template <size_t N, size_t C> constexpr bool can_merge_with_next(const loop_nest<N, C>& nest, size_t k) {
  for (const auto& operand_strides : nest.stride) {
    const size_t merged_stride = nest.size[k] * static_cast<size_t>(operand_strides[k]);
    if (merged_stride != static_cast<size_t>(operand_strides[k + 1])) return false;
  }
  return true;
}

// Merges all adjacent dimensions for which `can_merge_with_next` is true.
template <size_t N, size_t C> constexpr void merge_dimensions(loop_nest<N, C>& nest) {
  size_t k = 0;
  while (k + 1 < nest.rank) {
    if (!can_merge_with_next(nest, k)) {
      ++k;
      continue;
    }
    nest.size[k + 1] *= nest.size[k];
    for (auto& operand_strides : nest.stride) operand_strides[k + 1] = operand_strides[k];
    nest.remove_dimension(k);
  }
}

// Turns the innermost loop into the run of contiguous elements that each iteration processes at once.
template <size_t N> constexpr void turn_innermost_loop_into_run(loop_nest<N>& nest) {
  nest.run_length *= nest.size[0];
  nest.remove_dimension(0);
}

// Whether the output has stride 1 in the innermost loop, and each input stride 1, or 0 if it is broadcast.
template <size_t N> constexpr bool can_split_off_run(const loop_nest<N>& nest) {
  if (nest.rank == 0 || nest.stride[0][0] != 1) return false;
  for (size_t i = 1; i < N; ++i) {
    const ptrdiff_t input_stride = nest.stride[i][0];
    if (input_stride != 1 && input_stride != 0) return false;
  }
  return true;
}

// Turns the innermost loop into a run of contiguous elements if `can_split_off_run` allows this. Returns which inputs
// are broadcast, that is, have one element for the whole run. If the loop can't become a run, runs still have a single
// element, and all inputs count as broadcast.
template <size_t N> constexpr std::array<bool, N> split_off_run(loop_nest<N>& nest) {
  const bool can_become_run = can_split_off_run(nest);
  std::array<bool, N> is_broadcast{};
  for (size_t i = 1; i < N; ++i) is_broadcast[i] = !can_become_run || nest.stride[i][0] == 0;
  if (can_become_run) turn_innermost_loop_into_run(nest);
  return is_broadcast;
}

// Turns the innermost loop into a run of contiguous elements if all operands have stride 1 there. Unlike
// `split_off_run`, this makes no runs in which an input repeats an element.
template <size_t N> constexpr void split_off_contiguous_run(loop_nest<N>& nest) {
  if (nest.rank == 0) return;
  for (const auto& operand_strides : nest.stride)
    if (operand_strides[0] != 1) return;
  turn_innermost_loop_into_run(nest);
}

// Whether dimension k continues the run of contiguous elements in every operand.
template <size_t N> constexpr bool continues_run(const loop_nest<N>& nest, size_t k) {
  for (const auto& operand_strides : nest.stride)
    if (operand_strides[k] != static_cast<ptrdiff_t>(nest.run_length)) return false;
  return true;
}

// Merges loops into the run, the range of `run_length` contiguous elements that each iteration processes. A dimension
// is merged if its stride in every operand is the current run length, even if it isn't the innermost one. The other
// dimensions keep their order. If a dimension has size 0, the nest becomes empty.
//
// For example, runs of 4 elements in a loop with size 3 and stride 4 become runs of 12 elements.
template <size_t N> constexpr void merge_into_run(loop_nest<N>& nest) {
  // If a dimension has size 0, this removes all dimensions, and sets the run length to 0.
  remove_unit_dimensions(nest);
  // A merged dimension makes the run longer, so a dimension that was skipped before may continue it now. An empty nest,
  // whose run length is 0, has nothing to merge.
  bool can_merge_more = nest.run_length != 0;
  while (can_merge_more) {
    can_merge_more = false;
    size_t k = 0;
    while (k < nest.rank) {
      if (!continues_run(nest, k)) {
        ++k;
        continue;
      }
      nest.run_length *= nest.size[k];
      nest.remove_dimension(k);
      can_merge_more = true;
    }
  }
}

template <size_t N, size_t C> constexpr range all_runs(const loop_nest<N, C>& nest) { return {0, nest.run_count()}; }

// Moves from one run of contiguous elements to the next one, in the order of the loops. `index` has the run's index in
// each dimension, and `offset` its offset in each operand. There must be a next run. With the sizes [2, 3], the indices
// are 00, 10, 01, 11, 02, 12, because dimension 0 is the innermost loop.
template <size_t N, size_t C>
[[gnu::always_inline]] constexpr void advance_to_next_run(const loop_nest<N, C>& nest, std::array<size_t, C>& index,
                                                          std::array<ptrdiff_t, N>& offset) {
  for (size_t k = 0;; ++k) {
    ++index[k];
    if (index[k] < nest.size[k]) {
      for (size_t i = 0; i < N; ++i) offset[i] += nest.stride[i][k];
      return;
    }
    // The loop over dimension k begins again, and the next outer loop advances.
    index[k] = 0;
    for (size_t i = 0; i < N; ++i) offset[i] -= static_cast<ptrdiff_t>(nest.size[k] - 1) * nest.stride[i][k];
  }
}

// Calls process_run(offsets, run_length) for each run whose index is in [runs.begin, runs.end). A run is a range of
// `run_length` contiguous elements, and the loops of the nest lead from one run to the next. Runs are numbered in the
// order of the loops, with dimension 0 as the innermost loop. offsets[i] is the offset of the run in operand i, in
// elements.
template <size_t N, size_t C, class F>
constexpr void for_each_run(const loop_nest<N, C>& nest, range runs, F&& process_run) {
  if (runs.begin >= runs.end) return;
  std::array<size_t, C> index{};
  std::array<ptrdiff_t, N> offset{};
  // Find the index of the first run in each dimension, and its offset in each operand.
  size_t remaining_index = runs.begin;
  for (size_t k = 0; k < nest.rank; ++k) {
    index[k] = remaining_index % nest.size[k];
    remaining_index /= nest.size[k];
    for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(index[k]) * nest.stride[i][k];
  }
  size_t run = runs.begin;
  while (true) {
    process_run(std::as_const(offset), nest.run_length);
    ++run;
    if (run == runs.end) return;
    advance_to_next_run(nest, index, offset);
  }
}

// Processes the runs (ranges of contiguous elements) with the indices [runs.begin, runs.end), like `for_each_run`, but
// leaves the innermost loop to `process_loop`. Each call process_loop(offsets, run_count) has to process `run_count`
// successive runs along dimension 0. Run k of them begins at offsets[i] + k * nest.stride[i][0] in operand i.
//
// For example, if dimension 0 has size 10, the runs 7 to 24 need three calls, with 3, 10 and 5 runs. Here `runs` is {7,
// 25}.
template <size_t N, class F>
constexpr void for_each_inner_loop(const loop_nest<N>& nest, range runs, F&& process_loop) {
  if (runs.begin >= runs.end) return;
  const size_t runs_per_loop = nest.rank == 0 ? 1 : nest.size[0];
  loop_nest<N> outer_loops = nest;
  if (nest.rank != 0) outer_loops.remove_dimension(0);
  const range loops{runs.begin / runs_per_loop, (runs.end - 1) / runs_per_loop + 1};
  size_t first_iteration = runs.begin % runs_per_loop;       // 0 for all loops except the first one
  size_t remaining_runs = runs.size();
  for_each_run(outer_loops, loops, [&](std::array<ptrdiff_t, N> offset, size_t) {
    const size_t run_count = std::min(remaining_runs, runs_per_loop - first_iteration);
    for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(first_iteration) * nest.stride[i][0];
    process_loop(std::as_const(offset), run_count);
    remaining_runs -= run_count;
    first_iteration = 0;
  });
}

}  // namespace velt
