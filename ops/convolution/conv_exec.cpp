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
#include "platform/large_pages.h"

#include <velt/compile.h>

#include <algorithm>
#include <memory>

namespace velt {

void dump_layer_if_enabled(const OpCall& call, const conv_layer_parameters& layer, const conv_settings& settings) {
  if (!get_global_config().verbose) return;
  const filter_type reported_type = [&] {
    switch (call.op.kernel_id) {
      case KERNEL_CONV_VERSION_2:
      case KERNEL_CONV_VERSION_2_DYNAMIC: return filter_type::convolution_v2;
      case KERNEL_CONV_SPARSE_NEON_DYNAMIC:
      case KERNEL_CONV_SPARSE_VXA2_DYNAMIC: return filter_type::sparse_convolution;
      case KERNEL_CONV_WINOGRAD: return filter_type::winograd_convolution;
      case KERNEL_CONV_TRANS_VECTOR: return filter_type::vector_transposed_convolution;
      default: return filter_type::specialized_convolution;
    }
  }();
  const view in = make_tensor_view(call.context, call.input()), out = make_tensor_view(call.context, call.output());
  const filter_call described_call{in.size[0], in.data, size_t(in.stride[0]), out.data, size_t(out.stride[0])};
  conv_layer_parameters layer_with_bias = layer;
  if (settings.has_bias) {
    layer_with_bias.bias.data = get_tensor_data(call.context, call.input(2));
    layer_with_bias.bias.data_type = get_tensor_data_type(call.context, call.input(2));
  }
  filter_parameters parameters = settings.to_filter_parameters();
  if (reported_type == filter_type::convolution_v2 || reported_type == filter_type::sparse_convolution)
    parameters.flags |= VELTFlagsUseClientPtr;
  dump_convolution(reported_type, layer_with_bias, describe_call(described_call).c_str(), parameters);
}

image_planes make_image_planes(const view& tensor) {
  const size_t last_dimension = tensor.rank - 1;
  return {tensor.data,
          tensor.data_type,
          tensor.stride[0],
          tensor.stride[1],
          tensor.rank > 3 ? tensor.stride[last_dimension - 1] : 0,
          tensor.stride[last_dimension],
          tensor.rank > 4 ? tensor.stride[2] : 0};
}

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
          .threads = single_thread};
}

const float* read_as_fp32(const OpCall& call, size_t input_index, size_t value_count,
                          platform::float_buffer& converted_copy) {
  const IR::SerializedTensor& tensor = call.input(input_index);
  const VELTDataType type = get_tensor_data_type(call.context, tensor);
  const void* const data = get_tensor_data(call.context, tensor);
  const int64_t bytes = get_tensor_byte_size(call.context, tensor);
  if (!data || bytes < 0 || static_cast<uint64_t>(bytes) != value_count * element_bytes(type)) return nullptr;
  if (type == VELTDataTypeFloat32) return static_cast<const float*>(data);
  converted_copy = platform::allocate_floats(value_count);
  convert_elements(value_count, type, data, VELTDataTypeFloat32, converted_copy.get());
  return converted_copy.get();
}

