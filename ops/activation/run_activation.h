// Executes activations, for graphs and classic layers. Plans come from `plan_elementwise`: results don't depend on the
// length of the runs.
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

// Returns the plan for a graph. Transcendental functions are split into chunks of about 65536 elements, and other
// functions aren't split.
template <size_t N>
nest_plan<N> plan_activation(const std::array<view, N>& operands, VELTActivationFunction function, bool single_thread) {
  nest_plan<N> plan = plan_elementwise<N>(operands, run_rule::longest);
  plan.split = split_elementwise(plan.nest.run_count(), plan.nest.run_length, true,
                                 single_thread || !is_transcendental(function));
  plan.split.single_thread = single_thread;
  return plan;
}

// Returns the plan for a classic layer. The operands have equal sizes.
template <size_t N>
nest_plan<N> plan_classic_activation(const std::array<view, N>& operands, VELTActivationFunction function,
                                     size_t threads) {
  nest_plan<N> plan = plan_elementwise<N>(operands, run_rule::longest);
  plan.split =
      split_classic({plan.nest.run_count(), 1, plan.nest.run_length, true}, is_transcendental(function), threads);
  return plan;
}

// The data of an operand, and how its elements are stored.
struct activation_operand {
  void* data;
  VELTDataType type;
  const VELTNDArrayDescriptor* descriptor = nullptr;  // scale, bias and palette; null for both operands if they have
                                                      // the same floating-point type

  activation_operand offset_by(ptrdiff_t i) const { return {element_ptr(data, type, i), type, descriptor}; }
};

// Store out[i] = f(in[i]) for i < n. The elements may have different types.
void apply_with_conversion(const VELTActivation& activation, const activation_operand& out,
                           const activation_operand& in, size_t n);
inline void apply_activation(const VELTActivation& activation, const activation_operand& out,
                             const activation_operand& in, size_t n) {
  if (in.descriptor) apply_with_conversion(activation, out, in, n);
  else apply_bias_and_activation(in.type, out.data, in.data, activation, n, 0);
}

// --- Slopes for each channel ---------------------------------------------------------------------------------

// Returns the function for one channel. If `slopes` is null, this is `activation`.
inline VELTActivation with_channel_slope(VELTActivation activation, const float* slopes, size_t channel) {
  if (slopes) activation.function = VELTActivationFunctionLeakyReLU, activation.alpha = slopes[channel];
  return activation;
}

// If each run belongs to one channel, the last operand of a plan counts channels. Its stride is 2, because a stride of
// 1 would allow runs to cross channels, so the index of a channel is half the offset.
constexpr ptrdiff_t channel_step = 2;
// Returns this operand for the given channel dimension. If this is the rank, all elements belong to channel 0.
inline view make_channel_counter(const view& output, size_t dimension, ptrdiff_t stride = channel_step) {
  view counter;
  counter.rank = output.rank;
  std::copy_n(output.size, output.rank, counter.size);
  if (dimension < output.rank) counter.stride[dimension] = stride;
  return counter;
}
constexpr size_t channel_of_offset(ptrdiff_t offset) { return static_cast<size_t>(offset / channel_step); }

// If there are several runs of at most this length, they are copied to a contiguous buffer first. Longer runs fill even
// the widest registers.
inline constexpr size_t max_packed_run_length = 63;

// --- The runner ----------------------------------------------------------------------------------------------

// The plan has two operands. Uses up to `threads` threads, 0 for all cores.
void run_activation(const VELTActivation& activation, const nest_plan<2>& plan, const activation_operand& out,
                    const activation_operand& in, size_t threads = 0);

}  // namespace velt
