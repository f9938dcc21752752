#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/element_access.h"
#include "foundation/inner_loops.h"
#include "foundation/layout.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/channelwise.h"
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
  const uint32_t all_axes = (1u << rank) - 1;
  uint32_t axes = static_cast<uint32_t>(layer.axis_mask);
  if (axes == 0) axes = in.layout == VELTDataLayoutImageCHW ? default_softmax_axes_of_image(in.size) : 1;
  axes = swap_matrix_axis_bits(in.layout, axes) & all_axes;
  return axes != 0 ? axes : all_axes;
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

// --- Forward -------------------------------------------------------------------------------------------------

// The views of the output and the input.
using forward_views = std::array<view, 2>;

// Whether elements must be converted to fp32 and back. Kernels support operands directly if both have the same
// floating-point type.
bool needs_conversion(const activation_layer_parameters& layer) {
  const VELTDataType type = layer.input_desc.data_type;
  const bool is_copy = layer.activation.function == VELTActivationFunctionIdentity;
  return is_copy || type != layer.output_desc.data_type || !is_floating(type);
}

// Whether the output overwrites the input, and has smaller elements. Then some results overwrite input elements of
// higher indices, so the input must be read before.
bool overwrites_wider_input(const activation_layer_parameters& layer, const filter_call& call) {
  return call.in == call.out &&
         element_bytes(layer.output_desc.data_type) < element_bytes(layer.input_desc.data_type);
}

// If `needs_input_copy` is set, results would overwrite elements of the input before they are read, so the input is
// copied first.
int apply_softmax_layer(const activation_filter& filter, const forward_views& operands, bool needs_input_copy) {
  const uint32_t axes = find_softmax_axes(filter.layer, operands[1].rank);
  const VELTActivation& activation = filter.layer.activation;
  if (!needs_input_copy) return apply_softmax(activation, axes, operands, filter.parameters, filter.thread_count());

  const auto& [out, in] = operands;
  const size_t element_size = element_bytes(in.data_type);
  const std::optional<size_t> elements = spanned_elements(in);
  const call_scratch scratch(filter.parameters, elements, element_size);
  if (!scratch.data) return report_failure("VELT Activation Apply: failed to allocate memory");
  std::memcpy(scratch.data, in.data, *elements * element_size);
  view in_copy = in;
  in_copy.data = scratch.data;
  return apply_softmax(activation, axes, {out, in_copy}, filter.parameters, filter.thread_count());
}

// Applies a leaky ReLU with a slope for each channel. Output and input must have the same floating-point type.
void apply_channel_slopes(const activation_filter& filter, const forward_views& tensors) {
  constexpr VELTActivationFunction prelu = VELTActivationFunctionPReLUPerChannel;
  const auto& [out, in] = tensors;
  constexpr ptrdiff_t slope_stride = 1;
  std::array<view, 3> operands{out, in, make_slope_index_view(filter.layer, out, slope_stride)};
  view& slopes = operands[2];
  slopes.data = filter.channel_slopes;
  slopes.data_type = VELTDataTypeFloat32;
  run_kernel(get_channelwise_kernel(prelu, out.data_type, slopes.data_type),
             plan_classic_activation(operands, prelu, filter.thread_count()), kernel_operands<3>(operands),
             filter.thread_count());
}

// Applies a leaky ReLU with a slope for each channel, and converts the elements to fp32 and back.
void apply_channel_slopes_with_conversion(const activation_filter& filter, const forward_views& tensors,
                                          const activation_operand& out, const activation_operand& in,
                                          size_t threads) {
  const VELTActivation& activation = filter.layer.activation;
  const std::array<view, 3> operands{tensors[0], tensors[1], make_slope_index_view(filter.layer, tensors[0])};
  const auto process_run = [&](const auto& offset, size_t n) {
    const size_t channel = channel_of_offset(offset[2]);
    apply_activation(with_channel_slope(activation, filter.channel_slopes, channel), out.offset_by(offset[0]),
                     in.offset_by(offset[1]), n);
  };
  parallel_elementwise(plan_classic_activation(operands, activation.function, threads), process_run, threads);
}

// Returns the number of elements in the whole batch if these are contiguous in both tensors, otherwise 0.
size_t find_contiguous_batch_length(const activation_filter& filter, const filter_call& call) {
  const size_t item_length = filter.contiguous_element_count;
  if (call.batch_size == 1) return item_length;
  const bool are_items_adjacent = call.in_stride == item_length && call.out_stride == item_length;
  return are_items_adjacent ? item_length * call.batch_size : 0;
}

// Whether a single thread should process n contiguous elements.
bool needs_one_thread(VELTActivationFunction function, size_t n, size_t max_threads) {
  const grouped_runs single_run{
      .run_length = n, .can_split_runs = true, .is_transcendental = is_transcendental(function)};
  return !split_filter_work(single_run, max_threads).parallel;
}

