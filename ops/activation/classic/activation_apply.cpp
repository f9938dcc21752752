#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/inner_loops.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/channelwise.h"
#include "kernels/data_movement/lines.h"
#include "kernels/random/gumbel.h"
#include "ops/activation/classic/activation_filter.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/activation/classic/looked_up_tensor.h"
#include "ops/activation/classic/softmax_sets.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/run_kernel.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {
namespace {

constexpr size_t block = 2048;  // elements of a gradient that are staged as fp32 at a time

bool is_gumbel(VELTActivationFunction function) {
  return function == VELTActivationFunctionGumbel || function == VELTActivationFunctionGumbelMax;
}
// They exist for stored records only.
bool is_integer_function(VELTActivationFunction function) {
  return function == VELTActivationFunctionIntegerLinearSaturate ||
         function == VELTActivationFunctionIntegerLinearSaturatePerChannel;
}

// --- Operands ------------------------------------------------------------------------------------------------

// The tensor with the batch as its last dimension. False for a layout without a view.
bool make_operand(VELTNDArrayDescriptor descriptor, const void* data, size_t batch_size, size_t batch_stride,
                  view& tensor) {
  ndarray_fill_default_strides(descriptor);
  if (element_bytes(descriptor.data_type) == 0 || ndarray_to_canonical(descriptor, tensor) != 0) return false;
  tensor.data = const_cast<void*>(data);
  if (batch_size > 1) tensor = with_batch(tensor, batch_size, batch_stride);
  return true;
}

// The dimensions of the views that a softmax covers. A mask that names none of them stands for all.
uint32_t softmax_axes(const activation_layer_parameters& layer, size_t rank) {
  const VELTNDArrayDescriptor& in = layer.input_desc;
  uint32_t axes = static_cast<uint32_t>(layer.axis_mask);
  if (axes == 0) axes = in.layout == VELTDataLayoutImageCHW ? softmax_axes_of_image(in.size) : 1;
  const uint32_t all = (1u << rank) - 1;
  axes = swap_matrix_axis_bits(in.layout, axes) & all;
  return axes ? axes : all;
}

bool has_slopes_by_channel(const activation_layer_parameters& layer) {
  return layer.activation.function == VELTActivationFunctionPReLUPerChannel;
}
// The operand that counts them. Images have them in their third dimension.
view count_slopes(const activation_layer_parameters& layer, const view& output, ptrdiff_t step = channel_step) {
  return count_channels(output, has_slopes_by_channel(layer) ? 2 : output.rank, step);
}

// Channels of few pixels that lie behind each other become one run: a call for each would take longer than its pixels.
// Answers how many of these a channel has, or 0.
size_t join_channels(nest_plan<4>& plan) {
  loop_nest<4>& nest = plan.nest;
  const size_t pixels = nest.run_length;
  for (size_t k = 0; k < nest.rank && pixels < 256; ++k) {
    const auto follow = [&](size_t i) { return nest.stride[i][k] == static_cast<ptrdiff_t>(pixels); };
    if (nest.stride[3][k] == 0 || !follow(0) || !follow(1) || !follow(2)) continue;
    nest.run_length *= nest.size[k];
    nest.remove(k);
    plan.broadcast = {};
    return pixels;
  }
  return 0;
}

// One thread takes all of a channel, in order.
template <size_t N> void keep_channels_whole(nest_plan<N>& plan, bool transcendental, size_t threads) {
  loop_nest<N>& nest = plan.nest;
  size_t channels = 1;
  for (size_t k = 0; k < nest.rank; ++k) {
    if (nest.stride[N - 1][k] == 0) continue;
    channels = nest.size[k];
    std::array<ptrdiff_t, N> strides;
    for (size_t i = 0; i < N; ++i) strides[i] = nest.stride[i][k];
    nest.remove(k);
    nest.add(channels, strides);
    break;
  }
  const bool run_has_channels = !plan.broadcast[N - 1];
  plan.split = split_classic({channels, nest.run_count() / channels, nest.run_length, run_has_channels}, transcendental,
                             threads);
}

// --- Forward -------------------------------------------------------------------------------------------------

// Floats of one type are computed as they are.
bool converts(const activation_layer_parameters& layer) {
  const VELTDataType type = layer.input_desc.data_type;
  return layer.activation.function == VELTActivationFunctionIdentity || type != layer.output_desc.data_type ||
         !is_floating(type);
}

int apply_to_sets(const activation_filter& filter, std::array<view, 2> operands, bool narrows_in_place) {
  view& in = operands[1];
  std::optional<call_memory> copy;
  if (narrows_in_place) {                // results would overwrite sets that are still to come
    const size_t size = element_bytes(in.data_type);
    copy.emplace(filter.parameters, spanned_elements(in), size);
    if (!copy->data) return refuse("VELT Activation Apply: failed to allocate memory");
    in.data = std::memcpy(copy->data, in.data, *spanned_elements(in) * size);
  }
  return apply_softmax(filter.layer.activation, softmax_axes(filter.layer, in.rank), operands, filter.parameters,
                       filter.threads());
}

void apply_slopes(const activation_filter& filter, const std::array<view, 2>& tensors) {
  const VELTDataType type = tensors[0].data_type;
  std::array<view, 3> operands{tensors[0], tensors[1], count_slopes(filter.layer, tensors[0], 1)};
  operands[2].data = filter.channel_slopes;
  operands[2].data_type = VELTDataTypeFloat32;
  run_kernel(channelwise_kernel(VELTActivationFunctionPReLUPerChannel, type, VELTDataTypeFloat32),
             plan_classic(operands, VELTActivationFunctionPReLUPerChannel, filter.threads()),
             kernel_operands<3>(operands), filter.threads());
}

// A batch without gaps is one run. Its length, or 0.
size_t single_run(const activation_filter& filter, const filter_call& call) {
  const size_t n = filter.packed_size;
  if (call.batch_size == 1) return n;
  return call.in_stride == n && call.out_stride == n ? n * call.batch_size : 0;
}

int check_types(const activation_layer_parameters& layer, bool in_place) {
  const VELTNDArrayDescriptor &in = layer.input_desc, &out = layer.output_desc;
  const bool is_copy = in.data_type == out.data_type && layer.activation.function == VELTActivationFunctionIdentity;
  // Indices can be read, but not written.
  if (element_bytes(out.data_type) == 0 ||
      (!is_copy && (is_indexed(out.data_type) || !has_element_access(in) || !has_element_access(out))))
    return refuse("VELT Activation: unsupported types for conversion");
  if (in_place && element_bits(out.data_type) > element_bits(in.data_type))
    return refuse(
        "VELT Activation: in-place activation layer is allowed only for output types with the same or smaller "
        "storage size");
  return 0;
}

}  // namespace

