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
#include "ops/activation/classic/softmax_groups.h"
#include "ops/activation/run_activation.h"
#include "ops/arithmetic/run_kernel.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace velt {
namespace {

constexpr size_t gradient_block_size = 2048;  // number of elements that are converted to fp32 at a time

bool is_gumbel(VELTActivationFunction function) {
  return function == VELTActivationFunctionGumbel || function == VELTActivationFunctionGumbelMax;
}
// Whether this is an activation function of integers. Such functions can be in serialized graphs, but can't be
// executed.
bool is_integer_function(VELTActivationFunction function) {
  return function == VELTActivationFunctionIntegerLinearSaturate ||
         function == VELTActivationFunctionIntegerLinearSaturatePerChannel;
}

// --- Operands ------------------------------------------------------------------------------------------------

// Converts a descriptor to a view. If there are several batch items, the batch is the last dimension. Returns false if
// the layout isn't supported.
bool make_operand_view(VELTNDArrayDescriptor descriptor, const void* data, size_t batch_size, size_t batch_stride,
                       view& tensor) {
  ndarray_fill_default_strides(descriptor);
  if (element_bytes(descriptor.data_type) == 0 || ndarray_to_canonical(descriptor, tensor) != 0) return false;
  tensor.data = const_cast<void*>(data);
  if (batch_size > 1) tensor = add_batch_dimension(tensor, batch_size, batch_stride);
  return true;
}

// Returns a bit mask of the dimensions that a softmax layer covers. If the layer's own mask is 0, these are the default
// dimensions. If it isn't 0, but has no valid dimension, returns all dimensions.
uint32_t find_softmax_axes(const activation_layer_parameters& layer, size_t rank) {
  const VELTNDArrayDescriptor& in = layer.input_desc;
  uint32_t axis_mask = static_cast<uint32_t>(layer.axis_mask);
  if (axis_mask == 0) axis_mask = in.layout == VELTDataLayoutImageCHW ? default_softmax_axes_of_image(in.size) : 1;
  const uint32_t all_axes_mask = (1u << rank) - 1;
  axis_mask = swap_matrix_axis_bits(in.layout, axis_mask) & all_axes_mask;
  return axis_mask ? axis_mask : all_axes_mask;
}

bool has_channel_slopes(const activation_layer_parameters& layer) {
  return layer.activation.function == VELTActivationFunctionPReLUPerChannel;
}
// Returns a view without data that maps each element of the output to the index of its slope (see
// `make_channel_index_view`). An image has one slope for each channel, which is dimension 2.
view make_slope_index_view(const activation_layer_parameters& layer, const view& output,
                           ptrdiff_t stride = channel_step) {
  return make_channel_index_view(output, has_channel_slopes(layer) ? 2 : output.rank, stride);
}

// Merges several channels into one run of contiguous elements if each channel has few pixels. A kernel call for each
// channel would take longer than the computation. Returns the number of pixels per channel, or 0 if nothing was merged.
size_t merge_channels_into_runs(nest_plan<4>& plan) {
  loop_nest<4>& nest = plan.nest;
  const size_t pixels_per_channel = nest.run_length;
  for (size_t k = 0; k < nest.rank && pixels_per_channel < 256; ++k) {
    const auto is_contiguous = [&](size_t i) {
      return nest.stride[i][k] == static_cast<ptrdiff_t>(pixels_per_channel);
    };
    if (nest.stride[3][k] == 0 || !is_contiguous(0) || !is_contiguous(1) || !is_contiguous(2)) continue;
    nest.run_length *= nest.size[k];
    nest.remove_dimension(k);
    plan.is_broadcast = {};
    return pixels_per_channel;
  }
  return 0;
}

// Splits the work for threads so that a single thread processes all elements of a channel, in order.
template <size_t N> void split_by_channels(nest_plan<N>& plan, bool transcendental, size_t threads) {
  loop_nest<N>& nest = plan.nest;
  size_t channel_count = 1;
  for (size_t k = 0; k < nest.rank; ++k) {
    if (nest.stride[N - 1][k] == 0) continue;
    channel_count = nest.size[k];
    std::array<ptrdiff_t, N> strides;
    for (size_t i = 0; i < N; ++i) strides[i] = nest.stride[i][k];
    nest.remove_dimension(k);
    nest.add_dimension(channel_count, strides);
    break;
  }
  const bool has_channels_in_run = !plan.is_broadcast[N - 1];
  plan.split = split_filter_work(
      {channel_count, nest.run_count() / channel_count, nest.run_length, has_channels_in_run},
                                 transcendental, threads);
}

// --- Forward -------------------------------------------------------------------------------------------------

// Whether elements must be converted to fp32 and back. Kernels support operands directly if both have the same
// floating-point type.
bool needs_conversion(const activation_layer_parameters& layer) {
  const VELTDataType type = layer.input_desc.data_type;
  return layer.activation.function == VELTActivationFunctionIdentity || type != layer.output_desc.data_type ||
         !is_floating(type);
}

int apply_softmax_layer(const activation_filter& filter, std::array<view, 2> operands, bool overwrites_wider_input) {
  view& in = operands[1];
  std::optional<call_scratch> input_copy;
  // If the output overwrites the input, and its elements are smaller, results would overwrite input elements before
  // they are read. So the input is copied first.
  if (overwrites_wider_input) {
    const size_t size = element_bytes(in.data_type);
    input_copy.emplace(filter.parameters, spanned_elements(in), size);
    if (!input_copy->data) return report_failure("VELT Activation Apply: failed to allocate memory");
    in.data = std::memcpy(input_copy->data, in.data, *spanned_elements(in) * size);
  }
  return apply_softmax(filter.layer.activation, find_softmax_axes(filter.layer, in.rank), operands, filter.parameters,
                       filter.thread_count());
}

void apply_channel_slopes(const activation_filter& filter, const std::array<view, 2>& tensors) {
  const VELTDataType type = tensors[0].data_type;
  std::array<view, 3> operands{tensors[0], tensors[1], make_slope_index_view(filter.layer, tensors[0], 1)};
  operands[2].data = filter.channel_slopes;
  operands[2].data_type = VELTDataTypeFloat32;
  run_kernel(get_channelwise_kernel(VELTActivationFunctionPReLUPerChannel, type, VELTDataTypeFloat32),
             plan_classic_activation(operands, VELTActivationFunctionPReLUPerChannel, filter.thread_count()),
             kernel_operands<3>(operands), filter.thread_count());
}

// Returns the number of elements in the whole batch if these are contiguous in both tensors, otherwise 0.
size_t find_contiguous_batch_length(const activation_filter& filter, const filter_call& call) {
  const size_t n = filter.contiguous_element_count;
  if (call.batch_size == 1) return n;
  return call.in_stride == n && call.out_stride == n ? n * call.batch_size : 0;
}

int check_types(const activation_layer_parameters& layer, bool in_place) {
  const VELTNDArrayDescriptor &in = layer.input_desc, &out = layer.output_desc;
  const bool is_copy = in.data_type == out.data_type && layer.activation.function == VELTActivationFunctionIdentity;
  // Tensors of palette indices can be read, but not written.
  if (element_bytes(out.data_type) == 0 ||
      (!is_copy && (is_indexed(out.data_type) || !can_read_elements(in) || !can_read_elements(out))))
    return report_failure("VELT Activation: unsupported types for conversion");
  if (in_place && element_bits(out.data_type) > element_bits(in.data_type))
    return report_failure(
        "VELT Activation: in-place activation layer is allowed only for output types with the same or smaller "
        "storage size");
  return 0;
}

}  // namespace

