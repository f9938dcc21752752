// Softmax along any dimensions. Graphs, the C interface and gradients use these functions. A group consists of the
// elements that one softmax covers. Adjacent groups are processed together.
//
//   const softmax_plan<2> plan = plan_softmax<2>(std::array{y, x}, 1u << axis);
//   parallel_softmax(plan, [&](const auto& offset, size_t n, size_t) { ... });  // n adjacent groups at a time
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"

#include <span>

namespace velt {

// How to iterate over the groups of elements that a softmax covers, in N tensors, of which the first is the output.
// `Capacity` is the maximum number of dimensions of each loop nest. Plans that are read from serialized graphs only
// need a few.
template <size_t N, size_t Capacity = 9> struct softmax_plan {
  // Loops over the elements of a group, in the order of the output's memory. Each run of this nest is a single element,
  // even if the elements are contiguous.
  loop_nest<N, Capacity> element_nest;
  // Number of groups that are processed together. They are adjacent in their dimension, but may be strided in memory.
  size_t adjacent_group_count = 1;
  std::array<ptrdiff_t, N> group_stride{};   // distance between adjacent groups in each tensor, in elements
  loop_nest<N, Capacity> outer_nest;       // loops over sets of adjacent groups, at the offsets of their first groups
  work_split split;                      // how to split `outer_nest` for threads; its runs are sets of groups

  size_t group_length() const { return element_nest.run_count(); }
  size_t group_count() const { return outer_nest.run_count() * adjacent_group_count; }
  // Whether the elements that a softmax covers are contiguous in all operands.
  bool has_contiguous_groups() const {
    if (element_nest.rank == 0) return true;     // each group has a single element
    if (element_nest.rank > 1) return false;
    return std::ranges::all_of(element_nest.stride, [](const auto& strides) { return strides[0] == 1; });
  }
  // Whether the elements of adjacent groups are interleaved: the distance between these groups must be 1 in all
  // operands.
  bool has_interleaved_groups() const { return std::ranges::all_of(group_stride, [](ptrdiff_t s) { return s == 1; }); }

  // Splits the softmax into chunks for threads. A chunk has at least `groups_per_chunk` groups, if there are enough.
  void split_for_threads(size_t groups_per_chunk) {
    split = make_single_chunk(outer_nest.run_count(), adjacent_group_count);
    if (groups_per_chunk < adjacent_group_count) {
      split.runs_per_chunk = 1;
      split.run_chunk_length = groups_per_chunk;
    } else {
      split.runs_per_chunk = (groups_per_chunk - 1) / adjacent_group_count + 1;
    }
    split.parallel = split.runs_per_chunk < split.run_count || split.run_chunk_length < adjacent_group_count;
  }

  // Return the number of chunks, and the index of the chunk that begins with group `first_group` of the run `outer_run`
  // of `outer_nest`.
  size_t chunk_count() const { return ((split.run_count - 1) / split.runs_per_chunk + 1) * chunks_per_run(); }
  size_t chunk_at(size_t outer_run, size_t first_group) const {
    return outer_run / split.runs_per_chunk * chunks_per_run() + first_group / split.run_chunk_length;
  }

 private:
  size_t chunks_per_run() const { return (adjacent_group_count - 1) / split.run_chunk_length + 1; }
};

// Returns a plan for a softmax on one thread. Call `split_for_threads` to use more threads. Bit k of `axes` is set if
// the softmax covers dimension k. The operands must have equal sizes, and at least one element.
//
// A group consists of the elements that one softmax covers. `element_nest` loops over the elements of a group, and
// `outer_nest` over the groups, except that adjacent groups are processed together. For example, a softmax along
// dimension 1 of the sizes {2, 3, 4} has 8 groups of 3 elements: `outer_nest` has 2 iterations, each with 4 adjacent
// groups.
template <size_t N> softmax_plan<N> plan_softmax(std::span<const view, N> operands, uint32_t axes) {
  softmax_plan<N> plan;
  const view& out = operands[0];
  for (size_t k = 0; k < out.rank; ++k) {
    std::array<ptrdiff_t, N> strides;
    for (size_t i = 0; i < N; ++i) strides[i] = operands[i].stride[k];
    const bool is_softmax_axis = axes >> k & 1;
    loop_nest<N>& nest = is_softmax_axis ? plan.element_nest : plan.outer_nest;
    nest.add_dimension(out.size[k], strides);
  }
  for (loop_nest<N>* nest : {&plan.element_nest, &plan.outer_nest}) {
    remove_unit_dimensions(*nest);
    sort_by_output_stride(*nest);
    merge_dimensions(*nest);
  }
  // The innermost loop over groups becomes the adjacent groups.
  if (plan.outer_nest.rank != 0) {
    plan.adjacent_group_count = plan.outer_nest.size[0];
    for (size_t i = 0; i < N; ++i) plan.group_stride[i] = plan.outer_nest.stride[i][0];
    plan.outer_nest.remove_dimension(0);
  }
  plan.split = make_single_chunk(plan.outer_nest.run_count(), plan.adjacent_group_count);
  return plan;
}

// Computes the groups of a softmax, which are the elements that one softmax covers, on up to `threads` threads (0: all
// cores). Calls compute_groups(group_offset, n, chunk) for n adjacent groups at a time. `group_offset` has the offset
// of the first group in each operand. `chunk` is the number of the chunk, which a single thread processes.
template <size_t N, size_t C, class F>
void parallel_softmax(const softmax_plan<N, C>& plan, F&& compute_groups, size_t threads = 0) {
  for_each_chunk(plan.split, plan.adjacent_group_count, threads, [&](range outer_runs, size_t first_group, size_t n) {
    const size_t chunk = plan.chunk_at(outer_runs.begin, first_group);
    for_each_run(plan.outer_nest, outer_runs, [&](std::array<ptrdiff_t, N> group_offset, size_t) {
      for (size_t i = 0; i < N; ++i) group_offset[i] += static_cast<ptrdiff_t>(first_group) * plan.group_stride[i];
      compute_groups(std::as_const(group_offset), n, chunk);
    });
  });
}

}  // namespace velt
