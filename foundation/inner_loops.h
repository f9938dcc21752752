// Parallel loops over tensors in which only few elements are contiguous. A kernel processes many of these short runs in
// one call, because a call for each run would take longer than the run itself.
#pragma once

#include "foundation/work_split.h"

#include <algorithm>

namespace velt {

// Returns the dimension that should be the innermost loop if no elements are contiguous in all operands: the first
// dimension with at least 8 elements, since its elements are closest in memory, or the longest dimension if all
// dimensions are shorter.
template <size_t N> size_t find_inner_dimension(const loop_nest<N>& nest) {
  constexpr size_t min_inner_size = 8;
  for (size_t k = 0; k < nest.rank; ++k)
    if (nest.size[k] >= min_inner_size) return k;
  const auto sizes_begin = nest.size.begin();
  return static_cast<size_t>(std::max_element(sizes_begin, sizes_begin + nest.rank) - sizes_begin);
}

// Processes an elementwise operation on several threads. `plan.nest` describes the operands as runs of contiguous
// elements: loops over all other dimensions lead from one run to the next. Instead of one call per run, each call
// process_loop(offsets, strides, run_length, run_count) gets `run_count` runs of `run_length` elements along the
// innermost loop, dimension 0. In operand i, the first run begins at offsets[i], and successive runs begin strides[i]
// elements apart. The work is split into the same chunks as by `parallel_elementwise`.
template <size_t N, class F>
void parallel_inner_loops(const nest_plan<N>& plan, F&& process_loop, size_t max_threads = 0) {
  const loop_nest<N>& nest = plan.nest;
  std::array<ptrdiff_t, N> run_strides{};
  if (nest.rank != 0)
    for (size_t i = 0; i < N; ++i) run_strides[i] = nest.stride[i][0];
  const auto process_chunk = [&](range runs, size_t run_offset, size_t run_length) {
    // If chunks divide runs, a chunk begins at element `run_offset` of each run. A broadcast operand has only one
    // element per run, and so no offset.
    for_each_inner_loop(nest, runs, [&](std::array<ptrdiff_t, N> offsets, size_t run_count) {
      for (size_t i = 0; i < N; ++i)
        if (!plan.is_broadcast[i]) offsets[i] += static_cast<ptrdiff_t>(run_offset);
      process_loop(std::as_const(offsets), run_strides, run_length, run_count);
    });
  };
  for_each_chunk(refine_split(plan.split, nest.run_length), nest.run_length, max_threads, process_chunk);
}

}  // namespace velt
