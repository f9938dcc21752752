// Softmax along any dimensions, for graphs, classic layers and gradients. A group consists of the elements that one
// softmax covers. Adjacent groups are processed together.
//
//   const softmax_plan<2> plan = plan_softmax<2>(std::array{y, x}, 1u << axis);
//   parallel_softmax(plan, threads, [&](const auto& first, size_t n, size_t) { ... });  // n adjacent groups at a time
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"

#include <span>

namespace velt {

// How to iterate over groups in N operands, of which the first is the output. Plans that are read from records need
// only a small `Capacity` for the dimensions of each loop nest.
template <size_t N, size_t Capacity = 9> struct softmax_plan {
  loop_nest<N, Capacity> group;            // loops over the elements of a group, in the order of the output's memory
  size_t adjacent_groups = 1;              // number of groups that a call processes
  std::array<ptrdiff_t, N> group_stride{};   // stride from one of these groups to the next, in each operand
  loop_nest<N, Capacity> outer_nest;       // the loops around the calls; offsets are those of the first adjacent group
  work_split split;                      // its rows are the runs of `outer_nest`, and its columns the adjacent groups

  size_t group_length() const { return group.run_count(); }
  size_t group_count() const { return outer_nest.run_count() * adjacent_groups; }
  // Whether the elements of each group are contiguous in all operands.
  bool has_rows() const {
    for (const auto& stride : group.stride)
      if (group.rank > 1 || (group.rank == 1 && stride[0] != 1)) return false;
    return true;
  }
  // Whether adjacent groups have a stride of 1, so that the elements of a group form a column.
  bool has_columns() const { return std::ranges::all_of(group_stride, [](ptrdiff_t s) { return s == 1; }); }

  // Splits the work for threads. A chunk has at least `groups_per_chunk` groups, if there are enough.
  void split_for_threads(size_t groups_per_chunk) {
    split = make_single_chunk(outer_nest.run_count(), adjacent_groups);
    if (groups_per_chunk < adjacent_groups) split.runs_per_chunk = 1, split.run_chunk_length = groups_per_chunk;
    else split.runs_per_chunk = (groups_per_chunk - 1) / adjacent_groups + 1;
    split.parallel = split.runs_per_chunk < split.run_count || split.run_chunk_length < adjacent_groups;
  }
};

// Returns a plan for one thread. Call `split_for_threads` to use more threads. Bit k of `axes` is set if dimension k
// belongs to the groups. The operands must have equal sizes, and at least one element.
template <size_t N> softmax_plan<N> plan_softmax(std::span<const view, N> operands, uint32_t axes) {
  softmax_plan<N> plan;
  const view& out = operands[0];
  for (size_t k = 0; k < out.rank; ++k) {
    std::array<ptrdiff_t, N> strides;
    for (size_t i = 0; i < N; ++i) strides[i] = operands[i].stride[k];
    (axes >> k & 1 ? plan.group : plan.outer_nest).add_dimension(out.size[k], strides);
  }
  for (loop_nest<N>* nest : {&plan.group, &plan.outer_nest}) {
    remove_unit_dimensions(*nest);
    sort_by_output_stride(*nest);
    merge_dimensions(*nest);
  }
  if (plan.outer_nest.rank != 0) {
    plan.adjacent_groups = plan.outer_nest.size[0];
    for (size_t i = 0; i < N; ++i) plan.group_stride[i] = plan.outer_nest.stride[i][0];
    plan.outer_nest.remove_dimension(0);
  }
  plan.split = make_single_chunk(plan.outer_nest.run_count(), plan.adjacent_groups);
  return plan;
}

// Calls compute_groups(first, n, chunk) for n adjacent groups at a time. `first` has the offset of the first group in
// each operand. One thread processes all groups of a chunk, and `chunk` is the number of the chunk.
template <size_t N, size_t C, class F>
void parallel_softmax(const softmax_plan<N, C>& plan, size_t threads, F&& compute_groups) {
  const work_split& split = plan.split;
  for_each_chunk(split, plan.adjacent_groups, threads, [&](range outer, size_t column, size_t n) {
    const size_t columns = split.parallel ? (plan.adjacent_groups - 1) / split.run_chunk_length + 1 : 1;
    const size_t chunk =
        split.parallel ? outer.begin / split.runs_per_chunk * columns + column / split.run_chunk_length : 0;
    for_each_run(plan.outer_nest, outer, [&](std::array<ptrdiff_t, N> first, size_t) {
      for (size_t i = 0; i < N; ++i) first[i] += static_cast<ptrdiff_t>(column) * plan.group_stride[i];
      compute_groups(std::as_const(first), n, chunk);
    });
  });
}

}  // namespace velt