// Vectors of noise, or of choices from a vector of logarithms.
static int apply_gumbel(const activation_layer_parameters& layer, const filter_call& call) {
  const VELTNDArrayDescriptor &in = layer.input_desc, &out = layer.output_desc;
  if (listed_rank(out.layout) != 1 || in.data_type != VELTDataTypeFloat32 || out.data_type != VELTDataTypeFloat32)
    return refuse("VELT Activation Apply: activation function not supported");
  const VELTActivation& activation = layer.activation;
  const size_t n = out.size[0];
  auto* const results = static_cast<float*>(call.out);
  if (activation.function == VELTActivationFunctionGumbel && call.out_stride == n) {
    fill_gumbel_noise(results, n * call.batch_size, activation.alpha, activation.beta);
    return 0;
  }
  for (size_t b = 0; b < call.batch_size; ++b) {
    float* const result = results + b * call.out_stride;
    if (activation.function == VELTActivationFunctionGumbel)
      fill_gumbel_noise(result, n, activation.alpha, activation.beta);
    else
      gumbel_max_rows(result, n, static_cast<const float*>(call.in) + b * call.in_stride, in.size[0], {},
                      activation.alpha, activation.beta);
  }
  return 0;
}

static int apply_to_indices(const activation_filter& filter, const filter_call& call) {
  const looked_up_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return refuse("VELT Activation Apply: failed to allocate memory");
  activation_filter values = filter;
  values.layer.input_desc = in.descriptor();
  return activation_filter_apply_batch(values, {call.batch_size, in.data(), in.batch_stride(), call.out,
                                                call.out_stride});
}