// Logs an error and returns false if the layer doesn't support the types of its tensors.
bool check_types(const activation_layer_parameters& layer, bool in_place) {
  const VELTNDArrayDescriptor& in = layer.input_desc;
  const VELTNDArrayDescriptor& out = layer.output_desc;
  const bool is_copy = in.data_type == out.data_type && layer.activation.function == VELTActivationFunctionIdentity;
  // Tensors of palette indices can be read, but not written.
  const bool can_convert = !is_indexed(out.data_type) && can_read_elements(in) && can_read_elements(out);
  if (element_bytes(out.data_type) == 0 || (!is_copy && !can_convert))
    return report_failure<false>("VELT Activation: unsupported types for conversion");
  if (in_place && element_bits(out.data_type) > element_bits(in.data_type))
    return report_failure<false>(
        "VELT Activation: in-place activation layer is allowed only for output types with the same or smaller "
        "storage size");
  return true;
}

// Whether the caller only measures how much preallocated memory is needed.
bool only_measures_memory(const stored_filter_parameters& parameters) {
  const bool has_scratch_arena = parameters.flags & VELTFlagsPreallocatedMemory && parameters.memory_count > 1;
  return has_scratch_arena && parameters.memory[1].measure_only;
}

// Writes vectors of Gumbel noise.
void store_gumbel_noise(const activation_layer_parameters& layer, const filter_call& call) {
  const VELTActivation& activation = layer.activation;
  const size_t n = layer.output_desc.size[0];
  auto* const out = static_cast<float*>(call.out);
  if (call.out_stride == n) {
    fill_gumbel_noise(out, n * call.batch_size, activation.alpha, activation.beta);
    return;
  }
  for (size_t item = 0; item < call.batch_size; ++item)
    fill_gumbel_noise(out + item * call.out_stride, n, activation.alpha, activation.beta);
}

// Chooses random elements of the input, which has the logarithms of their probabilities, and writes their indices.
void store_gumbel_samples(const activation_layer_parameters& layer, const filter_call& call) {
  const VELTActivation& activation = layer.activation;
  constexpr gumbel_noise_buffer no_cache{};
  auto* const out = static_cast<float*>(call.out);
  const auto* const in = static_cast<const float*>(call.in);
  for (size_t item = 0; item < call.batch_size; ++item)
    gumbel_max_rows(out + item * call.out_stride, layer.output_desc.size[0], in + item * call.in_stride,
                    layer.input_desc.size[0], no_cache, activation.alpha, activation.beta);
}

int apply_gumbel(const activation_layer_parameters& layer, const filter_call& call) {
  const bool are_vectors = descriptor_size_count(layer.output_desc.layout) == 1;
  const bool are_fp32 =
      layer.input_desc.data_type == VELTDataTypeFloat32 && layer.output_desc.data_type == VELTDataTypeFloat32;
  if (!are_vectors || !are_fp32) return report_failure("VELT Activation Apply: activation function not supported");
  if (layer.activation.function == VELTActivationFunctionGumbel) store_gumbel_noise(layer, call);
  else store_gumbel_samples(layer, call);
  return 0;
}

// Logs the error that integer functions aren't supported, and returns -1.
int reject_integer_function(const VELTActivation& activation) {
  float* const no_values = nullptr;
  apply_bias_and_activation(no_values, activation, 0);
  return -1;
}

// Applies the function to tensors with any strides. `out` and `in` are the data pointers and types of the operands of
// `call`.
int apply_to_strided_tensors(const activation_filter& filter, const filter_call& call, const activation_operand& out,
                             const activation_operand& in, size_t threads) {
  const activation_layer_parameters& layer = filter.layer;
  const VELTActivation& activation = layer.activation;
  forward_views operands;
  if (!make_operand_view(layer.output_desc, call.out, call.batch_size, call.out_stride, operands[0]) ||
      !make_operand_view(layer.input_desc, call.in, call.batch_size, call.in_stride, operands[1]) ||
      !have_same_sizes(operands[0], operands[1]))
    return report_failure("VELT Activation Apply: Input and output tensor doesn't match\n");
  if (is_softmax(activation.function))
    return apply_softmax_layer(filter, operands, overwrites_wider_input(layer, call));
  if (!has_channel_slopes(layer))
    run_planned_activation(activation, plan_classic_activation(operands, activation.function, threads), out, in,
                           threads);
  else if (needs_conversion(layer)) apply_channel_slopes_with_conversion(filter, operands, out, in, threads);
  else apply_channel_slopes(filter, operands);
  return 0;
}

}  // namespace