namespace {

void set_accumulation_rules(convolution& conv, const accumulation_rules& rules) {
  conv.accumulation = rules.order, conv.initial_sum = rules.start, conv.skips_padding = rules.skips_padding;
}

// Makes the convolution read the undilated input, so that it doesn't multiply the zeros of the dilated one. Returns
// false if kernels don't support this, because windows have strides or sums start with the bias.
bool try_use_undilated_input(convolution& conv, const fused_conv_operations& fused) {
  if (conv.y_axis.step != 1 || conv.x_axis.step != 1 || conv.initial_sum != sum_start::zero) return false;
  conv.input = *fused.undilated_input;
  conv.input_row_dilation = fused.input_row_dilation;
  conv.input_column_dilation = fused.input_column_dilation;
  return true;
}

// Whether all weights are finite, so that products with the zeros of a dilated input are 0 and can be skipped. Ignores
// the unused elements of a panel with less than 32 output channels.
bool has_finite_weights(const convolution& conv, size_t weight_count) {
  const bool is_partial_panel = conv.has_weight_panels && conv.groups == 1 && conv.output_channels < panel_width;
  const size_t weights_per_row = is_partial_panel ? panel_width : weight_count,
               used_weights_per_row = is_partial_panel ? conv.output_channels : weight_count;
  for (size_t i = 0; i < weight_count; i += weights_per_row)
    if (!are_finite(conv.weights + i, used_weights_per_row)) return false;
  return true;
}

int load_weights_and_convolve(const OpCall& call, convolution& conv, VELTDataLayout weights_layout, bool has_bias) {
  const size_t total_output_channels = conv.groups * conv.output_channels,
               weights_per_output = conv.weights_per_output();
  platform::float_buffer weights_copy, bias_copy;
  // With a single output channel, weights are never packed, even if their layout is that of panels.
  conv.has_weight_panels = weights_layout == panels_of_32 && conv.output_channels > 1;
  const size_t weight_count = conv.has_weight_panels
                                  ? packed_panel_floats(total_output_channels, weights_per_output, 32)
                                  : total_output_channels * weights_per_output;
  conv.weights = read_as_fp32(call, 1, weight_count, weights_copy);
  if (conv.weights && has_input_dilation(conv) && !has_finite_weights(conv, weight_count)) return -1;
  if (has_bias) conv.bias = read_as_fp32(call, 2, total_output_channels, bias_copy);
  return !conv.weights || (has_bias && !conv.bias) ? -1 : convolve(conv);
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

int execute_static_convolution(const OpCall& call, const fused_conv_operations& fused) {
  const auto& params = op_params<compact_convolution_params>(call);
  const uint32_t kernel_id = call.op.kernel_id;
  const auto rules = find_accumulation_rules(
      kernel_id == KERNEL_CONV_VERSION_2 ? op_params<conv_version_2_params>(call).kernel_number : 0);
  const view out = make_tensor_view(call.context, call.output()), in = make_tensor_view(call.context, call.input());
  if (!rules) return -1;
  if (element_count(out) == 0) return 0;
  if (!out.data || !in.data || out.size[0] != in.size[0]) return -1;

  const conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  convolution conv =
      make_convolution(in, out, layer.groups, make_y_axis(layer), make_x_axis(layer), params.single_thread);
  conv.activation = layer.activation, conv.normalization = fused.normalization;
  conv.has_small_kernel_order = kernel_id == KERNEL_CONV_SPECIAL,
  conv.uses_winograd = kernel_id == KERNEL_CONV_WINOGRAD;
  dump_layer_if_enabled(call, layer, read_settings(params));
  set_accumulation_rules(conv, *rules);
  if (fused.undilated_input && !try_use_undilated_input(conv, fused)) return -1;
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
  layer.i_desc = make_image_descriptor(in), layer.o_desc = make_image_descriptor(out);
  layer.w_desc.layout = weights_layout, layer.w_desc.data_type = weights_type;
  layer.activation = conv.activation;
  fill_default_strides(layer);
  return layer;
}

namespace {

// Returns the order in which products are added for a layer of these sizes. Single-threaded layers of some sizes have a
// dedicated kernel with its own order.
accumulation_rules choose_accumulation_rules(const conv_layer_parameters& layer, const conv_dynamic_params& params) {
  if (params.has_bias && params.bias_type != VELTDataTypeFloat32) return {};
  return *find_accumulation_rules(choose_dedicated_kernel(VELTTargetSystemLocal, make_single_group_layer(layer), 1));
}

int execute_dynamic_convolution(const OpCall& call, const fused_conv_operations& fused) {
  const auto& params = op_params<conv_dynamic_params>(call);
  const view out = make_tensor_view(call.context, call.output()), in = make_tensor_view(call.context, call.input());
  if (element_count(out) == 0) return 0;
  if (!out.data || (!in.data && element_count(in)) || out.size[0] != in.size[0] || out.size[1] != params.outputs)
    return -1;
  if (in.size[1] != params.inputs)
    return fused.has_any() ? -1 : call.fail(unsupported, channels_differ_error);
  convolution conv =
      make_convolution(in, out, params.groups, read_window_axis(params, 1, height_of(in), height_of(out)),
                       read_window_axis(params, 0, width_of(in), width_of(out)), params.single_thread);
  conv.normalization = fused.normalization;
  if (params.single_thread || get_global_config().verbose) {
    const conv_layer_parameters layer =
        make_current_layer(in, out, conv, params.weights_type, params.weights_layout);
    dump_layer_if_enabled(call, layer, read_settings(params));
    if (params.single_thread) set_accumulation_rules(conv, choose_accumulation_rules(layer, params));
  }
  conv.activation = fused.activation;
  if (fused.undilated_input && !try_use_undilated_input(conv, fused)) return -1;
  return load_weights_and_convolve(call, conv, params.weights_layout, params.has_bias);
}

}  // namespace

int run_convolution(const OpCall& call, const fused_conv_operations& fused) {
  return call.op.kernel_id == KERNEL_CONV_VERSION_2_DYNAMIC ? execute_dynamic_convolution(call, fused)
                                                            : execute_static_convolution(call, fused);
}

// Executes a transposed convolution of 1D images with wide windows.
int execute_conv_trans_vector_op(const OpCall& call) {
  const auto& params = op_params<conv_transpose_vector_params>(call);
  const auto tensor_view = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view y = tensor_view(call.output()), x = tensor_view(call.input(0)), w = tensor_view(call.input(1)),
             b = params.has_bias ? tensor_view(call.input(2)) : view{};
  const size_t groups = std::max<size_t>(1, params.layer.groups), input_channels = x.size[1],
               output_channels = y.size[1];
  const int64_t height = height_of(x);
  if (element_count(y) == 0) return 0;
  if (!y.data || !w.data || (!x.data && element_count(x)) || (params.has_bias && !b.data) || x.size[0] != y.size[0] ||
      w.size[0] != input_channels || input_channels % groups || output_channels % groups ||
      w.size[1] != output_channels / groups || height_of(y) != height || height_of(w) != 1 ||
      (params.has_bias && element_count(b) != output_channels) ||
      std::max({width_of(w), width_of(y), width_of(x)}) >= int64_t{1} << 31)
    return -1;
  const conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  dump_layer_if_enabled(call, layer, read_settings(params));
  const packed_floats input(x, 0, params.single_thread), weights(w, 0, params.single_thread),
      bias(b, 0, params.single_thread);
  const window_axis x_axis{width_of(x), width_of(y), width_of(w), params.layer.x_stride, 1,
                           static_cast<int64_t>(pads_of(layer)[0])};
  convolution conv = make_convolution(x, y, groups, {height, height}, x_axis, params.single_thread);
  conv.input = make_contiguous_planes(input.data(), input_channels, height, x_axis.in_size);
  conv.weights = weights.data(), conv.bias = params.has_bias ? bias.data() : nullptr;
  convolve_transposed_by_channels(conv);
  return 0;
}

bool has_dilated_sizes(std::span<const uint64_t> dilations, const view& out, const view& in) {
  for (size_t k = 2; k < out.rank; ++k)
    if (out.size[k] != (in.size[k] - 1) * dilations[k - 2] + 1) return false;
  return out.size[0] == in.size[0] && out.size[1] == in.size[1];
}

}  // namespace velt
