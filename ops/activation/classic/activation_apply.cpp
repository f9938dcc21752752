#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/inner_loops.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/channelwise.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/random/gumbel.h"
#include "ops/activation/classic/activation_filter.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/activation/classic/depalettized_tensor.h"
#include "ops/activation/classic/softmax_sets.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/run_kernel.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {
namespace {

constexpr size_t block_size = 2048;  // that a gradient converts to fp32 at a time

bool is_gumbel(VELTActivationFunction function) {
  return function == VELTActivationFunctionGumbel || function == VELTActivationFunctionGumbelMax;
}
// These functions only exist in stored records.
bool is_integer_function(VELTActivationFunction function) {
  return function == VELTActivationFunctionIntegerLinearSaturate ||
         function == VELTActivationFunctionIntegerLinearSaturatePerChannel;
}

// --- Operands ------------------------------------------------------------------------------------------------

// Converts a descriptor to a view whose last dimension is the batch. Returns false if the layout isn't supported.
bool make_operand(VELTNDArrayDescriptor descriptor, const void* data, size_t batch_size, size_t batch_stride,
                  view& tensor) {
  ndarray_fill_default_strides(descriptor);
  if (element_bytes(descriptor.data_type) == 0 || ndarray_to_canonical(descriptor, tensor) != 0) return false;
  tensor.data = const_cast<void*>(data);
  if (batch_size > 1) tensor = with_batch(tensor, batch_size, batch_stride);
  return true;
}

// Returns the dimensions of the views that a softmax covers. A mask without any valid dimension stands for all of them.
uint32_t softmax_axes(const activation_layer_parameters& layer, size_t rank) {
  const VELTNDArrayDescriptor& in = layer.input_desc;
  uint32_t axes = static_cast<uint32_t>(layer.axis_mask);
  if (axes == 0) axes = in.layout == VELTDataLayoutImageCHW ? default_softmax_axes_of_image(in.size) : 1;
  const uint32_t all_axes = (1u << rank) - 1;
  axes = swap_matrix_axis_bits(in.layout, axes) & all_axes;
  return axes ? axes : all_axes;
}

bool has_channel_slopes(const activation_layer_parameters& layer) {
  return layer.activation.function == VELTActivationFunctionPReLUPerChannel;
}
// Returns the operand that counts the slopes (see `make_channel_counter`). The channels of an image are dimension 2.
view make_slope_counter(const activation_layer_parameters& layer, const view& output, ptrdiff_t stride = channel_step) {
  return make_channel_counter(output, has_channel_slopes(layer) ? 2 : output.rank, stride);
}

// Merges adjacent channels with few pixels into one run, because calling a kernel for each channel would take longer
// than computing its pixels. Returns the number of pixels in a channel, or 0 if nothing was merged.
size_t merge_channels(nest_plan<4>& plan) {
  loop_nest<4>& nest = plan.nest;
  const size_t pixels = nest.run_length;
  for (size_t k = 0; k < nest.rank && pixels < 256; ++k) {
    const auto is_contiguous = [&](size_t i) { return nest.stride[i][k] == static_cast<ptrdiff_t>(pixels); };
    if (nest.stride[3][k] == 0 || !is_contiguous(0) || !is_contiguous(1) || !is_contiguous(2)) continue;
    nest.run_length *= nest.size[k];
    nest.remove(k);
    plan.broadcast = {};
    return pixels;
  }
  return 0;
}

// Splits the work so that one thread processes all elements of a channel, in order.
template <size_t N> void split_by_channels(nest_plan<N>& plan, bool transcendental, size_t threads) {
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

// Whether elements must be converted. If both types are the same floating-point type, kernels support it directly.
bool needs_conversion(const activation_layer_parameters& layer) {
  const VELTDataType type = layer.input_desc.data_type;
  return layer.activation.function == VELTActivationFunctionIdentity || type != layer.output_desc.data_type ||
         !is_floating(type);
}

int apply_softmax_layer(const activation_filter& filter, std::array<view, 2> operands, bool narrows_in_place) {
  view& in = operands[1];
  std::optional<call_memory> copy;
  if (narrows_in_place) {                // results would overwrite elements before they are read
    const size_t size = element_bytes(in.data_type);
    copy.emplace(filter.parameters, spanned_elements(in), size);
    if (!copy->data) return refuse("VELT Activation Apply: failed to allocate memory");
    in.data = std::memcpy(copy->data, in.data, *spanned_elements(in) * size);
  }
  return apply_softmax(filter.layer.activation, softmax_axes(filter.layer, in.rank), operands, filter.parameters,
                       filter.thread_count());
}

void apply_channel_slopes(const activation_filter& filter, const std::array<view, 2>& tensors) {
  const VELTDataType type = tensors[0].data_type;
  std::array<view, 3> operands{tensors[0], tensors[1], make_slope_counter(filter.layer, tensors[0], 1)};
  operands[2].data = filter.channel_slopes;
  operands[2].data_type = VELTDataTypeFloat32;
  run_kernel(get_channelwise_kernel(VELTActivationFunctionPReLUPerChannel, type, VELTDataTypeFloat32),
             plan_classic_activation(operands, VELTActivationFunctionPReLUPerChannel, filter.thread_count()),
             kernel_operands<3>(operands), filter.thread_count());
}

// Returns the length of the batch if it is a single run in both tensors, otherwise 0.
size_t single_run_length(const activation_filter& filter, const filter_call& call) {
  const size_t n = filter.packed_size;
  if (call.batch_size == 1) return n;
  return call.in_stride == n && call.out_stride == n ? n * call.batch_size : 0;
}

int check_types(const activation_layer_parameters& layer, bool in_place) {
  const VELTNDArrayDescriptor &in = layer.input_desc, &out = layer.output_desc;
  const bool is_copy = in.data_type == out.data_type && layer.activation.function == VELTActivationFunctionIdentity;
  // Palette indices can be read, but not written.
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

// Writes vectors of Gumbel noise, or of random choices from a vector of logarithms.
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

static int apply_to_palette_indices(const activation_filter& filter, const filter_call& call) {
  const depalettized_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return refuse("VELT Activation Apply: failed to allocate memory");
  activation_filter value_filter = filter;
  value_filter.layer.input_desc = in.descriptor();
  return activation_filter_apply_batch(value_filter, {call.batch_size, in.data(), in.batch_stride(), call.out,
                                                      call.out_stride});
}

int activation_filter_apply_batch(const activation_filter& filter, const filter_call& call) {
  if (!call.in || !call.out) return refuse("VELT Activation: invalid argument");
  const kept_filter_parameters& parameters = filter.parameters;
  const bool is_measure_only =
      parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory_count > 1 &&
      parameters.memory[1].measure_only;
  if (call.batch_size == 0 || is_measure_only) return 0;
  const activation_layer_parameters& layer = filter.layer;
  const bool in_place = call.in == call.out;
  if (const int status = check_types(layer, in_place)) return status;

  const VELTActivationFunction function = layer.activation.function;
  const size_t in_size = element_bytes(layer.input_desc.data_type);
  if (in_size == 0) return apply_to_palette_indices(filter, call);
  if (is_gumbel(function)) return apply_gumbel(layer, call);
  if (is_integer_function(function)) {
    apply_bias_and_activation(VELTDataTypeFloat32, call.out, call.in, layer.activation, 0, 0);  // logs the error
    return -1;
  }
  const bool narrows_in_place = in_place && element_bytes(layer.output_desc.data_type) < in_size;
  // A single thread writes from front to back, so that no element is overwritten before it is read.
  const size_t threads = narrows_in_place ? 1 : filter.thread_count();
  const bool converts_elements = needs_conversion(layer);
  const activation_operand out{call.out, layer.output_desc.data_type, converts_elements ? &layer.output_desc : nullptr};
  const activation_operand in{const_cast<void*>(call.in), layer.input_desc.data_type,
                              converts_elements ? &layer.input_desc : nullptr};
  if (const size_t n = single_run_length(filter, call);
      n != 0 && !split_classic({1, 1, n, true}, is_transcendental(function), threads).parallel) {
    apply_activation(layer.activation, out, in, n);
    return 0;
  }

  std::array<view, 2> operands;
  if (!make_operand(layer.output_desc, call.out, call.batch_size, call.out_stride, operands[0]) ||
      !make_operand(layer.input_desc, call.in, call.batch_size, call.in_stride, operands[1]) ||
      !same_sizes(operands[0], operands[1]))
    return refuse("VELT Activation Apply: Input and output tensor doesn't match\n");
  if (is_softmax(function)) return apply_softmax_layer(filter, operands, narrows_in_place);
  if (has_channel_slopes(layer) && !converts_elements) {
    apply_channel_slopes(filter, operands);
  } else if (has_channel_slopes(layer)) {
    const std::array<view, 3> counted_operands{operands[0], operands[1], make_slope_counter(layer, operands[0])};
    parallel_elementwise(
        plan_classic_activation(counted_operands, function, threads),
        [&](const auto& offset, size_t n) {
          apply_activation(with_channel_slope(layer.activation, filter.channel_slopes, channel_of_offset(offset[2])),
                           out.offset_by(offset[0]), in.offset_by(offset[1]), n);
        },
        threads);
  } else {
    run_activation(layer.activation, plan_classic_activation(operands, function, threads), out, in, threads);
  }
  return 0;
}

// --- Backward ------------------------------------------------------------------------------------------------

namespace {

// Indices of the operands of a gradient.
enum { in_delta, out_delta, forward };

struct layer_gradient {
  std::array<view, 3> operands;
  VELTNDArrayDescriptor descriptors[3];  // types, scales, biases and palettes
  bool forward_is_input;   // otherwise the output of the forward call
  bool accumulate;
  double* slope_deltas;    // null, or one for each slope
  const float* slopes;     // null, or one for each channel
  size_t pixels_per_channel;  // 0 if runs have a single channel
};

bool is_present(const VELTNDArrayDescriptor* delta) { return delta && delta->data && delta->size[0] != 0; }

// Computes the gradient of a part of a run: in blocks, if elements must be converted or gradients of slopes are summed.
void compute_gradient(const VELTActivation& activation, const layer_gradient& g, const std::array<ptrdiff_t, 4>& offset,
                      size_t n) {
  const auto type = [&](size_t i) { return g.operands[i].data_type; };
  const bool has_in_delta = g.operands[in_delta].data;
  const bool uses_operands_in_place = type(out_delta) == type(forward) && is_floating(type(forward)) &&
                                      (!has_in_delta || type(in_delta) == type(forward));
  const VELTDataType compute_type = uses_operands_in_place ? type(forward) : VELTDataType{VELTDataTypeFloat32};
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  alignas(64) float converted[3][block_size];
  const size_t max_block =
      g.pixels_per_channel != 0 ? block_size / g.pixels_per_channel * g.pixels_per_channel : block_size;
  const size_t block = uses_operands_in_place && !g.slope_deltas ? n : max_block;
  for (size_t i = 0; i < n; i += block) {
    const size_t count = std::min(block, n - i);
    void *data[3] = {}, *kernel_data[3] = {};
    for (size_t k = has_in_delta ? in_delta : out_delta; k < 3; ++k) {
      data[k] = element_ptr(g.operands[k], offset[k] + static_cast<ptrdiff_t>(i));
      kernel_data[k] = uses_operands_in_place ? data[k] : converted[k];
      if (!uses_operands_in_place && (k != in_delta || g.accumulate))
        convert_descriptor_elements(converted[k], fp32, data[k], g.descriptors[k], count);
    }
    const size_t channel = g.pixels_per_channel != 0 ? (static_cast<size_t>(offset[3]) + i) / g.pixels_per_channel
                                                     : channel_of_offset(offset[3]);
    activation_backward_operands call{.data_type = compute_type,
                                      .out_delta = kernel_data[out_delta],
                                      .in_delta_type = compute_type,
                                      .in_delta = kernel_data[in_delta],
                                      .accumulate = g.accumulate,
                                      .alpha_delta = g.slope_deltas ? g.slope_deltas + channel : nullptr,
                                      .slopes = g.pixels_per_channel != 0 ? g.slopes + channel : nullptr,
                                      .elements_per_slope = g.pixels_per_channel};
    (g.forward_is_input ? call.in : call.out) = kernel_data[forward];
    apply_activation_backward(with_channel_slope(activation, g.slopes, channel), call, count);
    if (!uses_operands_in_place && has_in_delta)
      convert_descriptor_elements(data[in_delta], g.descriptors[in_delta], converted[in_delta], fp32, count);
  }
}

// Computes the gradients of short runs with the given strides. Copies several runs at a time to contiguous buffers, and
// their results back.
void compute_gradient_of_strided_runs(const VELTActivation& activation, const layer_gradient& g,
                                      std::array<ptrdiff_t, 4> offset, const std::array<ptrdiff_t, 4>& strides,
                                      size_t run_length, size_t run_count) {
  constexpr size_t max_elements = 512;
  alignas(64) std::byte packed[3][max_elements * sizeof(int64_t)];
  layer_gradient packed_gradient = g;
  for (size_t k = 0; k < 3; ++k)
    if (g.operands[k].data) packed_gradient.operands[k].data = packed[k];
  // If batch items share elements of the gradient, these must be accumulated one run at a time.
  const size_t runs_per_pass = strides[in_delta] < static_cast<ptrdiff_t>(run_length) ? 1 : max_elements / run_length;
  for (size_t count; run_count != 0; run_count -= count) {
    count = std::min(run_count, runs_per_pass);
    const auto copy = [&](size_t k, bool copies_back) {
      const size_t run_bytes = run_length * element_bytes(g.operands[k].data_type);
      const auto packed_stride = static_cast<ptrdiff_t>(run_bytes),
                 byte_stride = strides[k] * packed_stride / static_cast<ptrdiff_t>(run_length);
      std::byte* const strided = element_ptr(g.operands[k], offset[k]);
      if (copies_back) copy_segments(run_bytes, count, packed[k], packed_stride, strided, byte_stride);
      else copy_segments(run_bytes, count, strided, byte_stride, packed[k], packed_stride);
    };
    for (const size_t k : {size_t{out_delta}, size_t{forward}}) copy(k, false);
    if (g.accumulate) copy(in_delta, false);
    compute_gradient(activation, packed_gradient, {0, 0, 0, offset[3]}, count * run_length);
    copy(in_delta, true);
    for (size_t k = 0; k < 3; ++k) offset[k] += static_cast<ptrdiff_t>(count) * strides[k];
  }
}

bool supports_slope_deltas(const activation_filter& filter) {
  const VELTActivationFunction function = filter.layer.activation.function;
  return function == VELTActivationFunctionLeakyReLU ||
         (function == VELTActivationFunctionPReLUPerChannel && filter.channel_count() != 0);
}

bool check_slope_deltas(const activation_filter& filter, const VELTNDArrayDescriptor& deltas) {
  const size_t rank = listed_rank(deltas.layout);
  const size_t slope_count = filter.channel_slopes ? filter.channel_count() : 1;
  if (rank <= 1 && deltas.size[0] == slope_count && element_bytes(deltas.data_type) != 0) return true;
  return refuse<false>("VELT Activation Apply Backward: Weights Delta tensor (%zu x %zu) doesn't make sense\n", rank,
                       static_cast<size_t>(deltas.size[0]));
}

void store_slope_deltas(const VELTNDArrayDescriptor& deltas, const double* sums) {
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  const size_t stride = std::max<size_t>(1, deltas.stride[0]);
  for (size_t i = 0; i < deltas.size[0]; ++i) {
    void* const element = element_ptr(deltas, i * stride);
    float value = 0;
    if (accumulates(&deltas)) convert_descriptor_elements(&value, fp32, element, deltas, 1);
    value = static_cast<float>(static_cast<double>(value) + sums[i]);
    convert_descriptor_elements(element, deltas, &value, fp32, 1);
  }
}

// The gradient of a slope is summed by one thread, in order, so it doesn't depend on the number of threads.
int execute_gradient(const activation_filter& filter, layer_gradient& g, const VELTNDArrayDescriptor* slope_deltas) {
  const VELTActivation activation = g.forward_is_input
                                        ? filter.layer.activation
                                        : with_rounded_bounds(filter.layer.activation, filter.layer.output_desc);
  if (is_softmax(activation.function))
    return apply_softmax_backward(activation, softmax_axes(filter.layer, g.operands[0].rank),
                                  {g.operands, g.forward_is_input, g.accumulate}, filter.parameters,
                                  filter.thread_count());
  for (size_t i = 0; i < 3; ++i) g.descriptors[i] = element_descriptor_of(g.operands[i]);
  const std::array<view, 4> operands{g.operands[0], g.operands[1], g.operands[2],
                                     make_slope_counter(filter.layer, g.operands[0])};
  const size_t threads = slope_deltas && !g.slopes ? 1 : filter.thread_count();
  nest_plan<4> plan = plan_classic_activation(operands, activation.function, threads);
  // If batch items share elements of an operand, which kernels don't support, each element becomes a run of its own.
  if (plan.nest.run_length > 1 && (plan.broadcast[out_delta] || plan.broadcast[forward])) {
    plan.nest.add(plan.nest.run_length, {1, !plan.broadcast[out_delta], !plan.broadcast[forward], 0});
    plan.nest.run_length = 1;
    plan.split = undivided(plan.nest.run_count(), 1);
  }
  if (g.slopes) g.pixels_per_channel = merge_channels(plan);
  if (slope_deltas || g.pixels_per_channel != 0)
    split_by_channels(plan, is_transcendental(activation.function), threads);
  if (!slope_deltas) {
    if (g.pixels_per_channel == 0 && plan.nest.run_length <= max_packed_run_length && plan.nest.rank != 0 &&
        plan.nest.stride[3][0] == 0) {
      parallel_inner_loops(plan, [&](const auto& offset, const auto& strides, size_t n, size_t run_count) {
        compute_gradient_of_strided_runs(activation, g, offset, strides, n, run_count);
      }, threads);
      return 0;
    }
    plan.split = refined(plan.split, plan.nest.run_length);
  }
  if (g.pixels_per_channel != 0)
    plan.split.columns_per_chunk = round_up(plan.split.columns_per_chunk, g.pixels_per_channel);
  std::optional<call_memory> slope_sums;
  if (slope_deltas) {
    slope_sums.emplace(filter.parameters, slope_deltas->size[0], sizeof(double));
    if (!slope_sums->data) return refuse("VELT Activation Apply Backward: failed to allocate memory");
    g.slope_deltas = static_cast<double*>(slope_sums->data);
    std::fill_n(g.slope_deltas, slope_deltas->size[0], 0.0);
  }
  parallel_runs(plan, [&](const auto& offset, size_t n) { compute_gradient(activation, g, offset, n); }, threads);
  if (slope_deltas) store_slope_deltas(*slope_deltas, g.slope_deltas);
  return 0;
}

}  // namespace

static int apply_backward_to_palette_indices(const activation_filter& filter, const filter_call& call,
                                             const filter_gradients& deltas) {
  const depalettized_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return refuse("VELT Activation Apply Backward: failed to allocate memory");
  activation_filter value_filter = filter;
  value_filter.layer.input_desc = in.descriptor();
  return activation_filter_apply_backward_batch(
      value_filter, {call.batch_size, in.data(), in.batch_stride(), call.out, call.out_stride}, deltas);
}

// Whether the gradient only depends on the signs of the input. If no slope is negative, these are also the signs of the
// output.
static bool needs_only_signs_of_input(const activation_filter& filter, const filter_gradients& deltas) {
  return filter.channel_slopes && !is_present(deltas.weights_delta) &&
         std::all_of(filter.channel_slopes, filter.channel_slopes + filter.channel_count(),
                     [](float s) { return s >= 0; });
}

int activation_filter_apply_backward_batch(const activation_filter& filter, const filter_call& call,
                                           const filter_gradients& deltas) {
  // The forward call has overwritten the input.
  if (call.in && call.in == call.out && !needs_only_signs_of_input(filter, deltas))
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
  if (is_indexed(layer.input_desc.data_type)) return apply_backward_to_palette_indices(filter, call, deltas);
  const VELTNDArrayDescriptor* const slope_deltas = is_present(deltas.weights_delta) ? deltas.weights_delta : nullptr;
  const bool needs_input = activation_backward_needs_input(layer.activation, slope_deltas);
  if (!call.in && needs_input) return refuse("VELT Activation Apply Backward: Input is required");
  if (slope_deltas && !supports_slope_deltas(filter))
    return refuse("VELT Activation Backward: Weights Delta not supported");
  if (deltas.bias_delta) return refuse("VELT Activation Apply Backward: Bias Delta not supported");
  const bool has_in_delta = is_present(deltas.in_delta);
  if (!has_in_delta && !slope_deltas) return 0;
  if (has_in_delta && deltas.in_delta->data == deltas.out_delta->data &&
      element_bytes(deltas.in_delta->data_type) != element_bytes(deltas.out_delta->data_type))
    return refuse(
        "VELT Activation Apply Backward: in place operation for none matching data sizes isn't supported");

  // If both forward tensors are there, the input is used, unless the function is a softmax or only the output is fp32.
  const bool prefers_output =
      is_softmax(layer.activation.function) || (layer.input_desc.data_type != VELTDataTypeFloat32 &&
                                                layer.output_desc.data_type == VELTDataTypeFloat32);
  const bool uses_input = call.in && (needs_input || !call.out || !prefers_output);
  layer_gradient g{{}, {}, uses_input, accumulates(deltas.in_delta), nullptr, filter.channel_slopes, 0};
  const auto set_operand = [&](size_t i, const VELTNDArrayDescriptor& descriptor, const void* data, size_t stride) {
    return make_operand(descriptor, data, call.batch_size, stride, g.operands[i]);
  };
  view in, out;
  if (!make_operand(layer.input_desc, call.in, call.batch_size, call.in_stride, in) ||
      !make_operand(layer.output_desc, call.out, call.batch_size, call.out_stride, out) ||
      !same_sizes(in, out))
    return refuse("VELT Activation Apply Backward: Input and output tensor doesn't match\n");
  g.operands[forward] = uses_input ? in : out;
  if (has_in_delta && (is_indexed(deltas.in_delta->data_type) ||
                       !set_operand(in_delta, *deltas.in_delta, deltas.in_delta->data, deltas.in_delta_stride) ||
                       !same_sizes(g.operands[in_delta], in)))
    return refuse("VELT Activation Apply Backward: In Delta tensor doesn't match\n");
  if (!set_operand(out_delta, *deltas.out_delta, deltas.out_delta->data, deltas.out_delta_stride) ||
      !same_sizes(g.operands[out_delta], in))
    return refuse("VELT Activation Apply Backward: Out Delta tensor doesn't match\n");
  if (slope_deltas && !check_slope_deltas(filter, *slope_deltas)) return -1;
  if (is_integer_function(layer.activation.function) || is_gumbel(layer.activation.function)) {
    apply_activation_backward(layer.activation, {}, 0);  // logs the error
    return -1;
  }
  if (!has_in_delta) {
    g.operands[in_delta] = g.operands[out_delta];
    g.operands[in_delta].data = nullptr;
  }
  return execute_gradient(filter, g, slope_deltas);
}

}  // namespace velt
