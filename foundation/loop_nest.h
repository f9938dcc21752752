// Loop nests over strided tensors. All code that iterates over tensors of any shape describes its operands as a
// `loop_nest`, simplifies it with the functions below, and visits its runs. A run is a sequence of contiguous elements
// that one innermost call processes.
//
//   loop_nest<2> nest;                          // output [2, 3, 4], input read as if transposed
//   nest.add(2, {12, 4}); nest.add(3, {4, 8}); nest.add(4, {1, 1});
//   sort_by_output(nest); merge(nest); split_off_run(nest);
//   for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t run) { ... });
#pragma once

#include <array>
#include <cstddef>
#include <utility>

namespace velt {

struct range { size_t begin = 0, end = 0; };

// Returns chunk i of [0, all), which is split into n chunks whose sizes differ by one at the most.
constexpr range even_chunk(size_t all, size_t i, size_t n) { return {all * i / n, all * (i + 1) / n}; }

// A loop nest over N operands, of which operand 0 is the output. Strides are in elements. They may be negative, or 0
// for a broadcast. Dimension 0 is the innermost loop. It iterates over runs of `run_length` elements; a run length of 0
// marks an empty nest.
template <size_t N, size_t Capacity = 9> struct loop_nest {
  static constexpr size_t capacity = Capacity;

  size_t run_length = 1;
  size_t rank = 0;
  std::array<size_t, capacity> size{};
  std::array<std::array<ptrdiff_t, capacity>, N> stride{};

  // Adds a dimension as the new outermost loop.
  constexpr void add(size_t n, const std::array<ptrdiff_t, N>& strides) {
    size[rank] = n;
    for (size_t i = 0; i < N; ++i) stride[i][rank] = strides[i];
    ++rank;
  }

  constexpr void remove(size_t k) {
    for (; k + 1 < rank; ++k) {
      size[k] = size[k + 1];
      for (auto& s : stride) s[k] = s[k + 1];
    }
    --rank;
    size[rank] = 0;
    for (auto& s : stride) s[rank] = 0;
  }

  // Returns the number of runs, which is that of all iterations.
  constexpr size_t run_count() const {
    size_t n = run_length == 0 ? 0 : 1;
    for (size_t k = 0; k < rank; ++k) n *= size[k];
    return n;
  }

  friend constexpr bool operator==(const loop_nest&, const loop_nest&) = default;
};

// Removes dimensions of size 1. If a dimension has size 0, the nest becomes empty.
template <size_t N, size_t C> constexpr void drop_units(loop_nest<N, C>& nest) {
  for (size_t k = nest.rank; k-- > 0;) {
    if (nest.size[k] == 0) { nest = {}; nest.run_length = 0; return; }
    if (nest.size[k] == 1) nest.remove(k);
  }
}

// Sorts the dimensions by ascending output stride. Keep this exchange sort as it is: it isn't stable, and stored
// records depend on the order that it gives to equal strides.
template <size_t N> constexpr void sort_by_output(loop_nest<N>& nest) {
  for (size_t j = 0; j < nest.rank; ++j)
    for (size_t k = j + 1; k < nest.rank; ++k)
      if (static_cast<size_t>(nest.stride[0][k]) < static_cast<size_t>(nest.stride[0][j])) {
        std::swap(nest.size[j], nest.size[k]);
        for (auto& s : nest.stride) std::swap(s[j], s[k]);
      }
}

// Merges adjacent dimensions that are contiguous to each other in every operand: stride[k + 1] is size[k] * stride[k].
template <size_t N, size_t C> constexpr void merge(loop_nest<N, C>& nest) {
  const auto continues = [&](size_t j) {
    for (const auto& s : nest.stride)
      if (nest.size[j] * static_cast<size_t>(s[j]) != static_cast<size_t>(s[j + 1])) return false;
    return true;
  };
  for (size_t j = 0; j + 1 < nest.rank;) {
    if (!continues(j)) { ++j; continue; }
    nest.size[j + 1] *= nest.size[j];
    for (auto& s : nest.stride) s[j + 1] = s[j];
    nest.remove(j);
  }
}

// Makes the innermost dimension the run if the output has stride 1 there and each input has stride 1 or, with
// `allow_fixed`, stride 0. Returns which inputs are broadcast, that is, supply one element for the whole run. If the
// dimension can't become the run, runs have one element, and all inputs count as broadcast.
template <size_t N> constexpr std::array<bool, N> split_off_run(loop_nest<N>& nest, bool allow_fixed = true) {
  std::array<bool, N> fixed{};
  bool found = nest.rank > 0 && nest.stride[0][0] == 1;
  for (size_t i = 1; i < N && found; ++i) {
    fixed[i] = nest.stride[i][0] == 0;
    found = nest.stride[i][0] == 1 || (fixed[i] && allow_fixed);
  }
  if (found) {
    nest.run_length *= nest.size[0];
    nest.remove(0);
  } else {
    for (size_t i = 1; i < N; ++i) fixed[i] = true;
  }
  return fixed;
}

// Merges dimensions from any position into the run, as long as every operand is contiguous there: its stride is the
// length of the run so far. The other dimensions keep their order. If a dimension has size 0, the nest becomes empty.
template <size_t N> constexpr void merge_into_run(loop_nest<N>& nest) {
  drop_units(nest);
  const auto continues = [&](size_t k) {
    for (const auto& s : nest.stride)
      if (s[k] != static_cast<ptrdiff_t>(nest.run_length)) return false;
    return true;
  };
  for (bool changed = nest.run_length != 0; changed;) {
    changed = false;
    for (size_t k = 0; k < nest.rank;) {
      if (!continues(k)) { ++k; continue; }
      nest.run_length *= nest.size[k];
      nest.remove(k);
      changed = true;
    }
  }
}

template <size_t N, size_t C> constexpr range all_runs(const loop_nest<N, C>& nest) { return {0, nest.run_count()}; }

// Calls f(offsets, run_length) for each run whose number is in `runs`. Runs are numbered in the order of the loops,
// with dimension 0 as the innermost one. `offsets` has the offset of the run in each operand, in elements. An empty
// range calls nothing.
template <size_t N, size_t C, class F> constexpr void for_each_run(const loop_nest<N, C>& nest, range runs, F&& f) {
  if (runs.begin >= runs.end) return;
  std::array<size_t, C> index{};
  std::array<ptrdiff_t, N> offset{};
  size_t rest = runs.begin;
  for (size_t k = 0; k < nest.rank; ++k) {
    index[k] = rest % nest.size[k];
    rest /= nest.size[k];
    for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(index[k]) * nest.stride[i][k];
  }
  for (size_t row = runs.begin;;) {
    f(std::as_const(offset), nest.run_length);
    if (++row == runs.end) return;
    for (size_t k = 0;; ++k) {
      if (++index[k] < nest.size[k]) {
        for (size_t i = 0; i < N; ++i) offset[i] += nest.stride[i][k];
        break;
      }
      index[k] = 0;
      for (size_t i = 0; i < N; ++i) offset[i] -= static_cast<ptrdiff_t>(nest.size[k] - 1) * nest.stride[i][k];
    }
  }
}

// Calls f(offsets, count) for `count` successive runs along dimension 0, so that f contains the innermost loop: in
// operand i, run k begins k * nest.stride[i][0] elements after the first one. `runs` is the same as for `for_each_run`.
template <size_t N, class F> constexpr void for_each_inner_loop(const loop_nest<N>& nest, range runs, F&& f) {
  if (runs.begin >= runs.end) return;
  const size_t length = nest.rank == 0 ? 1 : nest.size[0];
  loop_nest<N> lines = nest;
  if (nest.rank != 0) lines.remove(0);
  size_t row = runs.begin - runs.begin % length;
  for_each_run(lines, {runs.begin / length, (runs.end - 1) / length + 1}, [&](std::array<ptrdiff_t, N> offset, size_t) {
    const size_t first = row < runs.begin ? runs.begin - row : 0,
                 last = runs.end - row < length ? runs.end - row : length;
    for (size_t i = 0; i < N; ++i) offset[i] += static_cast<ptrdiff_t>(first) * nest.stride[i][0];
    f(std::as_const(offset), last - first);
    row += length;
  });
}

}  // namespace velt