int activation_filter_apply_batch(const activation_filter& filter, const filter_call& call) {
  if (!call.in || !call.out) return refuse("VELT Activation: invalid argument");
  const kept_filter_parameters& parameters = filter.parameters;
  const bool only_measures =
      parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory_count > 1 &&
      parameters.memory[1].measure_only;
  if (call.batch_size == 0 || only_measures) return 0;
  const activation_layer_parameters& layer = filter.layer;
  const bool in_place = call.in == call.out;
  if (const int status = check_types(layer, in_place)) return status;

  const VELTActivationFunction function = layer.activation.function;
  const size_t in_size = element_bytes(layer.input_desc.data_type);
  if (in_size == 0) return apply_to_indices(filter, call);
  if (is_gumbel(function)) return apply_gumbel(layer, call);
  if (is_integer_function(function)) {
    apply_bias_and_activation(VELTDataTypeFloat32, call.out, call.in, layer.activation, 0, 0);  // sends the message
    return -1;
  }
  const bool narrows_in_place = in_place && element_bytes(layer.output_desc.data_type) < in_size;
  // From front to back, nothing is overwritten before it is read.
  const size_t threads = narrows_in_place ? 1 : filter.threads();
  const bool converted = converts(layer);
  const activation_elements out{call.out, layer.output_desc.data_type, converted ? &layer.output_desc : nullptr};
  const activation_elements in{const_cast<void*>(call.in), layer.input_desc.data_type,
                               converted ? &layer.input_desc : nullptr};
  if (const size_t n = single_run(filter, call);
      n != 0 && !split_classic({1, 1, n, true}, is_transcendental(function), threads).parallel) {
    activate(layer.activation, out, in, n);
    return 0;
  }

  std::array<view, 2> operands;
  if (!make_operand(layer.output_desc, call.out, call.batch_size, call.out_stride, operands[0]) ||
      !make_operand(layer.input_desc, call.in, call.batch_size, call.in_stride, operands[1]) ||
      !same_sizes(operands[0], operands[1]))
    return refuse("VELT Activation Apply: Input and output tensor doesn't match\n");
  if (is_softmax(function)) return apply_to_sets(filter, operands, narrows_in_place);
  if (has_slopes_by_channel(layer) && !converted) {
    apply_slopes(filter, operands);
  } else if (has_slopes_by_channel(layer)) {
    const std::array<view, 3> walked{operands[0], operands[1], count_slopes(layer, operands[0])};
    parallel_elementwise(plan_classic(walked, function, threads), [&](const auto& offset, size_t n) {
      activate(with_slope(layer.activation, filter.channel_slopes, channel_at(offset[2])), out.from(offset[0]),
               in.from(offset[1]), n);
    }, threads);
  } else {
    run_activation(layer.activation, plan_classic(operands, function, threads), out, in, threads);
  }
  return 0;
}

// --- Backward ------------------------------------------------------------------------------------------------

