// Softmax along any dimensions: creates and executes plans for graphs, classic layers and gradients. A set contains the
// elements that one softmax covers. Adjacent sets are processed together.
//
//   const softmax_plan<2> plan = plan_softmax<2>(std::array{y, x}, 1u << axis);
//   parallel_softmax(plan, threads, [&](const auto& first, size_t n, size_t) { ... });  // n adjacent sets at a time
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"

#include <span>

namespace velt {

// Operand 0 is the output. Plans that come from records have at most `Capacity` dimensions in each nest.
template <size_t N, size_t Capacity = 9> struct softmax_plan {
  loop_nest<N, Capacity> set;              // elements of a set, in the order of the output's memory
  size_t adjacent_sets = 1;                // number of sets that one call processes,
  std::array<ptrdiff_t, N> set_stride{};   // and their stride
  loop_nest<N, Capacity> outer;            // the first of the adjacent sets, for each call
  work_split split;                        // whose rows are the runs of `outer`, and whose columns are adjacent sets

  size_t set_length() const { return set.run_count(); }
  size_t set_count() const { return outer.run_count() * adjacent_sets; }
  // Whether the elements of each set are contiguous in all operands.
  bool has_rows() const {
    for (const auto& stride : set.stride)
      if (set.rank > 1 || (set.rank == 1 && stride[0] != 1)) return false;
    return true;
  }
  // Whether adjacent sets have a stride of 1, so that each is a column.
  bool has_columns() const { return std::ranges::all_of(set_stride, [](ptrdiff_t s) { return s == 1; }); }

  // Splits the work for threads. A chunk has at least `sets_per_chunk` sets, if there are enough.
  void split_for_threads(size_t sets_per_chunk) {
    split = undivided(outer.run_count(), adjacent_sets);
    if (sets_per_chunk < adjacent_sets) split.rows_per_chunk = 1, split.columns_per_chunk = sets_per_chunk;
    else split.rows_per_chunk = (sets_per_chunk - 1) / adjacent_sets + 1;
    split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < adjacent_sets;
  }
};

// Returns a plan for one thread, which `split_for_threads` can change. Bit k of `axes` is set if dimension k belongs to
// the sets. The operands have equal sizes, and at least one element.
template <size_t N> softmax_plan<N> plan_softmax(std::span<const view, N> operands, uint32_t axes) {
  softmax_plan<N> plan;
  const view& out = operands[0];
  for (size_t k = 0; k < out.rank; ++k) {
    std::array<ptrdiff_t, N> strides;
    for (size_t i = 0; i < N; ++i) strides[i] = operands[i].stride[k];
    (axes >> k & 1 ? plan.set : plan.outer).add(out.size[k], strides);
  }
  for (loop_nest<N>* nest : {&plan.set, &plan.outer}) {
    drop_units(*nest);
    sort_by_output(*nest);
    merge(*nest);
  }
  if (plan.outer.rank != 0) {
    plan.adjacent_sets = plan.outer.size[0];
    for (size_t i = 0; i < N; ++i) plan.set_stride[i] = plan.outer.stride[i][0];
    plan.outer.remove(0);
  }
  plan.split = undivided(plan.outer.run_count(), plan.adjacent_sets);
  return plan;
}

// Calls f(first, n, chunk) for n adjacent sets, where `first` has the offset of the first one in each operand. The sets
// of a chunk are processed by one thread, and `chunk` is its index.
template <size_t N, size_t C, class F> void parallel_softmax(const softmax_plan<N, C>& plan, size_t threads, F&& f) {
  const work_split& split = plan.split;
  for_each_chunk(split, plan.adjacent_sets, threads, [&](range outer, size_t column, size_t n) {
    const size_t columns = split.parallel ? (plan.adjacent_sets - 1) / split.columns_per_chunk + 1 : 1;
    const size_t chunk =
        split.parallel ? outer.begin / split.rows_per_chunk * columns + column / split.columns_per_chunk : 0;
    for_each_run(plan.outer, outer, [&](std::array<ptrdiff_t, N> first, size_t) {
      for (size_t i = 0; i < N; ++i) first[i] += static_cast<ptrdiff_t>(column) * plan.set_stride[i];
      f(std::as_const(first), n, chunk);
    });
  });
}

}  // namespace velt
