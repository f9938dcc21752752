// The one runner of activations, for graphs and classic layers. Plans come from `plan_elementwise`: every element is
// computed on its own, in the same way in runs of any length.
//
//   const nest_plan<2> plan = plan_activation<2>({y, x}, relu.function, false);
//   run_activation(relu, plan, {y.data, y.data_type}, {x.data, x.data_type});
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "ops/arithmetic/plan.h"

namespace velt {

inline bool is_transcendental(VELTActivationFunction function) { return !find_activation_function(function)->cheap; }

// The plan of a graph. Transcendental functions are cut into pieces of about 65536 elements, the others never.
template <size_t N>
nest_plan<N> plan_activation(const std::array<view, N>& operands, VELTActivationFunction function, bool single_thread) {
  nest_plan<N> plan = plan_elementwise<N>(operands, run_rule::longest);
  plan.split = split_elementwise(plan.nest.run_count(), plan.nest.run_length, true,
                                 single_thread || !is_transcendental(function));
  plan.split.single_thread = single_thread;
  return plan;
}

// The plan of a classic layer, for operands of equal sizes.
template <size_t N>
nest_plan<N> plan_classic(const std::array<view, N>& operands, VELTActivationFunction function, size_t threads) {
  nest_plan<N> plan = plan_elementwise<N>(operands, run_rule::longest);
  plan.split =
      split_classic({plan.nest.run_count(), 1, plan.nest.run_length, true}, is_transcendental(function), threads);
  return plan;
}

// Where an operand begins, and what its elements are.
struct activation_elements {
  void* data;
  VELTDataType type;
  const VELTNDArrayDescriptor* values = nullptr;  // scale, bias and table; null on both sides between equal floats

  activation_elements from(ptrdiff_t i) const { return {element_ptr(data, type, i), type, values}; }
};

// out[i] = f(in[i]) for i < n, also between elements of different types.
void activate_converted(const VELTActivation& activation, const activation_elements& out,
                        const activation_elements& in, size_t n);
inline void activate(const VELTActivation& activation, const activation_elements& out, const activation_elements& in,
                     size_t n) {
  if (in.values) activate_converted(activation, out, in, n);
  else apply_bias_and_activation(in.type, out.data, in.data, activation, n, 0);
}

// --- Slopes for each channel ---------------------------------------------------------------------------------

// The function of one channel; null slopes leave it as it is.
inline VELTActivation with_slope(VELTActivation activation, const float* slopes, size_t channel) {
  if (slopes) activation.function = VELTActivationFunctionLeakyReLU, activation.alpha = slopes[channel];
  return activation;
}

// The last operand of a plan whose runs each lie in one channel. It walks in steps of 2, since a stride of 1 would let
// a run cross channels: half its offset is the number of the channel.
constexpr ptrdiff_t channel_step = 2;
// For the dimension that counts channels; for none, everything is channel 0.
inline view count_channels(const view& output, size_t dimension, ptrdiff_t step = channel_step) {
  view counter;
  counter.rank = output.rank;
  std::copy_n(output.size, output.rank, counter.size);
  if (dimension < output.rank) counter.stride[dimension] = step;
  return counter;
}
constexpr size_t channel_at(ptrdiff_t offset) { return static_cast<size_t>(offset / channel_step); }

// Elements of runs that are gathered before they are computed, where more than one of them lie apart. Longer ones fill
// the widest registers.
inline constexpr size_t longest_apart = 63;

// --- The runner ----------------------------------------------------------------------------------------------

// The plan has two operands. On at most `threads` threads, or as many as there are.
void run_activation(const VELTActivation& activation, const nest_plan<2>& plan, const activation_elements& out,
                    const activation_elements& in, size_t threads = 0);

}  // namespace velt
