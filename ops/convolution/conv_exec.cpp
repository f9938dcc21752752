#include "ops/convolution/conv_exec.h"

#include "foundation/config.h"
#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/input_dilation.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/transposed_convolution.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/engine.h"
#include "ops/data_movement/packed_floats.h"

#include <velt/compile.h>

#include <algorithm>

namespace velt {

// Returns the type of classic layer that logs report for a kernel.
static filter_type reported_type_of(uint32_t kernel_id) {
  switch (kernel_id) {
    case KERNEL_CONV_VERSION_2:
    case KERNEL_CONV_VERSION_2_DYNAMIC: return filter_type::convolution_v2;
    case KERNEL_CONV_SPARSE_NEON_DYNAMIC:
    case KERNEL_CONV_SPARSE_VXA2_DYNAMIC: return filter_type::sparse_convolution;
    case KERNEL_CONV_WINOGRAD: return filter_type::winograd_convolution;
    case KERNEL_CONV_TRANS_VECTOR: return filter_type::vector_transposed_convolution;
    default: return filter_type::specialized_convolution;
  }
}

// Logs the parameters and operands of a convolution if verbose logging is enabled. The log has the format of a call of
// the corresponding layer in the C interface.
void dump_layer_if_enabled(const OpCall& call, const conv_layer_parameters& layer, const conv_settings& settings) {
  if (!get_global_config().verbose) return;
  const view in = make_tensor_view(call.context, call.input());
  const view out = make_tensor_view(call.context, call.output());
  const filter_call described_call{.batch_size = in.size[0],
                                   .in = in.data,
                                   .in_stride = size_t(in.stride[0]),
                                   .out = out.data,
                                   .out_stride = size_t(out.stride[0])};
  conv_layer_parameters layer_with_bias = layer;
  if (settings.has_bias) {
    const IR::SerializedTensor& bias = call.input(bias_input);
    layer_with_bias.bias.data = get_tensor_data(call.context, bias);
    layer_with_bias.bias.data_type = get_tensor_data_type(call.context, bias);
  }
  const filter_type reported_type = reported_type_of(call.op.kernel_id);
  filter_parameters parameters = settings.to_filter_parameters();
  // Logs of these types also state that the layer reads the caller's weights in place.
  if (reported_type == filter_type::convolution_v2 || reported_type == filter_type::sparse_convolution)
    parameters.flags |= VELTFlagsUseClientPtr;
  dump_convolution(reported_type, layer_with_bias, describe_call(described_call).c_str(), parameters);
}

image_planes make_image_planes(const view& tensor) {
  const size_t last_dimension = tensor.rank - 1;
  const bool has_rows = tensor.rank >= 4, has_slices = tensor.rank >= 5;
  return {.data = tensor.data,
          .type = tensor.data_type,
          .image_stride = tensor.stride[0],
          .channel_stride = tensor.stride[1],
          .row_stride = has_rows ? tensor.stride[last_dimension - 1] : 0,
          .column_stride = tensor.stride[last_dimension],
          .slice_stride = has_slices ? tensor.stride[2] : 0};
}

// Returns a convolution from `in` to `out`, whose first dimensions are images and channels. The result has the numbers
// of channels in a group. `groups` may be 0, which stands for 1. The caller has to set the weights, bias and
// activation.
convolution make_convolution(const view& in, const view& out, size_t groups, const window_axis& y_axis,
                             const window_axis& x_axis, bool single_thread) {
  groups = std::max<size_t>(1, groups);
  return {.images = in.size[0],
          .groups = groups,
          .input_channels = in.size[1] / groups,
          .output_channels = out.size[1] / groups,
          .y_axis = y_axis,
          .x_axis = x_axis,
          .input = make_image_planes(in),
          .output = make_image_planes(out),
          .threads = thread_limit(single_thread)};
}

// Returns an input of the operation as fp32 values: its own data, or a copy that `converted_copy` owns. Returns null if
// the input has no data, or another number of elements than `value_count`.
const float* read_as_fp32(const OpCall& call, size_t input_index, size_t value_count, float_buffer& converted_copy) {
  const IR::SerializedTensor& tensor = call.input(input_index);
  const VELTDataType type = get_tensor_data_type(call.context, tensor);
  const void* const data = get_tensor_data(call.context, tensor);
  const int64_t bytes = get_tensor_byte_size(call.context, tensor);       // negative if the size is unknown
  if (!data || bytes < 0) return nullptr;
  if (static_cast<uint64_t>(bytes) != value_count * element_bytes(type)) return nullptr;
  if (type == VELTDataTypeFloat32) return static_cast<const float*>(data);
  converted_copy = allocate_floats(value_count);
  convert_elements(value_count, type, data, VELTDataTypeFloat32, converted_copy.get());
  return converted_copy.get();
}

namespace {

void set_accumulation_rules(convolution& conv, const accumulation_rules& rules) {
  conv.accumulation = rules.order;
  conv.initial_sum = rules.start;
  conv.skips_padding = rules.skips_padding;
}

// Makes the convolution read the undilated input, so that it doesn't multiply the zeros of the dilated one. Returns
// false if kernels don't support this, because windows have strides or sums start with the bias. Call this after
// `set_accumulation_rules`, which sets what sums start with.
bool try_use_undilated_input(convolution& conv, const fused_conv_operations& fused) {
  const bool has_strides = conv.y_axis.step != 1 || conv.x_axis.step != 1;
  if (has_strides || conv.initial_sum != sum_start::zero) return false;
  conv.input = *fused.undilated_input;
  conv.input_row_dilation = fused.input_row_dilation;
  conv.input_column_dilation = fused.input_column_dilation;
  return true;
}

// Whether all weights are finite, so that products with the zeros of a dilated input are 0 and can be skipped.
bool has_finite_weights(const convolution& conv, size_t weight_count) {
  const bool has_single_partial_panel =
      conv.has_weight_panels && conv.groups == 1 && conv.output_channels < panel_width;
  if (!has_single_partial_panel) return are_finite(conv.weights, weight_count);
  // Each row of the panel has `panel_width` elements, but only those of the output channels are used.
  for (size_t row_begin = 0; row_begin < weight_count; row_begin += panel_width)
    if (!are_finite(conv.weights + row_begin, conv.output_channels)) return false;
  return true;
}

// Loads the weights and the bias of an operation, and computes the convolution. The weights may be packed in panels: a
// panel has 32 output channels, whose weights for the same input channel and tap are contiguous. Returns 0 on success,
// and -1 if an operand has the wrong size, or if the convolution can't skip the zeros of its dilated input.
int load_weights_and_convolve(const OpCall& call, convolution& conv, VELTDataLayout weights_layout, bool has_bias) {
  const size_t total_output_channels = conv.groups * conv.output_channels,
               weights_per_output = conv.weights_per_output();
  // With a single output channel, weights are never packed, even if their layout is that of panels.
  conv.has_weight_panels = weights_layout == panels_of_32 && conv.output_channels > 1;
  const size_t weight_count = conv.has_weight_panels
                                  ? packed_panel_floats(total_output_channels, weights_per_output, panel_width)
                                  : total_output_channels * weights_per_output;
  float_buffer weights_copy, bias_copy;
  conv.weights = read_as_fp32(call, weights_input, weight_count, weights_copy);
  if (!conv.weights) return -1;
  // The zeros that a dilation inserts into the input are skipped. Products of 0 and infinite weights would be NaN.
  if (has_input_dilation(conv) && !has_finite_weights(conv, weight_count)) return -1;
  if (has_bias) {
    conv.bias = read_as_fp32(call, bias_input, total_output_channels, bias_copy);
    if (!conv.bias) return -1;
  }
  return convolve(conv);
}

// Whether the serialized parameters describe the images with rows and columns exchanged: the compiler describes a
// single column as a row.
bool has_swapped_rows_and_columns(const view& in, const view& out, const compact_conv_layer_parameters& params) {
  const auto has_same_size = [](const view& tensor, const compact_descriptor& descriptor) {
    return descriptor.size[0] == static_cast<uint64_t>(width_of(tensor)) &&
           descriptor.size[1] == static_cast<uint64_t>(height_of(tensor));
  };
  return !has_same_size(in, params.i_desc) || !has_same_size(out, params.o_desc);
}

// Returns the number of the dedicated kernel that the compiler chose for a layer, or 0 if there is none.
uint32_t dedicated_kernel_of(const OpCall& call) {
  return call.op.kernel_id == KERNEL_CONV_VERSION_2 ? op_params<conv_version_2_params>(call).kernel_number : 0;
}

// Executes a convolution whose sizes are in the serialized parameters. `fused` has the operations that are executed
// with it: a normalization of the output, or a dilation of the input. A dilation inserts zeros between the elements, so
// the convolution reads the undilated input and skips these zeros. Each kernel id adds the products of an output
// element in its own order. Dedicated kernels, which are for particular sizes, have their own order, too (`rules`).
// Returns 0 on success, and -1 on failure.
int execute_static_convolution(const OpCall& call, const fused_conv_operations& fused) {
  const auto& params = op_params<compact_convolution_params>(call);
  const auto rules = find_accumulation_rules(dedicated_kernel_of(call));
  if (!rules) return -1;                 // only devices have this kernel
  const view out = make_tensor_view(call.context, call.output());
  const view in = make_tensor_view(call.context, call.input());
  if (element_count(out) == 0) return 0;
  if (!out.data || !in.data || out.size[0] != in.size[0]) return -1;

  const conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  dump_layer_if_enabled(call, layer, read_settings(params));
  convolution conv =
      make_convolution(in, out, layer.groups, make_y_axis(layer), make_x_axis(layer), params.single_thread);
  conv.activation = layer.activation;
  conv.normalization = fused.normalization;
  conv.has_small_kernel_order = call.op.kernel_id == KERNEL_CONV_SPECIAL;
  conv.uses_winograd = call.op.kernel_id == KERNEL_CONV_WINOGRAD;
  set_accumulation_rules(conv, *rules);
  if (fused.undilated_input && !try_use_undilated_input(conv, fused)) return -1;
  // The compiler describes a single column as a row, so the strides of the tensors are changed accordingly. This
  // includes those of the undilated input, which was set above.
  if (has_swapped_rows_and_columns(in, out, params.layer)) {
    std::swap(conv.input.row_stride, conv.input.column_stride);
    std::swap(conv.output.row_stride, conv.output.column_stride);
    std::swap(conv.input_row_dilation, conv.input_column_dilation);
  }
  return load_weights_and_convolve(call, conv, layer.w_desc.layout, params.has_bias);
}

}  // namespace

conv_layer_parameters make_current_layer(const view& in, const view& out, const convolution& conv,
                                         VELTDataType weights_type, VELTDataLayout weights_layout) {
  conv_layer_parameters layer = to_layer_parameters(conv);
  layer.i_desc = make_image_descriptor(in);
  layer.o_desc = make_image_descriptor(out);
  layer.w_desc.layout = weights_layout;
  layer.w_desc.data_type = weights_type;
  layer.activation = conv.activation;
  fill_default_strides(layer);
  return layer;
}

namespace {

// Returns the order in which a single-threaded layer adds products. Layers of some sizes have a dedicated kernel with
// its own order.
accumulation_rules choose_accumulation_rules(const conv_layer_parameters& layer, const conv_dynamic_params& params) {
  if (params.has_bias && params.bias_type != VELTDataTypeFloat32) return {};
  constexpr uint64_t thread_count = 1;
  const uint32_t kernel_number =
      choose_dedicated_kernel(VELTTargetSystemLocal, make_single_group_layer(layer), thread_count);
  return *find_accumulation_rules(kernel_number);
}

// Executes a convolution whose sizes are only known at run time. `fused` has the operations that are executed with it,
// if any: a normalization or an activation of the output, and a dilation of the input. Returns 0 on success, and -1 on
// failure.
int execute_dynamic_convolution(const OpCall& call, const fused_conv_operations& fused) {
  const auto& params = op_params<conv_dynamic_params>(call);
  const view out = make_tensor_view(call.context, call.output());
  const view in = make_tensor_view(call.context, call.input());
  if (element_count(out) == 0) return 0;
  const bool lacks_data = !out.data || (!in.data && element_count(in) != 0);
  if (lacks_data || out.size[0] != in.size[0] || out.size[1] != params.outputs) return -1;
  if (in.size[1] != params.inputs) {
    // If the fused execution fails, the operations are executed one by one, which logs the error.
    if (fused.has_any()) return -1;
    return call.fail(unsupported, channels_differ_error);
  }
  const window_axis x_axis = read_window_axis(params, column_axis, width_of(in), width_of(out));
  const window_axis y_axis = read_window_axis(params, row_axis, height_of(in), height_of(out));
  convolution conv = make_convolution(in, out, params.groups, y_axis, x_axis, params.single_thread);
  conv.normalization = fused.normalization;
  // The layer's parameters are only needed for the log, and for the order of additions with a single thread.
  if (params.single_thread || get_global_config().verbose) {
    const conv_layer_parameters layer = make_current_layer(in, out, conv, params.weights_type, params.weights_layout);
    dump_layer_if_enabled(call, layer, read_settings(params));
    if (params.single_thread) set_accumulation_rules(conv, choose_accumulation_rules(layer, params));
  }
  conv.activation = fused.activation;
  if (fused.undilated_input && !try_use_undilated_input(conv, fused)) return -1;
  return load_weights_and_convolve(call, conv, params.weights_layout, params.has_bias);
}

}  // namespace

int run_convolution(const OpCall& call, const fused_conv_operations& fused) {
  if (call.op.kernel_id == KERNEL_CONV_VERSION_2_DYNAMIC) return execute_dynamic_convolution(call, fused);
  return execute_static_convolution(call, fused);
}

namespace {

// Whether the operands of a transposed convolution have matching sizes. The weights are [input channel][output channel
// of the group][column].
bool have_matching_sizes(const view& out, const view& in, const view& weights, size_t groups) {
  const size_t input_channels = in.size[1], output_channels = out.size[1];
  if (out.size[0] != in.size[0] || height_of(out) != height_of(in)) return false;
  if (input_channels % groups != 0 || output_channels % groups != 0) return false;
  if (weights.size[0] != input_channels || weights.size[1] != output_channels / groups) return false;
  const int64_t max_width = std::max({width_of(weights), width_of(out), width_of(in)});
  return height_of(weights) == 1 && max_width < static_cast<int64_t>(conv_size_limit);
}

}  // namespace

// Executes a transposed convolution of 1D images with wide windows. Each row of a 2D image is computed like a 1D image.
int execute_conv_trans_vector_op(const OpCall& call) {
  const auto& params = op_params<conv_transpose_vector_params>(call);
  const auto tensor_view = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view out = tensor_view(call.output()), in = tensor_view(call.input()),
             weights = tensor_view(call.input(weights_input)),
             bias = params.has_bias ? tensor_view(call.input(bias_input)) : view{};
  const size_t groups = std::max<size_t>(1, params.layer.groups);
  if (element_count(out) == 0) return 0;
  if (!out.data || !weights.data || (!in.data && element_count(in) != 0)) return -1;
  if (params.has_bias && (!bias.data || element_count(bias) != out.size[1])) return -1;
  if (!have_matching_sizes(out, in, weights, groups)) return -1;

  const conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  dump_layer_if_enabled(call, layer, read_settings(params));
  const packed_floats packed_input(in, params.single_thread), packed_weights(weights, params.single_thread),
      packed_bias(bias, params.single_thread);
  const int64_t height = height_of(in), left_padding = static_cast<int64_t>(pads_of(layer)[0]);
  const window_axis y_axis{.in_size = height, .out_size = height};
  const window_axis x_axis{.in_size = width_of(in),
                           .out_size = width_of(out),
                           .window_size = width_of(weights),
                           .step = params.layer.x_stride,
                           .padding_before = left_padding};
  convolution conv = make_convolution(in, out, groups, y_axis, x_axis, params.single_thread);
  conv.input = make_contiguous_planes(packed_input.data(), in.size[1], height, x_axis.in_size);
  conv.weights = packed_weights.data();
  conv.bias = params.has_bias ? packed_bias.data() : nullptr;
  convolve_transposed_by_channels(conv);
  return 0;
}

bool has_dilated_sizes(std::span<const uint64_t> dilations, const view& out, const view& in) {
  for (size_t k = 2; k < out.rank; ++k)
    if (out.size[k] != (in.size[k] - 1) * dilations[k - 2] + 1) return false;
  return out.size[0] == in.size[0] && out.size[1] == in.size[1];
}

}  // namespace velt