// Computes the functions Gumbel and GumbelMax. The first writes vectors of Gumbel noise. The second chooses random
// elements, whose probabilities are given by their logarithms.
static int apply_gumbel(const activation_layer_parameters& layer, const filter_call& call) {
  const VELTNDArrayDescriptor &in = layer.input_desc, &out = layer.output_desc;
  if (descriptor_size_count(out.layout) != 1 || in.data_type != VELTDataTypeFloat32 ||
      out.data_type != VELTDataTypeFloat32)
    return report_failure("VELT Activation Apply: activation function not supported");
  const VELTActivation& activation = layer.activation;
  const size_t n = out.size[0];
  auto* const results = static_cast<float*>(call.out);
  if (activation.function == VELTActivationFunctionGumbel && call.out_stride == n) {
    fill_gumbel_noise(results, n * call.batch_size, activation.alpha, activation.beta);
    return 0;
  }
  for (size_t b = 0; b < call.batch_size; ++b) {
    float* const item_result = results + b * call.out_stride;
    if (activation.function == VELTActivationFunctionGumbel)
      fill_gumbel_noise(item_result, n, activation.alpha, activation.beta);
    else
      gumbel_max_rows(item_result, n, static_cast<const float*>(call.in) + b * call.in_stride, in.size[0], {},
                      activation.alpha, activation.beta);
  }
  return 0;
}