// Converts the input to fp32, and applies a copy of the layer to the result.
static int apply_to_palette_indices(const activation_filter& filter, const filter_call& call) {
  const depalettized_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return report_failure("VELT Activation Apply: failed to allocate memory");
  // The copy keeps `contiguous_element_count`, which is 0 for inputs of less than 8 bits. So the call below plans its
  // loops for the fp32 input.
  activation_filter fp32_filter = filter;
  fp32_filter.layer.input_desc = in.descriptor();
  filter_call fp32_call = call;
  fp32_call.in = in.data();
  fp32_call.in_stride = in.batch_stride();
  return activation_filter_apply_batch(fp32_filter, fp32_call);
}

int activation_filter_apply_batch(const activation_filter& filter, const filter_call& call) {
  if (!call.in || !call.out) return report_failure("VELT Activation: invalid argument");
  if (call.batch_size == 0 || only_measures_memory(filter.parameters)) return 0;
  const activation_layer_parameters& layer = filter.layer;
  const VELTNDArrayDescriptor& in_descriptor = layer.input_desc;
  const VELTNDArrayDescriptor& out_descriptor = layer.output_desc;
  if (!check_types(layer, call.in == call.out)) return -1;

  const VELTActivationFunction function = layer.activation.function;
  const bool has_subbyte_input = element_bytes(in_descriptor.data_type) == 0;
  if (has_subbyte_input) return apply_to_palette_indices(filter, call);
  if (is_gumbel(function)) return apply_gumbel(layer, call);
  if (is_integer_function(function)) return reject_integer_function(layer.activation);

  // If smaller results overwrite the inputs, a single thread must write them from front to back, after it has read the
  // inputs.
  const size_t threads = overwrites_wider_input(layer, call) ? 1 : filter.thread_count();
  const bool converts_elements = needs_conversion(layer);
  const activation_operand out{call.out, out_descriptor.data_type, converts_elements ? &out_descriptor : nullptr};
  const activation_operand in{const_cast<void*>(call.in), in_descriptor.data_type,
                              converts_elements ? &in_descriptor : nullptr};
  const size_t contiguous_length = find_contiguous_batch_length(filter, call);
  if (contiguous_length != 0 && needs_one_thread(function, contiguous_length, threads)) {
    apply_activation(layer.activation, out, in, contiguous_length);
    return 0;
  }
  return apply_to_strided_tensors(filter, call, out, in, threads);
}

// --- Backward ------------------------------------------------------------------------------------------------

namespace {

// Indices of the operands for computing a gradient. `forward_value` is the input or the output of the forward call.
// `slope_index` is an operand of loop nests only. Its offsets tell which channel, and so which slope, an element has
// (see `make_channel_index_view`).
enum : size_t { in_delta, out_delta, forward_value, slope_index };

struct layer_gradient {
  std::array<view, 3> operands{};                // `in_delta` has no data if only the gradients of slopes are computed
  VELTNDArrayDescriptor descriptors[3] = {};     // data type, scale, bias and palette of each operand
  bool uses_forward_input = false;     // whether `forward_value` is the input of the forward call instead of its output
  bool accumulate = false;                       // whether the result is added to the old gradient of the input
  double* slope_deltas = nullptr;                // gradients of the slopes, or null
  const float* slopes = nullptr;                 // one slope for each channel, or null
  size_t pixels_per_channel = 0;                 // number of pixels per channel, if runs have several channels

