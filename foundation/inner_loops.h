// Loop nests with short runs. A call for each run would take longer than the run itself, so that kernels get whole
// inner loops.
#pragma once

#include "foundation/work_split.h"

#include <algorithm>

namespace velt {

// Returns the dimension that is best as the innermost loop if runs have one element: the first one that isn't short,
// since its elements are closest in memory, or else the longest.
template <size_t N> size_t find_inner_dimension(const loop_nest<N>& nest) {
  constexpr size_t is_short = 8;
  const auto first = nest.size.begin(), end = first + nest.rank,
             found = std::find_if(first, end, [](size_t size) { return size >= is_short; });
  return static_cast<size_t>((found == end ? std::max_element(first, end) : found) - first);
}

// Like `parallel_elementwise`, but calls f(offsets, steps, n, runs) for `runs` successive runs along dimension 0, or
// for the parts of them that belong to a chunk. Each has n elements. The first begins at `offsets`, and each further
// one `steps` elements after the one before.
template <size_t N, class F> void parallel_inner_loops(const nest_plan<N>& plan, F&& f, size_t threads = 0) {
  const loop_nest<N>& nest = plan.nest;
  std::array<ptrdiff_t, N> steps{};
  for (size_t i = 0; i < N && nest.rank != 0; ++i) steps[i] = nest.stride[i][0];
  for_each_chunk(refined(plan.split, nest.run_length), nest.run_length, threads, [&](range rows, size_t at, size_t n) {
    for_each_inner_loop(nest, rows, [&](std::array<ptrdiff_t, N> offsets, size_t runs) {
      for (size_t i = 0; i < N; ++i)
        if (!plan.broadcast[i]) offsets[i] += static_cast<ptrdiff_t>(at);
      f(std::as_const(offsets), steps, n, runs);
    });
  });
}

}  // namespace velt