static int apply_to_palette_indices(const activation_filter& filter, const filter_call& call) {
  const depalettized_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return report_failure("VELT Activation Apply: failed to allocate memory");
  activation_filter fp32_filter = filter;
  fp32_filter.layer.input_desc = in.descriptor();
  return activation_filter_apply_batch(fp32_filter, {call.batch_size, in.data(), in.batch_stride(), call.out,
                                                     call.out_stride});
}

int activation_filter_apply_batch(const activation_filter& filter, const filter_call& call) {
  if (!call.in || !call.out) return report_failure("VELT Activation: invalid argument");
  const stored_filter_parameters& parameters = filter.parameters;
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
    apply_bias_and_activation(VELTDataTypeFloat32, call.out, call.in, layer.activation, 0, 0);  // only logs an error
    return -1;
  }
  const bool overwrites_wider_input = in_place && element_bytes(layer.output_desc.data_type) < in_size;
  // If smaller results overwrite the inputs, a single thread must write them from front to back, after it has read the
  // inputs.
  const size_t threads = overwrites_wider_input ? 1 : filter.thread_count();
  const bool converts_elements = needs_conversion(layer);
  const activation_operand out{call.out, layer.output_desc.data_type, converts_elements ? &layer.output_desc : nullptr};
  const activation_operand in{const_cast<void*>(call.in), layer.input_desc.data_type,
                              converts_elements ? &layer.input_desc : nullptr};
  if (const size_t n = find_contiguous_batch_length(filter, call);
      n != 0 && !split_filter_work({1, 1, n, true}, is_transcendental(function), threads).parallel) {
    apply_activation(layer.activation, out, in, n);
    return 0;
  }

  std::array<view, 2> operands;
  if (!make_operand_view(layer.output_desc, call.out, call.batch_size, call.out_stride, operands[0]) ||
      !make_operand_view(layer.input_desc, call.in, call.batch_size, call.in_stride, operands[1]) ||
      !have_same_sizes(operands[0], operands[1]))
    return report_failure("VELT Activation Apply: Input and output tensor doesn't match\n");
  if (is_softmax(function)) return apply_softmax_layer(filter, operands, overwrites_wider_input);
  if (has_channel_slopes(layer) && !converts_elements) {
    apply_channel_slopes(filter, operands);
  } else if (has_channel_slopes(layer)) {
    const std::array<view, 3> operands_with_slope_index{operands[0], operands[1],
                                                        make_slope_index_view(layer, operands[0])};
    parallel_elementwise(
        plan_classic_activation(operands_with_slope_index, function, threads),
        [&](const auto& offset, size_t n) {
          apply_activation(with_channel_slope(layer.activation, filter.channel_slopes, channel_of_offset(offset[2])),
                           out.offset_by(offset[0]), in.offset_by(offset[1]), n);
        },
        threads);
  } else {
    run_planned_activation(layer.activation, plan_classic_activation(operands, function, threads), out, in, threads);
  }
  return 0;
}

// --- Backward ------------------------------------------------------------------------------------------------

