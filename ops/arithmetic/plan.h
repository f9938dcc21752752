// How elementwise operations walk their operands: broadcast shapes as a nest of contiguous runs, cut for threads.
// The compiler stores the plan in a record; operations with run-time shapes make it when they execute.
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"

#include <span>

namespace velt {

// Sizes and strides of one operand, outermost dimension first; missing leading dimensions count as 1.
struct operand_shape { std::span<const int64_t> size, stride; };

// Where broadcasting is allowed, an input of size 1 stands still along a dimension.
enum class PlanForm : uint8_t {
  stored,       // dimensions sorted and merged as far as the operands allow
  at_run_time   // in their own order, units included: both decide the length of runs, and so the last bits of results
};

// A nest for operand 0 (the output) and its inputs; every input size is 1 or the output's.
template <size_t N> loop_nest<N> broadcast_nest(const std::array<operand_shape, N>& operands, PlanForm form) {
  const size_t rank = operands[0].size.size();
  loop_nest<N> nest;
  const auto add = [&](size_t d) {
    std::array<ptrdiff_t, N> strides{operands[0].stride[d]};
    for (size_t i = 1; i < N; ++i) {
      const size_t missing = rank - operands[i].size.size();
      strides[i] = d < missing || operands[i].size[d - missing] == 1 ? 0 : operands[i].stride[d - missing];
    }
    nest.add(static_cast<size_t>(operands[0].size[d]), strides);
  };
  if (form == PlanForm::stored) {
    for (size_t d = 0; d < rank; ++d) add(d);        // the order that the sort starts from
    drop_units(nest);
    sort_by_output(nest);
  } else {
    for (size_t d = rank; d-- > 0;) add(d);
    if (nest.rows() == 0) (nest = {}).run = 0;
  }
  merge(nest);
  return nest;
}

template <size_t N> run_plan<N> plan_elementwise(const std::array<operand_shape, N>& operands, PlanForm form,
                                                 bool transcendental, bool single_thread) {
  run_plan<N> plan;
  plan.nest = broadcast_nest(operands, form);
  // With one input nothing is broadcast: a run is a row of elements on both sides.
  plan.fixed = plan.nest.run == 0 ? std::array<bool, N>{} : take_run(plan.nest, N > 2);
  if constexpr (N == 2) plan.fixed = {};
  plan.split = split_elementwise(plan.nest.rows(), plan.nest.run, transcendental, single_thread);
  return plan;
}

// Whether every input's size is 1 or the output's, compared from the last dimension.
template <size_t N> bool broadcasts(const std::array<operand_shape, N>& operands) {
  for (size_t i = 1; i < N; ++i) {
    const size_t rank = operands[0].size.size(), own = operands[i].size.size();
    if (own > rank) return false;
    for (size_t d = 0; d < own; ++d)
      if (operands[i].size[d] != 1 && operands[i].size[d] != operands[0].size[rank - own + d]) return false;
  }
  return true;
}

}  // namespace velt
