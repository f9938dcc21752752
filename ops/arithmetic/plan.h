// How elementwise operations walk their operands: the one planner behind records of graphs, sizes that are known only
// at run time, constant folding and the classic layers. run_kernel.h runs what it plans.
//
//   const std::array<view, 3> operands{sum, a, b};                      // the output first
//   const nest_plan<3> plan = plan_elementwise<3>(operands, run_rule::longest);
//   run_kernel(*add, plan, kernel_operands<3>(operands));
#pragma once

#include "foundation/view.h"
#include "foundation/work_split.h"

#include <optional>
#include <span>

namespace velt {

// Which elements make a run. Many functions compute a single element in another way than a longer run, so the rule
// decides the last bits of results, and everybody keeps the one that was chosen for them.
enum class run_rule : uint8_t {
  longest,     // dimensions in any order: graphs of known sizes, and functions that give the same results for any runs
  last_first,  // in their own order, the last one first; one of size 1 ends a run: graphs with sizes known at run time
  first_first  // in their own order, the first one first: the classic layers
};

// The first dimension of the input that is neither 1 nor the output's size, paired from the last one on. With more
// dimensions than the output has, the first one does not fit.
inline std::optional<size_t> find_misfit(const view& input, const view& output) {
  if (input.rank > output.rank) return 0;
  const size_t missing = output.rank - input.rank;
  for (size_t k = 0; k < input.rank; ++k)
    if (input.size[k] != 1 && input.size[k] != output.size[missing + k]) return k;
  return std::nullopt;
}

// Runs for the output and its inputs, none of which has a misfit. `transcendental` and `single_thread` choose the split
// that graphs have; others replace it.
template <size_t N>
nest_plan<N> plan_elementwise(std::span<const view, N> operands, run_rule rule, bool transcendental = false,
                             bool single_thread = true) {
  const view& output = operands[0];
  nest_plan<N> plan;
  loop_nest<N>& nest = plan.nest;
  for (size_t i = 0; i < output.rank; ++i) {
    const size_t k = rule == run_rule::last_first ? output.rank - 1 - i : i;
    std::array<ptrdiff_t, N> strides{output.stride[k]};
    for (size_t j = 1; j < N; ++j) {
      const view& input = operands[j];
      // Operands are paired from the fastest dimension on. Wraps around for those that the input lacks in front.
      const size_t own = rule == run_rule::first_first ? k : k - (output.rank - input.rank);
      const bool repeats =
          own >= input.rank || (input.size[own] == 1 && (output.size[k] > 1 || rule == run_rule::last_first));
      strides[j] = repeats ? 0 : input.stride[own];
    }
    nest.add(output.size[k], strides);
  }
  if (nest.run_count() == 0) {
    (nest = {}).run_length = 0;
    return plan;
  }
  if (rule == run_rule::longest) {
    drop_units(nest);
    sort_by_output(nest);
  }
  merge(nest);
  // Only the classic layers repeat the input of a function that has one.
  const bool may_repeat = N > 2 || rule == run_rule::first_first;
  const bool stands_still = nest.rank > 0 && nest.stride[N - 1][0] == 0;
  plan.broadcast = split_off_run(nest, may_repeat);
  if constexpr (N == 2) plan.broadcast[1] = may_repeat && stands_still;
  if (rule != run_rule::longest) {
    drop_units(nest);
    merge(nest);
  }
  plan.split = split_elementwise(nest.run_count(), nest.run_length, transcendental, single_thread);
  return plan;
}

// Whether one thread computes everything in one call, as most operations of small models do.
template <size_t N> bool is_single_run(const nest_plan<N>& plan) {
  const bool is_small = !plan.split.parallel && plan.nest.run_length < min_parallel_elements;
  return plan.nest.rank == 0 && (is_small || !plan.is_parallel());
}

}  // namespace velt