namespace {

// Indices of the operands for computing a gradient. `forward_value` is the input or the output of the forward call.
enum { in_delta, out_delta, forward_value };

struct layer_gradient {
  std::array<view, 3> operands;
  VELTNDArrayDescriptor descriptors[3];  // data type, scale, bias and palette of each operand
  bool uses_forward_input;  // whether operand `forward_value` is the input of the forward call instead of its output
  bool accumulate;
  double* slope_deltas;    // gradients of the slopes, or null
  const float* slopes;     // one slope for each channel, or null
  size_t pixels_per_channel;  // number of pixels per channel, if runs have several channels; otherwise 0
};

bool is_present(const VELTNDArrayDescriptor* delta) { return delta && delta->data && delta->size[0] != 0; }

// Computes the gradient of `n` elements, beginning with the one at `offset`. Processes them in blocks if they must be
// converted to fp32, or if gradients of slopes are summed.
void compute_run_gradient(const VELTActivation& activation, const layer_gradient& gradient,
                          const std::array<ptrdiff_t, 4>& offset, size_t n) {
  const auto type_of = [&](size_t i) { return gradient.operands[i].data_type; };
  const bool has_in_delta = gradient.operands[in_delta].data;
  const bool uses_operands_in_place = type_of(out_delta) == type_of(forward_value) &&
                                      is_floating(type_of(forward_value)) &&
                                      (!has_in_delta || type_of(in_delta) == type_of(forward_value));
  const VELTDataType compute_type = uses_operands_in_place ? type_of(forward_value) : VELTDataType{VELTDataTypeFloat32};
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  alignas(64) float converted[3][gradient_block_size];
  const size_t max_block_length = gradient.pixels_per_channel != 0
                                      ? gradient_block_size / gradient.pixels_per_channel * gradient.pixels_per_channel
                                      : gradient_block_size;
  const size_t block_length = uses_operands_in_place && !gradient.slope_deltas ? n : max_block_length;
  for (size_t i = 0; i < n; i += block_length) {
    const size_t count = std::min(block_length, n - i);
    void *data[3] = {}, *kernel_data[3] = {};
    for (size_t k = has_in_delta ? in_delta : out_delta; k < 3; ++k) {
      data[k] = element_ptr(gradient.operands[k], offset[k] + static_cast<ptrdiff_t>(i));
      kernel_data[k] = uses_operands_in_place ? data[k] : converted[k];
      if (!uses_operands_in_place && (k != in_delta || gradient.accumulate))
        convert_descriptor_elements(converted[k], fp32, data[k], gradient.descriptors[k], count);
    }
    const size_t channel = gradient.pixels_per_channel != 0
                               ? (static_cast<size_t>(offset[3]) + i) / gradient.pixels_per_channel
                               : channel_of_offset(offset[3]);
    activation_backward_operands backward_operands{
        .data_type = compute_type,
        .out_delta = kernel_data[out_delta],
        .in_delta_type = compute_type,
        .in_delta = kernel_data[in_delta],
        .accumulates_in_delta = gradient.accumulate,
        .alpha_delta = gradient.slope_deltas ? gradient.slope_deltas + channel : nullptr,
        .slopes = gradient.pixels_per_channel != 0 ? gradient.slopes + channel : nullptr,
        .elements_per_slope = gradient.pixels_per_channel};
    (gradient.uses_forward_input ? backward_operands.in : backward_operands.out) = kernel_data[forward_value];
    apply_activation_backward(with_channel_slope(activation, gradient.slopes, channel), backward_operands, count);
    if (!uses_operands_in_place && has_in_delta)
      convert_descriptor_elements(data[in_delta], gradient.descriptors[in_delta], converted[in_delta], fp32, count);
  }
}

// Computes the gradients of several short runs. Copies the runs to contiguous buffers, and the results back, so that
// one kernel call can process many runs.
void compute_gradient_of_strided_runs(const VELTActivation& activation, const layer_gradient& gradient,
                                      std::array<ptrdiff_t, 4> offset, const std::array<ptrdiff_t, 4>& strides,
                                      size_t run_length, size_t run_count) {
  constexpr size_t max_elements = 512;
  alignas(64) std::byte packed_data[3][max_elements * sizeof(int64_t)];
  layer_gradient packed_gradient = gradient;
  for (size_t k = 0; k < 3; ++k)
    if (gradient.operands[k].data) packed_gradient.operands[k].data = packed_data[k];
  // If runs overlap in the gradient, because batch items share its elements, process one run at a time. So each run is
  // added to the result of the previous one.
  const size_t max_runs_per_call =
      strides[in_delta] < static_cast<ptrdiff_t>(run_length) ? 1 : max_elements / run_length;
  for (size_t count; run_count != 0; run_count -= count) {
    count = std::min(run_count, max_runs_per_call);
    const auto copy_runs = [&](size_t k, bool copies_back) {
      const size_t run_bytes = run_length * element_bytes(gradient.operands[k].data_type);
      const auto signed_run_bytes = static_cast<ptrdiff_t>(run_bytes),
                 byte_stride = strides[k] * signed_run_bytes / static_cast<ptrdiff_t>(run_length);
      std::byte* const strided_data = element_ptr(gradient.operands[k], offset[k]);
      if (copies_back) copy_segments(run_bytes, count, packed_data[k], signed_run_bytes, strided_data, byte_stride);
      else copy_segments(run_bytes, count, strided_data, byte_stride, packed_data[k], signed_run_bytes);
    };
    for (const size_t k : {size_t{out_delta}, size_t{forward_value}}) copy_runs(k, false);
    if (gradient.accumulate) copy_runs(in_delta, false);
    compute_run_gradient(activation, packed_gradient, {0, 0, 0, offset[3]}, count * run_length);
    copy_runs(in_delta, true);
    for (size_t k = 0; k < 3; ++k) offset[k] += static_cast<ptrdiff_t>(count) * strides[k];
  }
}

bool supports_slope_deltas(const activation_filter& filter) {
  const VELTActivationFunction function = filter.layer.activation.function;
  return function == VELTActivationFunctionLeakyReLU ||
         (function == VELTActivationFunctionPReLUPerChannel && filter.channel_count() != 0);
}

bool check_slope_deltas(const activation_filter& filter, const VELTNDArrayDescriptor& deltas) {
  const size_t rank = descriptor_size_count(deltas.layout);
  const size_t slope_count = filter.channel_slopes ? filter.channel_count() : 1;
  if (rank <= 1 && deltas.size[0] == slope_count && element_bytes(deltas.data_type) != 0) return true;
  return report_failure<false>("VELT Activation Apply Backward: Weights Delta tensor (%zu x %zu) doesn't make sense\n",
                               rank, static_cast<size_t>(deltas.size[0]));
}

void store_slope_deltas(const VELTNDArrayDescriptor& deltas, const double* sums) {
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  const size_t stride = std::max<size_t>(1, deltas.stride[0]);
  for (size_t i = 0; i < deltas.size[0]; ++i) {
    void* const element = element_ptr(deltas, i * stride);
    float value = 0;
    if (is_accumulated_gradient(&deltas)) convert_descriptor_elements(&value, fp32, element, deltas, 1);
    value = static_cast<float>(static_cast<double>(value) + sums[i]);
    convert_descriptor_elements(element, deltas, &value, fp32, 1);
  }
}

// Computes the gradients of the input and of the slopes. A single thread sums the gradient of a common slope, so that
// the result doesn't depend on the number of threads.
int compute_layer_gradient(const activation_filter& filter, layer_gradient& gradient,
                           const VELTNDArrayDescriptor* slope_deltas) {
  const VELTActivation activation = gradient.uses_forward_input
                                        ? filter.layer.activation
                                        : with_rounded_bounds(filter.layer.activation, filter.layer.output_desc);
  if (is_softmax(activation.function))
    return apply_softmax_backward(activation, find_softmax_axes(filter.layer, gradient.operands[0].rank),
                                  {gradient.operands, gradient.uses_forward_input, gradient.accumulate},
                                  filter.parameters, filter.thread_count());
  for (size_t i = 0; i < 3; ++i) gradient.descriptors[i] = element_descriptor_of(gradient.operands[i]);
  const std::array<view, 4> operands{gradient.operands[0], gradient.operands[1], gradient.operands[2],
                                     make_slope_index_view(filter.layer, gradient.operands[0])};
  const size_t threads = slope_deltas && !gradient.slopes ? 1 : filter.thread_count();
  nest_plan<4> plan = plan_classic_activation(operands, activation.function, threads);
  // Kernels don't support an operand in which several batch items share an element. In this case, each element is
  // processed as a run of its own.
  if (plan.nest.run_length > 1 && (plan.is_broadcast[out_delta] || plan.is_broadcast[forward_value])) {
    plan.nest.add_dimension(plan.nest.run_length,
                            {1, !plan.is_broadcast[out_delta], !plan.is_broadcast[forward_value], 0});
    plan.nest.run_length = 1;
    plan.split = make_single_chunk(plan.nest.run_count(), 1);
  }
  if (gradient.slopes) gradient.pixels_per_channel = merge_channels_into_runs(plan);
  if (slope_deltas || gradient.pixels_per_channel != 0)
    split_by_channels(plan, is_transcendental(activation.function), threads);
  if (!slope_deltas) {
    if (gradient.pixels_per_channel == 0 && plan.nest.run_length <= max_packed_run_length && plan.nest.rank != 0 &&
        plan.nest.stride[3][0] == 0) {
      parallel_inner_loops(plan, [&](const auto& offset, const auto& strides, size_t n, size_t run_count) {
        compute_gradient_of_strided_runs(activation, gradient, offset, strides, n, run_count);
      }, threads);
      return 0;
    }
    plan.split = refine_split(plan.split, plan.nest.run_length);
  }
  if (gradient.pixels_per_channel != 0)
    plan.split.run_chunk_length = round_up(plan.split.run_chunk_length, gradient.pixels_per_channel);
  std::optional<call_scratch> slope_sums;
  if (slope_deltas) {
    slope_sums.emplace(filter.parameters, slope_deltas->size[0], sizeof(double));
    if (!slope_sums->data) return report_failure("VELT Activation Apply Backward: failed to allocate memory");
    gradient.slope_deltas = static_cast<double*>(slope_sums->data);
    std::fill_n(gradient.slope_deltas, slope_deltas->size[0], 0.0);
  }
  parallel_runs(
      plan, [&](const auto& offset, size_t n) { compute_run_gradient(activation, gradient, offset, n); }, threads);
  if (slope_deltas) store_slope_deltas(*slope_deltas, gradient.slope_deltas);
  return 0;
}

}  // namespace