namespace {

// The operands of a gradient, in this order.
enum { in_delta, out_delta, forward };

struct layer_gradient {
  std::array<view, 3> operands;
  VELTNDArrayDescriptor values[3];   // what their elements mean
  bool forward_is_input;   // else it is the output of the forward call
  bool accumulate;
  double* slope_deltas;    // null, or one for each slope
  const float* slopes;     // null, or one for each channel
  size_t pixels;           // 0, or those of each channel in a run that has several
};

bool is_present(const VELTNDArrayDescriptor* delta) { return delta && delta->data && delta->size[0] != 0; }

// One piece of a run, in blocks where something must be staged or summed.
void differentiate(const VELTActivation& activation, const layer_gradient& g, const std::array<ptrdiff_t, 4>& offset,
                   size_t n) {
  const auto type = [&](size_t i) { return g.operands[i].data_type; };
  const bool has_in_delta = g.operands[in_delta].data;
  const bool direct = type(out_delta) == type(forward) && is_floating(type(forward)) &&
                      (!has_in_delta || type(in_delta) == type(forward));
  const VELTDataType computed = direct ? type(forward) : VELTDataType{VELTDataTypeFloat32};
  const VELTNDArrayDescriptor fp32 = elements_of_type(VELTDataTypeFloat32);
  alignas(64) float staged[3][block];
  const size_t most = g.pixels != 0 ? block / g.pixels * g.pixels : block;
  const size_t step = direct && !g.slope_deltas ? n : most;
  for (size_t i = 0; i < n; i += step) {
    const size_t count = std::min(step, n - i);
    void *data[3] = {}, *used[3] = {};
    for (size_t k = has_in_delta ? in_delta : out_delta; k < 3; ++k) {
      data[k] = element_ptr(g.operands[k], offset[k] + static_cast<ptrdiff_t>(i));
      used[k] = direct ? data[k] : staged[k];
      if (!direct && (k != in_delta || g.accumulate))
        convert_descriptor_elements(staged[k], fp32, data[k], g.values[k], count);
    }
    const size_t channel = g.pixels != 0 ? (static_cast<size_t>(offset[3]) + i) / g.pixels : channel_at(offset[3]);
    activation_backward_operands call{.data_type = computed, .out_delta = used[out_delta], .in_delta_type = computed,
                                      .in_delta = used[in_delta], .accumulate = g.accumulate,
                                      .alpha_delta = g.slope_deltas ? g.slope_deltas + channel : nullptr,
                                      .slopes = g.pixels != 0 ? g.slopes + channel : nullptr, .slope_run = g.pixels};
    (g.forward_is_input ? call.in : call.out) = used[forward];
    apply_activation_backward(with_slope(activation, g.slopes, channel), call, count);
    if (!direct && has_in_delta)
      convert_descriptor_elements(data[in_delta], g.values[in_delta], staged[in_delta], fp32, count);
  }
}

// Short runs, `steps` from each to the next: some at a time are gathered, and their gradients put back.
void differentiate_apart(const VELTActivation& activation, const layer_gradient& g, std::array<ptrdiff_t, 4> offset,
                         const std::array<ptrdiff_t, 4>& steps, size_t run, size_t runs) {
  constexpr size_t most = 512;
  alignas(64) std::byte gathered[3][most * sizeof(int64_t)];
  layer_gradient own = g;
  for (size_t k = 0; k < 3; ++k)
    if (g.operands[k].data) own.operands[k].data = gathered[k];
  // Items of a batch may share elements of the gradient, which add up one after another.
  const size_t together = steps[in_delta] < static_cast<ptrdiff_t>(run) ? 1 : most / run;
  for (size_t some; runs != 0; runs -= some) {
    some = std::min(runs, together);
    const auto move = [&](size_t k, bool back) {
      const size_t bytes = run * element_bytes(g.operands[k].data_type);
      const auto packed = static_cast<ptrdiff_t>(bytes), step = steps[k] * packed / static_cast<ptrdiff_t>(run);
      std::byte* const apart = element_ptr(g.operands[k], offset[k]);
      if (back) move_line(bytes, some, gathered[k], packed, apart, step);
      else move_line(bytes, some, apart, step, gathered[k], packed);
    };
    for (const size_t k : {size_t{out_delta}, size_t{forward}}) move(k, false);
    if (g.accumulate) move(in_delta, false);
    differentiate(activation, own, {0, 0, 0, offset[3]}, some * run);
    move(in_delta, true);
    for (size_t k = 0; k < 3; ++k) offset[k] += static_cast<ptrdiff_t>(some) * steps[k];
  }
}

bool has_slopes(const activation_filter& filter) {
  const VELTActivationFunction function = filter.layer.activation.function;
  return function == VELTActivationFunctionLeakyReLU ||
         (function == VELTActivationFunctionPReLUPerChannel && filter.channels() != 0);
}

bool check_slope_deltas(const activation_filter& filter, const VELTNDArrayDescriptor& deltas) {
  const size_t rank = listed_rank(deltas.layout);
  const size_t slopes = filter.channel_slopes ? filter.channels() : 1;
  if (rank <= 1 && deltas.size[0] == slopes && element_bytes(deltas.data_type) != 0) return true;
  return refuse<false>("VELT Activation Apply Backward: Weights Delta tensor (%zu x %zu) doesn't make sense\n", rank,
                       static_cast<size_t>(deltas.size[0]));
}

void store_slope_deltas(const VELTNDArrayDescriptor& deltas, const double* sums) {
  const VELTNDArrayDescriptor fp32 = elements_of_type(VELTDataTypeFloat32);
  const size_t stride = std::max<size_t>(1, deltas.stride[0]);
  for (size_t i = 0; i < deltas.size[0]; ++i) {
    void* const element = element_ptr(deltas, i * stride);
    float value = 0;
    if (accumulates(&deltas)) convert_descriptor_elements(&value, fp32, element, deltas, 1);
    value = static_cast<float>(static_cast<double>(value) + sums[i]);
    convert_descriptor_elements(element, deltas, &value, fp32, 1);
  }
}

// Every slope gets its sum from one thread, in order, so that no number of threads changes it.
int run_gradient(const activation_filter& filter, layer_gradient& g, const VELTNDArrayDescriptor* slope_deltas) {
  const VELTActivation activation = g.forward_is_input
                                        ? filter.layer.activation
                                        : with_stored_bounds(filter.layer.activation, filter.layer.output_desc);
  if (is_softmax(activation.function))
    return apply_softmax_backward(activation, softmax_axes(filter.layer, g.operands[0].rank),
                                  {g.operands, g.forward_is_input, g.accumulate}, filter.parameters, filter.threads());
  for (size_t i = 0; i < 3; ++i) g.values[i] = values_of(g.operands[i]);
  const std::array<view, 4> walked{g.operands[0], g.operands[1], g.operands[2],
                                   count_slopes(filter.layer, g.operands[0])};
  const size_t threads = slope_deltas && !g.slopes ? 1 : filter.threads();
  nest_plan<4> plan = plan_classic(walked, activation.function, threads);
  // Items of one element share it.
  if (plan.nest.run_length > 1 && (plan.broadcast[out_delta] || plan.broadcast[forward])) {
    plan.nest.add(plan.nest.run_length, {1, !plan.broadcast[out_delta], !plan.broadcast[forward], 0});
    plan.nest.run_length = 1;
    plan.split = undivided(plan.nest.run_count(), 1);
  }
  if (g.slopes) g.pixels = join_channels(plan);
  if (slope_deltas || g.pixels != 0) keep_channels_whole(plan, is_transcendental(activation.function), threads);
  if (!slope_deltas) {
    if (g.pixels == 0 && plan.nest.run_length <= longest_apart && plan.nest.rank != 0 && plan.nest.stride[3][0] == 0) {
      parallel_inner_loops(plan, [&](const auto& offset, const auto& steps, size_t n, size_t runs) {
        differentiate_apart(activation, g, offset, steps, n, runs);
      }, threads);
      return 0;
    }
    plan.split = refined(plan.split, plan.nest.run_length);
  }
  if (g.pixels != 0) plan.split.columns_per_chunk = round_up(plan.split.columns_per_chunk, g.pixels);
  std::optional<call_memory> sums;
  if (slope_deltas) {
    sums.emplace(filter.parameters, slope_deltas->size[0], sizeof(double));
    if (!sums->data) return refuse("VELT Activation Apply Backward: failed to allocate memory");
    g.slope_deltas = static_cast<double*>(sums->data);
    std::fill_n(g.slope_deltas, slope_deltas->size[0], 0.0);
  }
  parallel_runs(plan, [&](const auto& offset, size_t n) { differentiate(activation, g, offset, n); }, threads);
  if (slope_deltas) store_slope_deltas(*slope_deltas, g.slope_deltas);
  return 0;
}

}  // namespace