  bool has_in_delta() const { return operands[in_delta].data; }
  // Kernels can access the operands directly if all have the same floating-point type.
  bool has_common_floating_type() const {
    const VELTDataType type = operands[forward_value].data_type;
    if (!is_floating(type) || operands[out_delta].data_type != type) return false;
    return !has_in_delta() || operands[in_delta].data_type == type;
  }
};

bool is_present(const VELTNDArrayDescriptor* delta) { return delta && delta->data && delta->size[0] != 0; }

// Maximum number of elements per kernel call, if elements are converted to fp32 or gradients of slopes are summed.
constexpr size_t gradient_block_size = 2048;

// The elements that a kernel call processes, and the channel of the first one.
struct gradient_block {
  std::array<void*, 3> data{};
  size_t element_count;
  size_t channel;
};

// Computes the gradient of a block whose operands all have the type `data_type`. If the block has elements of several
// channels, the kernel gets an array with their slopes. Otherwise, the slope is a parameter of the activation.
void compute_block_gradient(const VELTActivation& activation, const layer_gradient& gradient,
                            const gradient_block& block, VELTDataType data_type) {
  const bool has_merged_channels = gradient.pixels_per_channel != 0;
  activation_backward_operands operands{
      .data_type = data_type,
      .out_delta = block.data[out_delta],
      .in_delta_type = data_type,
      .in_delta = block.data[in_delta],
      .accumulates_in_delta = gradient.accumulate,
      .alpha_delta = gradient.slope_deltas ? gradient.slope_deltas + block.channel : nullptr,
      .slopes = has_merged_channels ? gradient.slopes + block.channel : nullptr,
      .elements_per_slope = gradient.pixels_per_channel};
  if (gradient.uses_forward_input) operands.in = block.data[forward_value];
  else operands.out = block.data[forward_value];
  apply_activation_backward(with_channel_slope(activation, gradient.slopes, block.channel), operands,
                            block.element_count);
}

// Converts a block of up to `gradient_block_size` elements to fp32, computes its gradient, and converts the result.
void compute_block_gradient_in_fp32(const VELTActivation& activation, const layer_gradient& gradient,
                                    const gradient_block& block) {
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  alignas(64) float converted[3][gradient_block_size];
  gradient_block fp32_block = block;
  const auto convert_to_fp32 = [&](size_t operand) {
    convert_descriptor_elements(converted[operand], fp32, block.data[operand], gradient.descriptors[operand],
                                block.element_count);
    fp32_block.data[operand] = converted[operand];
  };
  convert_to_fp32(out_delta);
  convert_to_fp32(forward_value);
  if (!gradient.has_in_delta()) {
    compute_block_gradient(activation, gradient, fp32_block, VELTDataTypeFloat32);
    return;
  }
  if (gradient.accumulate) convert_to_fp32(in_delta);
  fp32_block.data[in_delta] = converted[in_delta];
  compute_block_gradient(activation, gradient, fp32_block, VELTDataTypeFloat32);
  convert_descriptor_elements(block.data[in_delta], gradient.descriptors[in_delta], converted[in_delta], fp32,
                              block.element_count);
}

// Returns the channel of element i in the run that begins at `slope_offset` in operand `slope_index`.
size_t find_channel(const layer_gradient& gradient, ptrdiff_t slope_offset, size_t i) {
  if (gradient.pixels_per_channel == 0) return channel_of_offset(slope_offset);
  // Channels were merged into one run, so the offset is the index of an element in this run.
  return (static_cast<size_t>(slope_offset) + i) / gradient.pixels_per_channel;
}

// Computes the gradient of n contiguous elements. `offset` has the offset of the first one in each operand, and that of
// the last operand, `slope_index`, tells its channel. Processes the elements in blocks if they must be converted to
// fp32, or if gradients of slopes are summed. If channels were merged, blocks consist of complete channels. These are
// small enough for a block (see `merge_channels_into_runs`).
void compute_run_gradient(const VELTActivation& activation, const layer_gradient& gradient,
                          const std::array<ptrdiff_t, 4>& offset, size_t n) {
  const bool uses_operands_directly = gradient.has_common_floating_type();
  size_t block_length = gradient_block_size;
  if (uses_operands_directly && !gradient.slope_deltas) block_length = n;
  else if (gradient.pixels_per_channel != 0) block_length -= block_length % gradient.pixels_per_channel;
  for (size_t i = 0; i < n; i += block_length) {
    gradient_block block{.element_count = std::min(block_length, n - i),
                         .channel = find_channel(gradient, offset[slope_index], i)};
    // The operands are `in_delta`, which may be missing, `out_delta` and `forward_value`, in this order.
    for (size_t k = gradient.has_in_delta() ? in_delta : out_delta; k <= forward_value; ++k)
      block.data[k] = element_ptr(gradient.operands[k], offset[k] + static_cast<ptrdiff_t>(i));
    if (uses_operands_directly)
      compute_block_gradient(activation, gradient, block, gradient.operands[forward_value].data_type);
    else compute_block_gradient_in_fp32(activation, gradient, block);
  }
}

// Computes the gradients of several short runs, which must belong to the same channel. Copies the runs to contiguous
// buffers, and the results back, so that one kernel call can process many runs. For each operand, `first_offset` is the
// offset of the first run, and `strides` the distance between successive runs. The operand `in_delta` must have data.
void compute_gradient_of_strided_runs(const VELTActivation& activation, const layer_gradient& gradient,
                                      const std::array<ptrdiff_t, 4>& first_offset,
                                      const std::array<ptrdiff_t, 4>& strides, size_t run_length, size_t run_count) {
  constexpr size_t max_elements = 512, max_element_size = sizeof(int64_t);
  static_assert(max_packed_run_length <= max_elements);
  alignas(64) std::byte buffers[3][max_elements * max_element_size];
  layer_gradient packed_gradient = gradient;
  for (size_t k = 0; k < 3; ++k) packed_gradient.operands[k].data = buffers[k];
  const std::array<ptrdiff_t, 4> packed_offset{0, 0, 0, first_offset[slope_index]};    // the last one tells the channel
  const auto packed_stride = static_cast<ptrdiff_t>(run_length);
  // If runs overlap in the gradient, because batch items share its elements, process one run at a time. So each run is
  // added to the result of the previous one.
  const bool do_runs_overlap = strides[in_delta] < packed_stride;
  const size_t runs_per_call = do_runs_overlap ? 1 : max_elements / run_length;
  for (size_t first_run = 0; first_run < run_count; first_run += runs_per_call) {
    const size_t count = std::min(runs_per_call, run_count - first_run);
    const auto strided_runs_of = [&](size_t k) -> activation_operand {
      const view& tensor = gradient.operands[k];
      return {element_ptr(tensor, first_offset[k] + static_cast<ptrdiff_t>(first_run) * strides[k]), tensor.data_type};
    };
    const auto pack_runs = [&](size_t k) {
      const activation_operand packed_runs{buffers[k], gradient.operands[k].data_type};
      copy_runs(strided_runs_of(k), strides[k], packed_runs, packed_stride, run_length, count);
    };
    pack_runs(out_delta);
    pack_runs(forward_value);
    if (gradient.accumulate) pack_runs(in_delta);
    compute_run_gradient(activation, packed_gradient, packed_offset, count * run_length);
    const activation_operand packed_result{buffers[in_delta], gradient.operands[in_delta].data_type};
    copy_runs(packed_result, packed_stride, strided_runs_of(in_delta), strides[in_delta], run_length, count);
  }
}

// --- The loops of a gradient ---

// Merges several channels into one run of contiguous elements if each channel has few pixels. A kernel call for each
// channel would take longer than the computation. Returns the number of pixels per channel, or 0 if nothing was merged.
//
// The loops have four operands. The last one, `slope_index`, has no data and only has a stride along the channels: its
// offsets tell the channel of an element, and so its slope. Since the slope varies within merged runs, it isn't
// broadcast anymore.
size_t merge_channels_into_runs(nest_plan<4>& plan) {
  constexpr size_t min_pixels_per_call = 256;
  static_assert(min_pixels_per_call <= gradient_block_size);       // a block must have space for a merged channel
  loop_nest<4>& nest = plan.nest;
  const size_t pixels_per_channel = nest.run_length;
  if (pixels_per_channel >= min_pixels_per_call) return 0;
  for (size_t k = 0; k < nest.rank; ++k) {
    const bool is_channel_dimension = nest.stride[slope_index][k] != 0;
    const auto is_contiguous = [&](size_t operand) {
      return nest.stride[operand][k] == static_cast<ptrdiff_t>(pixels_per_channel);
    };
    if (!is_channel_dimension || !is_contiguous(in_delta) || !is_contiguous(out_delta) ||
        !is_contiguous(forward_value))
      continue;
    nest.run_length *= nest.size[k];
    nest.remove_dimension(k);
    plan.is_broadcast = {};
    return pixels_per_channel;
  }
  return 0;
}

// Makes the loop over the channels the outermost one. It is the only loop in which the slope changes, so it is the one
// in which the operand `slope_index` has a stride. Returns the number of channels, or 1 if there is no such loop.
size_t move_channels_to_outermost_loop(loop_nest<4>& nest) {
  for (size_t k = 0; k < nest.rank; ++k) {
    const bool is_channel_dimension = nest.stride[slope_index][k] != 0;
    if (!is_channel_dimension) continue;
    const size_t channel_count = nest.size[k];
    std::array<ptrdiff_t, 4> strides;
    for (size_t i = 0; i < 4; ++i) strides[i] = nest.stride[i][k];
    nest.remove_dimension(k);
    nest.add_dimension(channel_count, strides);
    return channel_count;
  }
  return 1;
}

// Splits the work for threads so that a single thread processes all elements of a channel, in order.
void split_by_channels(nest_plan<4>& plan, bool transcendental, size_t threads) {
  const size_t channel_count = move_channels_to_outermost_loop(plan.nest);
  const bool has_channels_in_run = !plan.is_broadcast[slope_index];
  const grouped_runs channels{.group_count = channel_count,
                              .runs_per_group = plan.nest.run_count() / channel_count,
                              .run_length = plan.nest.run_length,
                              .can_split_runs = has_channels_in_run,
                              .is_transcendental = transcendental};
  plan.split = split_filter_work(channels, threads);
}

// Returns the loops for computing the gradient of an activation. Their operands are the gradients of the input and the
// output, and the input or output of the forward call (`forward_value`). A fourth operand has no data: its offsets tell
// the channel of an element, and so its slope.
nest_plan<4> plan_gradient(const activation_layer_parameters& layer, const std::array<view, 3>& operands,
                           size_t threads) {
  const std::array<view, 4> nest_operands{operands[in_delta], operands[out_delta], operands[forward_value],
                                          make_slope_index_view(layer, operands[in_delta])};
  nest_plan<4> plan = plan_classic_activation(nest_operands, layer.activation.function, threads);
  const bool has_shared_elements = plan.is_broadcast[out_delta] || plan.is_broadcast[forward_value];
  if (plan.nest.run_length <= 1 || !has_shared_elements) return plan;
  // Kernels don't support an operand in which several batch items share an element. In this case, each element is
  // processed as a run of its own, and the outermost loop is that over the elements of the old runs.
  const auto element_stride = [&](size_t operand) { return ptrdiff_t{plan.is_broadcast[operand] ? 0 : 1}; };
  plan.nest.add_dimension(plan.nest.run_length, {1, element_stride(out_delta), element_stride(forward_value), 0});
  plan.nest.run_length = 1;
  plan.split = make_single_chunk(plan.nest.run_count(), plan.nest.run_length);
  return plan;
}

// --- Gradients of slopes ---

bool supports_slope_deltas(const activation_filter& filter) {
  const VELTActivationFunction function = filter.layer.activation.function;
  return function == VELTActivationFunctionLeakyReLU ||
         (function == VELTActivationFunctionPReLUPerChannel && filter.channel_count() != 0);
}

// Logs an error and returns false if `deltas` isn't a vector with an element for each slope.
bool check_slope_deltas(const activation_filter& filter, const VELTNDArrayDescriptor& deltas) {
  const size_t rank = descriptor_size_count(deltas.layout);
  const size_t slope_count = filter.channel_slopes ? filter.channel_count() : 1;
  if (rank <= 1 && deltas.size[0] == slope_count && element_bytes(deltas.data_type) != 0) return true;
  return report_failure<false>("VELT Activation Apply Backward: Weights Delta tensor (%zu x %zu) doesn't make sense\n",
                               rank, static_cast<size_t>(deltas.size[0]));
}

void store_slope_deltas(const VELTNDArrayDescriptor& deltas, const double* sums) {
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  constexpr size_t one_element = 1;
  const size_t stride = std::max<size_t>(1, deltas.stride[0]);
  for (size_t i = 0; i < deltas.size[0]; ++i) {
    void* const element = element_ptr(deltas, i * stride);
    float value = 0;
    if (is_accumulated_gradient(&deltas)) convert_descriptor_elements(&value, fp32, element, deltas, one_element);
    value = static_cast<float>(static_cast<double>(value) + sums[i]);
    convert_descriptor_elements(element, deltas, &value, fp32, one_element);
  }
}

// Executes the plan, and also computes the gradients of the slopes. The plan must give all elements with the same slope
// to a single thread, since it adds to the slope's gradient.
int compute_gradient_with_slope_deltas(const activation_filter& filter, const VELTActivation& activation,
                                       layer_gradient& gradient, const nest_plan<4>& plan,
                                       const VELTNDArrayDescriptor& slope_deltas, size_t threads) {
  const size_t slope_count = slope_deltas.size[0];
  const call_scratch sums(filter.parameters, slope_count, sizeof(double));
  if (!sums.data) return report_failure("VELT Activation Apply Backward: failed to allocate memory");
  gradient.slope_deltas = static_cast<double*>(sums.data);
  std::fill_n(gradient.slope_deltas, slope_count, 0.0);
  parallel_runs(
      plan, [&](const auto& offset, size_t n) { compute_run_gradient(activation, gradient, offset, n); }, threads);
  store_slope_deltas(slope_deltas, gradient.slope_deltas);
  return 0;
}

// --- The gradient of a layer ---

// Makes chunks consist of whole channels if several channels were merged into each run. Otherwise, `pixels_per_channel`
// is 0, and nothing changes.
void align_chunks_to_channels(work_split& split, size_t pixels_per_channel) {
  if (pixels_per_channel != 0) split.run_chunk_length = round_up(split.run_chunk_length, pixels_per_channel);
}

// Computes the gradients of the input and, if `slope_deltas` isn't null, of the slopes. If `gradient.slopes` isn't
// null, each channel has a slope of its own. Otherwise, all elements share the parameters of the activation.
//
// A run is a range of contiguous elements for one kernel call. Small channels are merged into longer runs. The gradient
// of a slope is a sum, so a single thread must process all elements of a channel.
int compute_elementwise_gradient(const activation_filter& filter, const VELTActivation& activation,
                                 layer_gradient& gradient, const VELTNDArrayDescriptor* slope_deltas) {
  for (size_t i = 0; i < 3; ++i) gradient.descriptors[i] = element_descriptor_of(gradient.operands[i]);
  // A single thread sums the gradient of a common slope, so that the result doesn't depend on the number of threads.
  const bool has_common_slope_delta = slope_deltas && !gradient.slopes;
  const size_t threads = has_common_slope_delta ? 1 : filter.thread_count();
  nest_plan<4> plan = plan_gradient(filter.layer, gradient.operands, threads);
  if (gradient.slopes) gradient.pixels_per_channel = merge_channels_into_runs(plan);
  const bool has_merged_channels = gradient.pixels_per_channel != 0;
  if (slope_deltas || has_merged_channels) split_by_channels(plan, is_transcendental(activation.function), threads);

  if (slope_deltas) {
    align_chunks_to_channels(plan.split, gradient.pixels_per_channel);
    return compute_gradient_with_slope_deltas(filter, activation, gradient, plan, *slope_deltas, threads);
  }

  const bool has_short_runs = plan.nest.rank != 0 && plan.nest.run_length <= max_packed_run_length;
  const bool have_same_slope = has_short_runs && !has_merged_channels && plan.nest.stride[slope_index][0] == 0;
  if (have_same_slope) {                         // successive short runs are processed together
    const auto process_runs = [&](const auto& offset, const auto& strides, size_t run_length, size_t run_count) {
      compute_gradient_of_strided_runs(activation, gradient, offset, strides, run_length, run_count);
    };
    parallel_inner_loops(plan, process_runs, threads);
    return 0;
  }

  plan.split = refine_split(plan.split, plan.nest.run_length);
  align_chunks_to_channels(plan.split, gradient.pixels_per_channel);
  parallel_runs(
      plan, [&](const auto& offset, size_t n) { compute_run_gradient(activation, gradient, offset, n); }, threads);
  return 0;
}

// Computes the gradient of the input and, if `slope_deltas` isn't null, those of the slopes. If they are computed from
// the output of the forward call, which was rounded, the bounds of the function must be rounded, too.
int compute_layer_gradient(const activation_filter& filter, layer_gradient& gradient,
                           const VELTNDArrayDescriptor* slope_deltas) {
  const activation_layer_parameters& layer = filter.layer;
  const VELTActivation activation =
      gradient.uses_forward_input ? layer.activation : with_rounded_bounds(layer.activation, layer.output_desc);
  if (!is_softmax(activation.function))
    return compute_elementwise_gradient(filter, activation, gradient, slope_deltas);
  const uint32_t axes = find_softmax_axes(layer, gradient.operands[in_delta].rank);
  const softmax_gradient softmax{.operands = gradient.operands,
                                 .uses_forward_input = gradient.uses_forward_input,
                                 .accumulate = gradient.accumulate};
  return apply_softmax_backward(activation, axes, softmax, filter.parameters, filter.thread_count());
}

// --- Checks of a backward call ---

// Whether the gradient depends on nothing but the signs of the input. If no slope is negative, the output has the same
// signs, so it can replace the input.
bool needs_only_signs_of_input(const activation_filter& filter, const filter_gradients& deltas) {
  if (!filter.channel_slopes || is_present(deltas.weights_delta)) return false;
  return std::all_of(filter.channel_slopes, filter.channel_slopes + filter.channel_count(),
                     [](float slope) { return slope >= 0; });
}

// The gradient can be computed from the input or from the output of the forward call. If both are available, the input
// is used. Exceptions are softmax, and layers where only the output is fp32.
bool should_use_forward_input(const activation_layer_parameters& layer, const filter_call& call, bool needs_input) {
  if (!call.in) return false;
  if (needs_input || !call.out) return true;
  const bool is_only_output_fp32 =
      layer.input_desc.data_type != VELTDataTypeFloat32 && layer.output_desc.data_type == VELTDataTypeFloat32;
  return !is_softmax(layer.activation.function) && !is_only_output_fp32;
}

// Sets `tensor` to a view of a gradient. Returns false if the layout isn't supported or the sizes differ from those of
// the forward input.
bool make_delta_view(const VELTNDArrayDescriptor& delta, size_t batch_size, size_t batch_stride,
                     const view& forward_input, view& tensor) {
  return make_operand_view(delta, delta.data, batch_size, batch_stride, tensor) &&
         have_same_sizes(tensor, forward_input);
}

// Sets the operands of `gradient`. Logs an error and returns false if their sizes differ.
bool set_gradient_operands(const activation_layer_parameters& layer, const filter_call& call,
                           const filter_gradients& deltas, layer_gradient& gradient) {
  // One of these views is the operand `forward_value`, and the other one is only checked.
  view unused_view;
  view& in = gradient.uses_forward_input ? gradient.operands[forward_value] : unused_view;
  view& out = gradient.uses_forward_input ? unused_view : gradient.operands[forward_value];
  if (!make_operand_view(layer.input_desc, call.in, call.batch_size, call.in_stride, in) ||
      !make_operand_view(layer.output_desc, call.out, call.batch_size, call.out_stride, out) ||
      !have_same_sizes(in, out))
    return report_failure<false>("VELT Activation Apply Backward: Input and output tensor doesn't match\n");

  const bool has_in_delta = is_present(deltas.in_delta);
  if (has_in_delta && (is_indexed(deltas.in_delta->data_type) ||
                       !make_delta_view(*deltas.in_delta, call.batch_size, deltas.in_delta_stride, in,
                                        gradient.operands[in_delta])))
    return report_failure<false>("VELT Activation Apply Backward: In Delta tensor doesn't match\n");
  if (!make_delta_view(*deltas.out_delta, call.batch_size, deltas.out_delta_stride, in, gradient.operands[out_delta]))
    return report_failure<false>("VELT Activation Apply Backward: Out Delta tensor doesn't match\n");
  if (!has_in_delta) {                           // its sizes are still needed to plan the loops
    gradient.operands[in_delta] = gradient.operands[out_delta];
    gradient.operands[in_delta].data = nullptr;
  }
  return true;
}

// Checks whether the layer can compute the gradients that the caller asks for. Logs an error and returns false if not.
bool check_requested_gradients(const activation_filter& filter, const filter_call& call,
                               const filter_gradients& deltas, bool needs_input) {
  if (!call.in && needs_input) return report_failure<false>("VELT Activation Apply Backward: Input is required");
  if (is_present(deltas.weights_delta) && !supports_slope_deltas(filter))
    return report_failure<false>("VELT Activation Backward: Weights Delta not supported");
  if (deltas.bias_delta) return report_failure<false>("VELT Activation Apply Backward: Bias Delta not supported");
  const bool overwrites_out_delta = is_present(deltas.in_delta) && deltas.in_delta->data == deltas.out_delta->data;
  if (overwrites_out_delta && element_bytes(deltas.in_delta->data_type) != element_bytes(deltas.out_delta->data_type))
    return report_failure<false>(
        "VELT Activation Apply Backward: in place operation for none matching data sizes isn't supported");
  return true;
}

// Logs the error that a function has no gradient, and returns -1.
int reject_function_without_gradient(const VELTActivation& activation) {
  constexpr size_t element_count = 0;
  apply_activation_backward(activation, activation_backward_operands{}, element_count);
  return -1;
}

// Computes the gradients that the caller asks for. The gradient of the output must have data, and the input of the
// forward call must not consist of palette indices.
int compute_requested_gradients(const activation_filter& filter, const filter_call& call,
                                const filter_gradients& deltas) {
  const activation_layer_parameters& layer = filter.layer;
  const bool has_slope_deltas = is_present(deltas.weights_delta);
  const bool needs_input = activation_backward_needs_input(layer.activation, has_slope_deltas);
  if (!check_requested_gradients(filter, call, deltas, needs_input)) return -1;
  if (!is_present(deltas.in_delta) && !has_slope_deltas) return 0;

  layer_gradient gradient;
  gradient.uses_forward_input = should_use_forward_input(layer, call, needs_input);
  gradient.accumulate = is_accumulated_gradient(deltas.in_delta);
  gradient.slopes = filter.channel_slopes;
  if (!set_gradient_operands(layer, call, deltas, gradient)) return -1;
  const VELTNDArrayDescriptor* const slope_deltas = has_slope_deltas ? deltas.weights_delta : nullptr;
  if (slope_deltas && !check_slope_deltas(filter, *slope_deltas)) return -1;
  const VELTActivationFunction function = layer.activation.function;
  if (is_integer_function(function) || is_gumbel(function)) return reject_function_without_gradient(layer.activation);
  return compute_layer_gradient(filter, gradient, slope_deltas);
}

}  // namespace