static int apply_backward_to_palette_indices(const activation_filter& filter, const filter_call& call,
                                             const filter_gradients& deltas) {
  const depalettized_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return report_failure("VELT Activation Apply Backward: failed to allocate memory");
  activation_filter fp32_filter = filter;
  fp32_filter.layer.input_desc = in.descriptor();
  return activation_filter_apply_backward_batch(
      fp32_filter, {call.batch_size, in.data(), in.batch_stride(), call.out, call.out_stride}, deltas);
}

// Whether the gradient depends on nothing but the signs of the input. If no slope is negative, the output has the same
// signs, so it can replace the input.
static bool needs_only_signs_of_input(const activation_filter& filter, const filter_gradients& deltas) {
  return filter.channel_slopes && !is_present(deltas.weights_delta) &&
         std::all_of(filter.channel_slopes, filter.channel_slopes + filter.channel_count(),
                     [](float s) { return s >= 0; });
}

int activation_filter_apply_backward_batch(const activation_filter& filter, const filter_call& call,
                                           const filter_gradients& deltas) {
  // If the output of the forward call has overwritten the input, the gradient is computed from the output alone.
  if (call.in && call.in == call.out && !needs_only_signs_of_input(filter, deltas))
    return activation_filter_apply_backward_batch(filter, {call.batch_size, nullptr, 0, call.out, call.out_stride},
                                                  deltas);
  if (!call.in && !call.out)
    return report_failure("VELT Activation Apply Backward: At least one of in or out must be non-NULL");
  if (!deltas.out_delta || !deltas.out_delta->data)
    return report_failure("VELT Activation Apply Backward: out_delta must not be NULL");
  if (call.batch_size == 0) return 0;
  if (filter.parameters.flags & VELTFlagsPreallocatedMemory)
    return report_failure("VELT Activation Backward: preallocated memory isn't supported");
  const activation_layer_parameters& layer = filter.layer;
  if (is_indexed(layer.input_desc.data_type)) return apply_backward_to_palette_indices(filter, call, deltas);
  const VELTNDArrayDescriptor* const slope_deltas = is_present(deltas.weights_delta) ? deltas.weights_delta : nullptr;
  const bool needs_input = activation_backward_needs_input(layer.activation, slope_deltas);
  if (!call.in && needs_input) return report_failure("VELT Activation Apply Backward: Input is required");
  if (slope_deltas && !supports_slope_deltas(filter))
    return report_failure("VELT Activation Backward: Weights Delta not supported");
  if (deltas.bias_delta) return report_failure("VELT Activation Apply Backward: Bias Delta not supported");
  const bool has_in_delta = is_present(deltas.in_delta);
  if (!has_in_delta && !slope_deltas) return 0;
  if (has_in_delta && deltas.in_delta->data == deltas.out_delta->data &&
      element_bytes(deltas.in_delta->data_type) != element_bytes(deltas.out_delta->data_type))
    return report_failure(
        "VELT Activation Apply Backward: in place operation for none matching data sizes isn't supported");

  // The gradient can be computed from the input or from the output of the forward call. If both are available, the
  // input is used. Exceptions are softmax, and layers where only the output is fp32.
  const bool prefers_output =
      is_softmax(layer.activation.function) || (layer.input_desc.data_type != VELTDataTypeFloat32 &&
                                                layer.output_desc.data_type == VELTDataTypeFloat32);
  const bool uses_input = call.in && (needs_input || !call.out || !prefers_output);
  layer_gradient gradient{{}, {}, uses_input, is_accumulated_gradient(deltas.in_delta), nullptr, filter.channel_slopes,
                          0};
  const auto set_operand = [&](size_t i, const VELTNDArrayDescriptor& descriptor, const void* data, size_t stride) {
    return make_operand_view(descriptor, data, call.batch_size, stride, gradient.operands[i]);
  };
  view in, out;
  if (!make_operand_view(layer.input_desc, call.in, call.batch_size, call.in_stride, in) ||
      !make_operand_view(layer.output_desc, call.out, call.batch_size, call.out_stride, out) ||
      !have_same_sizes(in, out))
    return report_failure("VELT Activation Apply Backward: Input and output tensor doesn't match\n");
  gradient.operands[forward_value] = uses_input ? in : out;
  if (has_in_delta && (is_indexed(deltas.in_delta->data_type) ||
                       !set_operand(in_delta, *deltas.in_delta, deltas.in_delta->data, deltas.in_delta_stride) ||
                       !have_same_sizes(gradient.operands[in_delta], in)))
    return report_failure("VELT Activation Apply Backward: In Delta tensor doesn't match\n");
  if (!set_operand(out_delta, *deltas.out_delta, deltas.out_delta->data, deltas.out_delta_stride) ||
      !have_same_sizes(gradient.operands[out_delta], in))
    return report_failure("VELT Activation Apply Backward: Out Delta tensor doesn't match\n");
  if (slope_deltas && !check_slope_deltas(filter, *slope_deltas)) return -1;
  if (is_integer_function(layer.activation.function) || is_gumbel(layer.activation.function)) {
    apply_activation_backward(layer.activation, {}, 0);  // called only to log the error
    return -1;
  }
  if (!has_in_delta) {
    gradient.operands[in_delta] = gradient.operands[out_delta];
    gradient.operands[in_delta].data = nullptr;
  }
  return compute_layer_gradient(filter, gradient, slope_deltas);
}

}  // namespace velt
