// Parallel loops over tensors with short runs. A kernel processes a whole inner loop of runs in one call, because a
// call for each run would take longer than the run itself.
#pragma once

#include "foundation/work_split.h"

#include <algorithm>

namespace velt {

// Returns the dimension that should be the innermost loop if runs have a single element: the first dimension with at
// least 8 elements, since its elements are closest in memory, or the longest dimension if all are shorter.
template <size_t N> size_t find_inner_dimension(const loop_nest<N>& nest) {
  constexpr size_t min_inner_size = 8;
  const auto first = nest.size.begin(), end = first + nest.rank,
             found = std::find_if(first, end, [](size_t size) { return size >= min_inner_size; });
  return static_cast<size_t>((found == end ? std::max_element(first, end) : found) - first);
}

// Calls f(offsets, strides, count, run_count) on several threads, until all elements are processed. Each call covers
// `run_count` runs along dimension 0, or the parts of these runs that belong to a chunk. A run has `count` elements. In
// operand i, the first run begins at offsets[i], and successive runs are strides[i] elements apart. Chunks are the same
// as in `parallel_elementwise`.
template <size_t N, class F> void parallel_inner_loops(const nest_plan<N>& plan, F&& f, size_t threads = 0) {
  const loop_nest<N>& nest = plan.nest;
  std::array<ptrdiff_t, N> strides{};
  for (size_t i = 0; i < N && nest.rank != 0; ++i) strides[i] = nest.stride[i][0];
  for_each_chunk(refine_split(plan.split, nest.run_length), nest.run_length, threads,
                 [&](range run_range, size_t column, size_t count) {
                   for_each_inner_loop(nest, run_range, [&](std::array<ptrdiff_t, N> offsets, size_t run_count) {
                     for (size_t i = 0; i < N; ++i)
                       if (!plan.broadcast[i]) offsets[i] += static_cast<ptrdiff_t>(column);
                     f(std::as_const(offsets), strides, count, run_count);
                   });
                 });
}

}  // namespace velt
