// The runtime's table of convolution kernels, the checks of their serialized parameters, and shape inference.
#include "foundation/call_memory.h"
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/layout.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/weights.h"
#include "ops/convolution/choice.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/devices/records.h"
#include "ops/data_movement/arrange.h"
#include "ops/fused.h"

#include <algorithm>

namespace velt {
namespace {

// Returns the size in bytes of a layer's weights. Returns nullopt if kernels don't support their type or layout, or if
// they are too large. Weights may be packed in panels of 32 output channels, the last of which is padded.
std::optional<uint64_t> find_weight_bytes(const compact_descriptor& weights, uint64_t output_channels,
                                          uint64_t groups) {
  if (!is_floating(weights.data_type)) return std::nullopt;
  if (!is_one_of(weights.layout, {panels_of_32, VELTDataLayoutConvolutionWeightsOIHW})) return std::nullopt;
  // With a single output channel, weights are never packed, even if their layout is that of panels.
  const bool has_panels = weights.layout == panels_of_32 && output_channels / groups > 1;
  if (has_panels && groups > 1) return std::nullopt;
  const uint64_t padded_output_channels = has_panels ? (output_channels + 31) / 32 * 32 : output_channels;
  std::optional<uint64_t> weights_per_output = 1;
  for (const uint64_t size : std::span(weights.size).first(3)) {
    if (size >= conv_size_limit) return std::nullopt;
    weights_per_output = checked_mul(weights_per_output, size);
  }
  return checked_mul(weights_per_output, padded_output_channels * element_bytes(weights.data_type));
}

// Whether the operation's input and output are images, and its weights and bias have the sizes and types in the
// serialized parameters.
bool has_valid_operands(const Operands& operands, bool has_bias, const compact_descriptor& weights,
                        uint64_t output_channels, uint64_t groups, VELTDataType bias_type) {
  const size_t output_count = operands.output_count();   // graphs from other compilers may also have a scratch tensor
  const size_t min_input_count = has_bias ? 3 : 2;
  if (output_count < 1 || output_count > 2 || operands.input_count() < min_input_count) return false;

  const auto is_image = [&](const IR::SerializedTensor& tensor) {
    return (tensor.rank == 3 || tensor.rank == 4) && is_floating(operands.type_of(tensor));
  };
  if (!is_image(operands.output()) || !is_image(operands.input())) return false;
  if (operands.input().rank != operands.output().rank) return false;

  const auto has_size_and_type = [&](const IR::SerializedTensor& tensor, uint64_t expected_bytes, VELTDataType type) {
    if (operands.type_of(tensor) != type) return false;
    const bool has_dynamic_size = !operands.is_static(tensor);           // these sizes are checked at each execution
    return has_dynamic_size || operands.byte_size_or_zero(tensor) == expected_bytes;
  };
  const std::optional<uint64_t> weight_bytes = find_weight_bytes(weights, output_channels, groups);
  if (!weight_bytes) return false;
  if (!has_size_and_type(operands.input(weights_input), *weight_bytes, weights.data_type)) return false;
  if (!has_bias) return true;
  return is_floating(bias_type) &&
         has_size_and_type(operands.input(bias_input), output_channels * element_bytes(bias_type), bias_type);
}

bool is_supported_activation(uint32_t function_code) {
  return is_layer_activation(static_cast<VELTActivationFunction>(function_code)) &&
         !is_softmax(static_cast<VELTActivationFunction>(function_code));
}

// Whether strides, dilations and padding are below the limit.
bool has_valid_parameters(const compact_conv_layer_parameters& layer) {
  const uint64_t window_values[] = {layer.x_stride, layer.y_stride, layer.x_dilation, layer.y_dilation, layer.x_padding,
                                    layer.y_padding, layer.pad[0], layer.pad[1], layer.pad[2], layer.pad[3]};
  return std::ranges::all_of(window_values, [](uint64_t x) { return x < conv_size_limit; });
}

// Whether the image sizes in the serialized parameters are those of the operands. All of them may have rows and columns
// exchanged.
bool has_matching_images(const compact_conv_layer_parameters& layer, const Operands& operands) {
  const auto has_sizes = [&](const IR::SerializedTensor& tensor, uint64_t width, uint64_t height, uint64_t channels) {
    const int64_t* const sizes = get_tensor_declared_sizes(operands.graph, tensor);
    const int64_t tensor_height = tensor.rank == 4 ? sizes[2] : 1, tensor_width = sizes[tensor.rank - 1];
    return static_cast<uint64_t>(sizes[1]) == channels && static_cast<uint64_t>(tensor_width) == width &&
           static_cast<uint64_t>(tensor_height) == height;
  };
  const uint64_t *const in = layer.i_desc.size, *const out = layer.o_desc.size;      // width, height, channels
  if (std::max({in[0], in[1], out[0], out[1]}) >= conv_size_limit) return false;
  const bool has_same_images = has_sizes(operands.input(), in[0], in[1], in[2]) &&
                               has_sizes(operands.output(), out[0], out[1], out[2]);
  const bool has_transposed_images = has_sizes(operands.input(), in[1], in[0], in[2]) &&
                                     has_sizes(operands.output(), out[1], out[0], out[2]);
  return has_same_images || has_transposed_images;
}

bool is_valid_layer(const compact_convolution_params& params, const Operands& operands) {
  const compact_conv_layer_parameters& layer = params.layer;
  if (!has_valid_parameters(layer) || !is_supported_activation(layer.activation)) return false;
  const uint64_t groups = std::max<uint32_t>(1, layer.groups), input_channels = layer.i_desc.size[2],
                 output_channels = layer.o_desc.size[2];
  if (input_channels >= conv_size_limit || output_channels >= conv_size_limit) return false;
  if (input_channels % groups != 0 || output_channels % groups != 0) return false;
  if (layer.w_desc.size[2] != input_channels / groups) return false;
  return has_valid_operands(operands, params.has_bias, layer.w_desc, output_channels, groups, layer.bias.data_type) &&
         has_matching_images(layer, operands);
}

}  // namespace

bool is_valid_operation(const conv_version_2_params& params, const Operands& operands) {
  return is_valid_layer(params.given, operands);
}
// Checks layers for KERNEL_CONV_WINOGRAD and KERNEL_CONV_SPECIAL, which only support some windows.
bool is_valid_operation(const compact_convolution_params& params, const Operands& operands) {
  if (!is_valid_layer(params, operands)) return false;
  const conv_layer_parameters layer = unpack_conv_layer_parameters(params.layer);
  const window_axis x_axis = make_x_axis(layer), y_axis = make_y_axis(layer);
  if (operands.op.kernel_id == KERNEL_CONV_WINOGRAD) {
    const auto has_winograd_window = [](const window_axis& axis) {
      return axis.window_size == 3 && axis.step == 1 && axis.dilation == 1;
    };
    return has_winograd_window(x_axis) && has_winograd_window(y_axis);
  }
  // The other kernel is KERNEL_CONV_SPECIAL. Its order of additions is only defined if all windows start inside the
  // input.
  const auto do_all_windows_start_inside = [](const window_axis& axis) {
    return (axis.out_size - 1) * axis.step < axis.in_size;
  };
  return layer.groups <= 1 && conv_specialized_kernel_applicable(layer) && do_all_windows_start_inside(x_axis) &&
         do_all_windows_start_inside(y_axis);
}

// Checks the serialized parameters of a convolution with dynamic sizes.
bool is_valid_operation(const conv_dynamic_params& params, const Operands& operands) {
  if (!has_valid_windows(params, conv_size_limit)) return false;
  const auto [left, right, top, bottom] = params.pad;
  // The excess is the part of the padding that isn't in the model: the compiler added it to make the padding symmetric.
  if (params.width_excess > left + right || params.height_excess > top + bottom) return false;
  const uint64_t groups = std::max<uint64_t>(1, params.groups);
  if (params.inputs >= conv_size_limit || params.outputs >= conv_size_limit) return false;
  if (params.inputs % groups != 0 || params.outputs % groups != 0) return false;
  // The host only infers the output shape of this kernel, whose weights have other formats.
  const uint32_t rank = operands.input().rank;
  if (operands.op.kernel_id == KERNEL_CONV_VXA_DYNAMIC)
    return (rank == 3 || rank == 4) && operands.output().rank == rank;

  compact_descriptor weights{};
  weights.layout = params.weights_layout;
  weights.data_type = params.weights_type;
  weights.size[0] = params.window[0];
  weights.size[1] = params.window[1];
  weights.size[2] = params.inputs / groups;
  return has_valid_operands(operands, params.has_bias, weights, params.outputs, groups, params.bias_type);
}

// Checks the serialized parameters of an operation that computes gradients. The sizes of its operands are checked at
// each execution instead.
bool is_valid_operation(const conv_gradient_params& params, const Operands& operands) {
  if (params.has_input_grad > 1 || params.has_weight_grad > 1 || params.has_bias_grad > 1) return false;
  const size_t gradient_count = size_t{params.has_input_grad} + params.has_weight_grad + params.has_bias_grad;
  if (gradient_count == 0 || operands.output_count() != gradient_count || operands.input_count() != 3) return false;
  if (params.layer.groups > 1 || params.pad_type > same_lower_padding || !has_valid_parameters(params.layer))
    return false;

  const auto is_fp32_of_rank = [&](const IR::SerializedTensor& tensor, uint32_t rank) {
    return tensor.rank == rank && operands.type_of(tensor) == VELTDataTypeFloat32;
  };
  const uint32_t image_rank = operands.input().rank;
  if (image_rank != 3 && image_rank != 4) return false;
  for (size_t i = 0; i < operands.input_count(); ++i)
    if (!is_fp32_of_rank(operands.input(i), image_rank)) return false;
  for (size_t i = 0; i < gradient_count; ++i) {
    const bool is_bias_gradient = params.has_bias_grad && i == gradient_count - 1;       // the last output
    if (!is_fp32_of_rank(operands.output(i), is_bias_gradient ? 1 : image_rank)) return false;
  }
  return true;
}

// Checks the serialized parameters of a transposed convolution of 1D images. The sizes of its operands are checked at
// each execution instead.
bool is_valid_operation(const conv_transpose_vector_params& params, const Operands& operands) {
  if (params.has_bias > 1 || operands.input_count() != size_t{2} + params.has_bias) return false;
  if (params.layer.x_stride == 0 || !has_valid_parameters(params.layer)) return false;
  const uint32_t rank = operands.input().rank;
  if (rank != 3 && rank != 4) return false;
  const auto is_float_tensor_of_rank = [&](const IR::SerializedTensor& tensor, uint32_t expected_rank) {
    return tensor.rank == expected_rank && is_floating(operands.type_of(tensor));
  };
  const IR::SerializedTensor &input = operands.input(), &weights = operands.input(weights_input);
  if (!is_float_tensor_of_rank(input, rank) || !is_float_tensor_of_rank(operands.output(), rank)) return false;
  if (!is_float_tensor_of_rank(weights, rank)) return false;
  if (!params.has_bias) return true;
  const IR::SerializedTensor& bias = operands.input(bias_input);
  return bias.rank > 0 && is_floating(operands.type_of(bias));
}

namespace {

bool is_valid_dilation(std::span<const uint64_t> dilations, const Operands& operands) {
  const IR::SerializedTensor &input = operands.input(), &output = operands.output();
  const VELTDataType type = operands.type_of(input);
  if (!is_floating(type) || operands.type_of(output) != type) return false;
  if (output.rank != input.rank || input.rank != dilations.size() + 2) return false;
  return std::ranges::all_of(dilations, [](uint64_t factor) { return factor >= 1 && factor <= conv_size_limit; });
}

}  // namespace

bool is_valid_operation(const conv_transpose_expand_params& params, const Operands& operands) {
  const size_t spatial_dimensions = operands.input().rank == 3 ? 1 : 2;
  return is_valid_dilation(std::span(params.factor, spatial_dimensions), operands);
}
bool is_valid_operation(const conv_transpose_3d_expand_params& params, const Operands& operands) {
  return is_valid_dilation(params.factor, operands);
}

// Returns how many columns and rows of windows fit on the input, but have no element in the output. There are some if
// the input of a transposed layer is empty, and an operation has dilated it before. The model computes the dilated size
// as (size - 1) * factor + 1. For size 0 and factor 3, this is -2, but the dilated tensor has size 0, so two windows
// too many would fit.
static std::array<int64_t, 2> find_excluded_windows(const ShapeCall& call) {
  const QEF::shape sizes = input_sizes(call);
  std::array<int64_t, 2> excluded_windows{};
  const bool is_empty = std::ranges::count(sizes.sizes().subspan(2), 0) != 0;
  if (!is_empty) return excluded_windows;
  for (const IR::SerializedOperationV3& op : call.context.operations) {
    const bool dilates_input =
        op.kernel_id == KERNEL_CONV_TRANS_EXPAND_INPUT && get_op_tensor(call.context, op, 0).id == call.input().id;
    if (!dilates_input) continue;
    const auto& params = op_params<conv_transpose_expand_params>(call.context, op);
    for (size_t k = 2; k < sizes.rank; ++k) {
      const size_t axis = sizes.rank - 1 - k;              // columns first, then rows
      if (sizes[k] == 0) excluded_windows[axis] = static_cast<int64_t>(params.factor[k - 2]) - 1;
    }
  }
  return excluded_windows;
}

int deduce_conv_dynamic_shape(const ShapeCall& call) {
  const auto& params = op_params<conv_dynamic_params>(call);
  return deduce_forward_sizes(call, params, static_cast<int64_t>(params.outputs),
                              {.excess_padding = {params.width_excess, params.height_excess},
                               .excluded_windows = find_excluded_windows(call)});
}

namespace {

// Infers the shapes of the gradients. Those of the input and the weights have the shapes of these tensors, and that of
// the bias has one value for each output channel.
int deduce_conv_create_apply_backward_shape(const ShapeCall& call) {
  const auto& params = op_params<conv_gradient_params>(call);
  const QEF::shape image_sizes = input_sizes(call, 1), weight_sizes = input_sizes(call, 2);
  call_vector<QEF::shape> output_shapes;                   // the operation only has outputs for requested gradients
  if (params.has_input_grad) output_shapes.push_back(image_sizes);
  if (params.has_weight_grad) output_shapes.push_back(weight_sizes);
  if (params.has_bias_grad) output_shapes.push_back({weight_sizes[0]});
  for (size_t i = 0; i < output_shapes.size(); ++i)
    if (write_output_shape(call, no_error, output_shapes[i], i) != 0) return -1;
  return 0;
}

// Copies the input to a dilated output: `factor[k]` - 1 zeros are inserted between adjacent elements of dimension k.
template <class Record> int dilate_input(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<Record>(call);
  if (!has_dilated_sizes(params.factor, out, in)) return -1;
  view strided_out = out;                // the elements that are copied from the input
  for (size_t k = 2; k < out.rank; ++k) {
    strided_out.size[k] = in.size[k];
    strided_out.stride[k] *= static_cast<ptrdiff_t>(params.factor[k - 2]);
  }
  const auto plan = plan_copy(strided_out, in);
  if (!plan) return -1;
  canonical_zero_fill(out, out.data);
  return run_copy(*plan, thread_limit(params.single_thread), out.data, out.data_type, in.data, in.data_type);
}

// Infers the shape of a dilated input. For example, 4 elements dilated by a factor of 3 become 10.
template <class Record> int deduce_conv_manipulate_input_shape(const ShapeCall& call) {
  const auto& params = op_params<Record>(call);
  QEF::shape output_shape = input_sizes(call);
  std::string error_text;
  for (size_t k = 2; k < output_shape.rank; ++k) {
    if (output_shape[k] <= 0) continue;                    // unknown or empty
    const auto last_position = checked_mul(output_shape[k] - 1, static_cast<int64_t>(params.factor[k - 2]));
    const auto size = checked_add(last_position, int64_t{1});
    if (!size) error_text = "the result is too large";
    output_shape[k] = size.value_or(0);
  }
  return write_output_shape(call, error_text, output_shape);
}

template <class Record>
constexpr KernelInfo make_forward_kernel_info(KernelName name,
                                             int (*deduce_shape)(const ShapeCall&) = deduce_leading_dimension) {
  return kernel<Record>(name, {.min_inputs = 2}, execute_convolution_op, deduce_shape);
}
template <class Record> constexpr KernelInfo make_dilation_kernel_info(KernelName name) {
  return kernel<Record>(name, {.min_inputs = 1}, execute_with_views<dilate_input<Record>>,
                        deduce_conv_manipulate_input_shape<Record>);
}

constexpr KernelInfo kernel_table[] = {
    fused(run_fused_convolution, make_forward_kernel_info<conv_version_2_params>(named<KERNEL_CONV_VERSION_2>)),
    fused(run_fused_convolution, make_forward_kernel_info<compact_convolution_params>(named<KERNEL_CONV_WINOGRAD>)),
    make_forward_kernel_info<compact_convolution_params>(named<KERNEL_CONV_SPECIAL>),
    fused(run_fused_convolution, make_forward_kernel_info<conv_dynamic_params>(named<KERNEL_CONV_VERSION_2_DYNAMIC>,
                                                                               deduce_conv_dynamic_shape)),
    kernel<conv_gradient_params>(named<KERNEL_CONV_CREATE_APPLY_BACKWARD>, {.min_inputs = 3},
                                 execute_conv_create_apply_backward_op, deduce_conv_create_apply_backward_shape),
    kernel<conv_transpose_vector_params>(named<KERNEL_CONV_TRANS_VECTOR>, {.min_inputs = 2},
                                         execute_conv_trans_vector_op, deduce_leading_dimension),
    measured_fused(
        fused(run_fused_dilation,
              make_dilation_kernel_info<conv_transpose_expand_params>(named<KERNEL_CONV_TRANS_EXPAND_INPUT>))),
    make_dilation_kernel_info<conv_transpose_3d_expand_params>(named<KERNEL_CONV_TRANS_3D_EXPAND_INPUT>),
};

}  // namespace

extern const std::span<const KernelInfo> convolution_kernels = kernel_table;

}  // namespace velt