static int apply_backward_to_palette_indices(const activation_filter& filter, const filter_call& call,
                                             const filter_gradients& deltas) {
  const depalettized_tensor in(filter.parameters, filter.layer.input_desc, call.in, call.batch_size, call.in_stride);
  if (!in) return report_failure("VELT Activation Apply Backward: failed to allocate memory");
  activation_filter fp32_filter = filter;
  fp32_filter.layer.input_desc = in.descriptor();
  filter_call fp32_call = call;
  fp32_call.in = in.data();
  fp32_call.in_stride = in.batch_stride();
  return activation_filter_apply_backward_batch(fp32_filter, fp32_call, deltas);
}

int activation_filter_apply_backward_batch(const activation_filter& filter, const filter_call& call,
                                           const filter_gradients& deltas) {
  // If the output of the forward call has overwritten the input, the gradient is computed from the output alone.
  // Exception: if only the signs of the input matter, the output can be read as the input, since it has the same signs.
  const bool is_input_overwritten = call.in && call.in == call.out;
  if (is_input_overwritten && !needs_only_signs_of_input(filter, deltas)) {
    filter_call call_without_input = call;
    call_without_input.in = nullptr;
    call_without_input.in_stride = 0;
    return activation_filter_apply_backward_batch(filter, call_without_input, deltas);
  }
  if (!call.in && !call.out)
    return report_failure("VELT Activation Apply Backward: At least one of in or out must be non-NULL");
  if (!deltas.out_delta || !deltas.out_delta->data)
    return report_failure("VELT Activation Apply Backward: out_delta must not be NULL");
  if (call.batch_size == 0) return 0;
  if (filter.parameters.flags & VELTFlagsPreallocatedMemory)
    return report_failure("VELT Activation Backward: preallocated memory isn't supported");
  if (is_indexed(filter.layer.input_desc.data_type)) return apply_backward_to_palette_indices(filter, call, deltas);
  return compute_requested_gradients(filter, call, deltas);
}

}  // namespace velt
