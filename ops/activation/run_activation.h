// Executes activation functions, for graphs and the C interface. The results don't depend on how the plan divides
// elements into runs, which are contiguous elements for one kernel call.
//
//   const nest_plan<2> plan = plan_activation<2>({y, x}, relu.function, false);
//   run_planned_activation(relu, plan, {y.data, y.data_type}, {x.data, x.data_type});
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "ops/arithmetic/plan.h"

namespace velt {

inline bool is_transcendental(VELTActivationFunction function) { return !find_activation_function(function)->is_cheap; }

// Returns the plan for an activation in a graph. Only transcendental functions are split into chunks for threads, which
// have about 65536 elements.
template <size_t N>
nest_plan<N> plan_activation(const std::array<view, N>& operands, VELTActivationFunction function, bool single_thread) {
  // Cheap functions are planned as if there were a single thread.
  const bool is_single_chunk = single_thread || !is_transcendental(function);
  nest_plan<N> plan =
      plan_elementwise<N>(operands, axis_merge_order::any,
                          {.is_transcendental = is_transcendental(function), .single_thread = is_single_chunk});
  plan.split.single_thread = single_thread;
  return plan;
}

// Returns the plan for an activation layer of the C interface. All operands must have equal sizes.
template <size_t N>
nest_plan<N> plan_classic_activation(const std::array<view, N>& operands, VELTActivationFunction function,
                                     size_t threads) {
  nest_plan<N> plan = plan_elementwise<N>(operands, axis_merge_order::any);
  const grouped_runs independent_runs{.group_count = plan.nest.run_count(),
                                      .run_length = plan.nest.run_length,
                                      .can_split_runs = true,
                                      .is_transcendental = is_transcendental(function)};
  plan.split = split_filter_work(independent_runs, threads);
  return plan;
}

// The address of an operand, and how its elements are stored.
struct activation_operand {
  void* data;
  VELTDataType type;
  // Scale, bias and palette of the elements. This is null for both operands if they have the same floating-point type.
  const VELTNDArrayDescriptor* conversion_descriptor = nullptr;

  activation_operand offset_by(ptrdiff_t i) const { return {element_ptr(data, type, i), type, conversion_descriptor}; }
};

// These functions compute out[i] = f(in[i]) for n elements. In `apply_activation_with_conversion`, the types of input
// and output may differ.
void apply_activation_with_conversion(const VELTActivation& activation, const activation_operand& out,
                                      const activation_operand& in, size_t n);
inline void apply_activation(const VELTActivation& activation, const activation_operand& out,
                             const activation_operand& in, size_t n) {
  constexpr float bias = 0;
  if (in.conversion_descriptor) apply_activation_with_conversion(activation, out, in, n);
  else apply_bias_and_activation(in.type, out.data, in.data, activation, n, bias);
}

// --- Slopes for each channel ---------------------------------------------------------------------------------

// Returns the activation function for one channel. This is a leaky ReLU with the slope of the channel, or `activation`
// if `slopes` is null.
inline VELTActivation with_channel_slope(VELTActivation activation, const float* slopes, size_t channel) {
  if (!slopes) return activation;
  activation.function = VELTActivationFunctionLeakyReLU;
  activation.alpha = slopes[channel];
  return activation;
}

// An activation can have a different slope for each channel. In this case, its plan has a further operand without data,
// whose offsets tell which channel an element belongs to. The offset is twice the index of the channel: with a stride
// of 1, several channels could be merged into one contiguous run.
constexpr ptrdiff_t channel_step = 2;
// Returns a view without data that has the shape of the output, and in which only channels have a stride. An element's
// offset then tells its channel. `dimension` is the dimension of the channels, or the rank if all elements belong to
// channel 0.
inline view make_channel_index_view(const view& output, size_t dimension, ptrdiff_t stride = channel_step) {
  view channel_indices;
  channel_indices.rank = output.rank;
  std::copy_n(output.size, output.rank, channel_indices.size);
  if (dimension < output.rank) channel_indices.stride[dimension] = stride;
  return channel_indices;
}
constexpr size_t channel_of_offset(ptrdiff_t offset) { return static_cast<size_t>(offset / channel_step); }

// Runs of up to this many contiguous elements are first copied to a buffer, if there are several. Longer runs fill even
// the widest registers, so they needn't be copied.
inline constexpr size_t max_packed_run_length = 63;

// Copies runs of contiguous elements. Strides are the distances between successive runs, in elements. Both operands
// must have the same type.
void copy_runs(const activation_operand& source, ptrdiff_t source_stride, const activation_operand& destination,
               ptrdiff_t destination_stride, size_t run_length, size_t run_count);

// --- The runner ----------------------------------------------------------------------------------------------

// Applies an activation function, with the loops that `plan` describes, on up to `threads` threads (0: all cores).
void run_planned_activation(const VELTActivation& activation, const nest_plan<2>& plan, const activation_operand& out,
                            const activation_operand& in, size_t threads = 0);

}  // namespace velt
