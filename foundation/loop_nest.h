// The one odometer. Whatever walks tensors of any shape describes its operands as a loop nest, brings it
// into the form it wants with the steps below, and visits the contiguous runs.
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

// Share i of n that differ by one at the most.
constexpr range even_chunk(size_t all, size_t i, size_t n) { return {all * i / n, all * (i + 1) / n}; }

// N operands; operand 0 is the output. Strides count elements and may be negative or 0. Dimensions are
// listed fastest first; an innermost call covers `run` elements, and 0 means there is nothing to do.
template <size_t N, size_t Capacity = 9> struct loop_nest {
  static constexpr size_t capacity = Capacity;

  size_t run_length = 1;
  size_t rank = 0;
  std::array<size_t, capacity> size{};
  std::array<std::array<ptrdiff_t, capacity>, N> stride{};

  // Adds a dimension outside of those already there.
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

  // The number of runs.
  constexpr size_t run_count() const {
    size_t n = run_length == 0 ? 0 : 1;
    for (size_t k = 0; k < rank; ++k) n *= size[k];
    return n;
  }

  friend constexpr bool operator==(const loop_nest&, const loop_nest&) = default;
};

// Drops dimensions of size 1; a dimension of size 0 leaves an empty nest.
template <size_t N, size_t C> constexpr void drop_units(loop_nest<N, C>& nest) {
  for (size_t k = nest.rank; k-- > 0;) {
    if (nest.size[k] == 0) { nest = {}; nest.run_length = 0; return; }
    if (nest.size[k] == 1) nest.remove(k);
  }
}

// Orders dimensions by ascending output stride. The exchange sort is not stable, and its order of equal
// strides stands in stored records: keep it as it is.
template <size_t N> constexpr void sort_by_output(loop_nest<N>& nest) {
  for (size_t j = 0; j < nest.rank; ++j)
    for (size_t k = j + 1; k < nest.rank; ++k)
      if (static_cast<size_t>(nest.stride[0][k]) < static_cast<size_t>(nest.stride[0][j])) {
        std::swap(nest.size[j], nest.size[k]);
        for (auto& s : nest.stride) std::swap(s[j], s[k]);
      }
}

// Joins neighbours that every operand walks as one dimension.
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

// Makes the innermost dimension the run when the output has stride 1 there and every input has stride 1,
// or 0 (one element for the whole run; only where `allow_fixed`). Answers which operands stand still
// during a run; with a run of one element, all inputs do.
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

// Takes dimensions into the run from any position, as long as every operand continues its run there; the
// others keep their order. A size of 0 leaves an empty nest.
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

// Calls f(offsets, run) for each run numbered in `runs`, dimension 0 fastest; `offsets` holds one element
// offset per operand. An empty range calls nothing.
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

// The same with one call f(offsets, count) for `count` neighbouring runs along dimension 0.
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
