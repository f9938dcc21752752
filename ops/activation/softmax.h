// Softmax along any dimensions: the one planner and the one runner, for graphs and classic layers, and for gradients.
// What one softmax covers is a set of elements; neighbouring sets are taken together.
//
//   const softmax_plan<2> plan = plan_softmax<2>(std::array{y, x}, 1u << axis);
//   run_softmax(plan, threads, [&](const auto& first, size_t n, size_t) { ... });  // n neighbouring sets at a time
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"

#include <span>

namespace velt {

// The first of N operands gets the result. Records have no more than `Capacity` dimensions in each nest.
template <size_t N, size_t Capacity = 9> struct softmax_plan {
  loop_nest<N, Capacity> set;              // the places of one set's elements, as the output's memory has them
  size_t neighbours = 1;                   // sets in a line,
  std::array<ptrdiff_t, N> step{};         // and the way from one to the next
  loop_nest<N, Capacity> lines;            // where each line begins
  work_split split;                        // of lines, and of their neighbours

  size_t length() const { return set.run_count(); }
  size_t sets() const { return lines.run_count() * neighbours; }
  // Whether a set's elements lie side by side in all operands: it is a row.
  bool has_rows() const {
    for (const auto& stride : set.stride)
      if (set.rank > 1 || (set.rank == 1 && stride[0] != 1)) return false;
    return true;
  }
  // Whether neighbouring sets do: they are columns.
  bool has_columns() const { return std::ranges::all_of(step, [](ptrdiff_t s) { return s == 1; }); }

  // Cuts the work for threads; one takes at least so many neighbours.
  void divide(size_t sets_per_piece) {
    split = undivided(lines.run_count(), neighbours);
    if (sets_per_piece < neighbours) split.rows_per_chunk = 1, split.columns_per_chunk = sets_per_piece;
    else split.rows_per_chunk = (sets_per_piece - 1) / neighbours + 1;
    split.parallel = split.rows_per_chunk < split.rows || split.columns_per_chunk < neighbours;
  }
};

// Bit k of `axes` says that a set covers dimension k. The operands have equal sizes, and there are elements. One thread
// takes all, unless the caller divides the plan.
template <size_t N> softmax_plan<N> plan_softmax(std::span<const view, N> operands, uint32_t axes) {
  softmax_plan<N> plan;
  const view& out = operands[0];
  for (size_t k = 0; k < out.rank; ++k) {
    std::array<ptrdiff_t, N> strides;
    for (size_t i = 0; i < N; ++i) strides[i] = operands[i].stride[k];
    (axes >> k & 1 ? plan.set : plan.lines).add(out.size[k], strides);
  }
  for (loop_nest<N>* nest : {&plan.set, &plan.lines}) {
    drop_units(*nest);
    sort_by_output(*nest);
    merge(*nest);
  }
  if (plan.lines.rank != 0) {
    plan.neighbours = plan.lines.size[0];
    for (size_t i = 0; i < N; ++i) plan.step[i] = plan.lines.stride[i][0];
    plan.lines.remove(0);
  }
  plan.split = undivided(plan.lines.run_count(), plan.neighbours);
  return plan;
}

// Calls f(first, n, piece) for n neighbouring sets, the first of which begins there in each operand. One thread has all
// sets of a piece; the pieces are numbered.
template <size_t N, size_t C, class F> void run_softmax(const softmax_plan<N, C>& plan, size_t threads, F&& f) {
  const work_split& split = plan.split;
  for_each_chunk(split, plan.neighbours, threads, [&](range lines, size_t column, size_t n) {
    const size_t columns = split.parallel ? (plan.neighbours - 1) / split.columns_per_chunk + 1 : 1;
    const size_t piece =
        split.parallel ? lines.begin / split.rows_per_chunk * columns + column / split.columns_per_chunk : 0;
    for_each_run(plan.lines, lines, [&](std::array<ptrdiff_t, N> first, size_t) {
      for (size_t i = 0; i < N; ++i) first[i] += static_cast<ptrdiff_t>(column) * plan.step[i];
      f(std::as_const(first), n, piece);
    });
  });
}

}  // namespace velt