static int differentiate_at_indices(const activation_filter& filter, const filter_call& call,
                                    const filter_gradients& deltas) {
  const looked_up_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return refuse("VELT Activation Apply Backward: failed to allocate memory");
  activation_filter values = filter;
  values.layer.input_desc = in.descriptor();
  return activation_filter_apply_backward_batch(
      values, {call.batch_size, in.data(), in.batch_stride(), call.out, call.out_stride}, deltas);
}

// Slopes that aren't negative leave the signs, and the gradient of the input reads no more.
static bool only_signs_count(const activation_filter& filter, const filter_gradients& deltas) {
  return filter.channel_slopes && !is_present(deltas.weights_delta) &&
         std::all_of(filter.channel_slopes, filter.channel_slopes + filter.channels(), [](float s) { return s >= 0; });
}

int activation_filter_apply_backward_batch(const activation_filter& filter, const filter_call& call,
                                           const filter_gradients& deltas) {
  if (call.in && call.in == call.out && !only_signs_count(filter, deltas))    // the forward call has left no input
    return activation_filter_apply_backward_batch(filter, {call.batch_size, nullptr, 0, call.out, call.out_stride},
                                                  deltas);
  if (!call.in && !call.out)
    return refuse("VELT Activation Apply Backward: At least one of in or out must be non-NULL");
  if (!deltas.out_delta || !deltas.out_delta->data)
    return refuse("VELT Activation Apply Backward: out_delta must not be NULL");
  if (call.batch_size == 0) return 0;
  if (filter.parameters.flags & VELTFlagsPreallocatedMemory)
    return refuse("VELT Activation Backward: preallocated memory isn't supported");
  const activation_layer_parameters& layer = filter.layer;
  if (is_indexed(layer.input_desc.data_type)) return differentiate_at_indices(filter, call, deltas);
  const VELTNDArrayDescriptor* const slopes = is_present(deltas.weights_delta) ? deltas.weights_delta : nullptr;
  const bool needs_input = activation_backward_needs_input(layer.activation, slopes);
  if (!call.in && needs_input) return refuse("VELT Activation Apply Backward: Input is required");
  if (slopes && !has_slopes(filter)) return refuse("VELT Activation Backward: Weights Delta not supported");
  if (deltas.bias_delta) return refuse("VELT Activation Apply Backward: Bias Delta not supported");
  const bool has_in_delta = is_present(deltas.in_delta);
  if (!has_in_delta && !slopes) return 0;
  if (has_in_delta && deltas.in_delta->data == deltas.out_delta->data &&
      element_bytes(deltas.in_delta->data_type) != element_bytes(deltas.out_delta->data_type))
    return refuse(
        "VELT Activation Apply Backward: in place operation for none matching data sizes isn't supported");

  // Of two forward tensors, the input is taken, unless only the output needs no conversion or is the softmax itself.
  const bool prefers_output =
      is_softmax(layer.activation.function) || (layer.input_desc.data_type != VELTDataTypeFloat32 &&
                                                layer.output_desc.data_type == VELTDataTypeFloat32);
  const bool uses_input = call.in && (needs_input || !call.out || !prefers_output);
  layer_gradient g{{}, {}, uses_input, accumulates(deltas.in_delta), nullptr, filter.channel_slopes, 0};
  const auto operand = [&](size_t i, const VELTNDArrayDescriptor& descriptor, const void* data, size_t stride) {
    return make_operand(descriptor, data, call.batch_size, stride, g.operands[i]);
  };
  view in, out;
  if (!make_operand(layer.input_desc, call.in, call.batch_size, call.in_stride, in) ||
      !make_operand(layer.output_desc, call.out, call.batch_size, call.out_stride, out) ||
      !same_sizes(in, out))
    return refuse("VELT Activation Apply Backward: Input and output tensor doesn't match\n");
  g.operands[forward] = uses_input ? in : out;
  if (has_in_delta && (is_indexed(deltas.in_delta->data_type) ||
                       !operand(in_delta, *deltas.in_delta, deltas.in_delta->data, deltas.in_delta_stride) ||
                       !same_sizes(g.operands[in_delta], in)))
    return refuse("VELT Activation Apply Backward: In Delta tensor doesn't match\n");
  if (!operand(out_delta, *deltas.out_delta, deltas.out_delta->data, deltas.out_delta_stride) ||
      !same_sizes(g.operands[out_delta], in))
    return refuse("VELT Activation Apply Backward: Out Delta tensor doesn't match\n");
  if (slopes && !check_slope_deltas(filter, *slopes)) return -1;
  if (is_integer_function(layer.activation.function) || is_gumbel(layer.activation.function)) {
    apply_activation_backward(layer.activation, {}, 0);  // sends the message
    return -1;
  }
  if (!has_in_delta) {
    g.operands[in_delta] = g.operands[out_delta];
    g.operands[in_delta].data = nullptr;
  }
  return run_gradient(filter, g, slopes);
}

}  // namespace velt
