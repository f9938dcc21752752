// The runtime's table of convolution kernels, the checks of their serialized parameters, and shape inference.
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

constexpr uint64_t size_limit = uint64_t{1} << 31;

// Whether the operation's input and output are images, and its weights and bias have the sizes and types in the
// serialized parameters.
bool has_valid_operands(const Operands& operands, bool has_bias, const compact_descriptor& weights,
                        uint64_t output_channels, uint64_t groups, VELTDataType bias_type) {
  const auto is_image = [&](const IR::SerializedTensor& tensor) {
    return (tensor.rank == 3 || tensor.rank == 4) && is_floating(operands.type_of(tensor));
  };
  const size_t output_count = operands.output_count();   // graphs from other compilers may also have a scratch tensor
  if (output_count < 1 || output_count > 2 || operands.input_count() < (has_bias ? 3u : 2u) ||
      !is_image(operands.output()) || !is_image(operands.input()) || operands.input().rank != operands.output().rank)
    return false;
  std::optional<uint64_t> weights_per_output = 1;
  for (size_t k = 0; k < 3; ++k)
    weights_per_output = weights_per_output && weights.size[k] < size_limit
                             ? checked_mul(*weights_per_output, weights.size[k])
                             : std::nullopt;
  const bool has_panels = weights.layout == panels_of_32 && output_channels / groups > 1;
  if ((has_panels && groups > 1) || !is_one_of(weights.layout, {panels_of_32, VELTDataLayoutConvolutionWeightsOIHW}))
    return false;
  const uint64_t padded_output_channels = has_panels ? (output_channels + 31) / 32 * 32 : output_channels;
  const auto weight_bytes = checked_mul(weights_per_output, padded_output_channels * element_bytes(weights.data_type));
  const auto has_size_and_type = [&](const IR::SerializedTensor& tensor, uint64_t expected_bytes, VELTDataType type) {
    return operands.type_of(tensor) == type &&
           // dynamic sizes are checked at each execution
           (!operands.is_static(tensor) || operands.byte_size_or_zero(tensor) == expected_bytes);
  };
  return weight_bytes && is_floating(weights.data_type) &&
         has_size_and_type(operands.input(1), *weight_bytes, weights.data_type) &&
         (!has_bias || (is_floating(bias_type) &&
                        has_size_and_type(operands.input(2), output_channels * element_bytes(bias_type), bias_type)));
}

bool is_supported_activation(uint32_t function_code) {
  return is_layer_activation(static_cast<VELTActivationFunction>(function_code)) &&
         !is_softmax(static_cast<VELTActivationFunction>(function_code));
}

bool has_valid_parameters(const compact_conv_layer_parameters& layer) {
  const uint64_t window_values[] = {layer.x_stride, layer.y_stride, layer.x_dilation, layer.y_dilation, layer.x_padding,
                                    layer.y_padding, layer.pad[0], layer.pad[1], layer.pad[2], layer.pad[3]};
  return std::ranges::all_of(window_values, [](uint64_t x) { return x < size_limit; });
}

bool is_valid_layer(const compact_convolution_params& params, const Operands& operands) {
  const compact_conv_layer_parameters& layer = params.layer;
  const uint64_t groups = std::max<uint32_t>(1, layer.groups), input_channels = layer.i_desc.size[2],
                 output_channels = layer.o_desc.size[2];
  if (!has_valid_parameters(layer) || !is_supported_activation(layer.activation) || input_channels >= size_limit ||
      output_channels >= size_limit || input_channels % groups || output_channels % groups ||
      layer.w_desc.size[2] != input_channels / groups ||
      !has_valid_operands(operands, params.has_bias, layer.w_desc, output_channels, groups, layer.bias.data_type))
    return false;
  // The image sizes in the serialized parameters have to be those of the operands, or all of them with rows and columns
  // exchanged.
  const auto has_sizes_of = [&](const IR::SerializedTensor& tensor, const compact_descriptor& descriptor,
                                bool is_transposed) {
    const int64_t* declared_sizes = get_tensor_declared_sizes(operands.graph, tensor);
    const auto height = static_cast<uint64_t>(tensor.rank == 4 ? declared_sizes[2] : 1),
               width = static_cast<uint64_t>(declared_sizes[tensor.rank - 1]);
    return static_cast<uint64_t>(declared_sizes[1]) == descriptor.size[2] && descriptor.size[0] < size_limit &&
           descriptor.size[1] < size_limit && descriptor.size[is_transposed] == width &&
           descriptor.size[!is_transposed] == height;
  };
  const auto images_match = [&](bool are_transposed) {
    return has_sizes_of(operands.input(), layer.i_desc, are_transposed) &&
           has_sizes_of(operands.output(), layer.o_desc, are_transposed);
  };
  return images_match(false) || images_match(true);
}

}  // namespace

bool is_valid_operation(const conv_version_2_params& params, const Operands& operands) {
  return is_valid_layer(params.given, operands);
}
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
  // Whether each window starts within the input. KERNEL_CONV_SPECIAL defines its order of additions only for such
  // layers.
  const auto do_all_windows_start_inside = [](const window_axis& axis) {
    return axis.in_size > (axis.out_size - 1) * axis.step;
  };
  return layer.groups <= 1 && conv_specialized_kernel_applicable(layer) && do_all_windows_start_inside(x_axis) &&
         do_all_windows_start_inside(y_axis);
}

bool is_valid_operation(const conv_dynamic_params& params, const Operands& operands) {
  const uint64_t groups = std::max<uint64_t>(1, params.groups);
  compact_descriptor weights{};
  weights.layout = params.weights_layout;
  weights.data_type = params.weights_type;
  weights.size[0] = params.window[0];
  weights.size[1] = params.window[1];
  weights.size[2] = params.inputs / groups;
  return has_valid_windows(params, size_limit) && params.inputs < size_limit && params.outputs < size_limit &&
         params.width_excess <= params.pad[0] + params.pad[1] &&
         params.height_excess <= params.pad[2] + params.pad[3] && params.inputs % groups == 0 &&
         params.outputs % groups == 0 &&
         // The operands of KERNEL_CONV_VXA_DYNAMIC aren't checked: the host doesn't execute it, and its weights have
         // other formats.
         (operands.op.kernel_id == KERNEL_CONV_VXA_DYNAMIC ||
          has_valid_operands(operands, params.has_bias, weights, params.outputs, groups, params.bias_type));
}

// Checks the serialized parameters of an operation that computes gradients. The sizes of its operands are checked at
// each execution instead.
bool is_valid_operation(const conv_gradient_params& params, const Operands& operands) {
  const uint8_t flags[] = {params.has_input_grad, params.has_weight_grad, params.has_bias_grad};
  const size_t gradient_count = size_t{flags[0]} + flags[1] + flags[2];
  if (std::ranges::any_of(flags, [](uint8_t flag) { return flag > 1; }) || gradient_count == 0 ||
      operands.output_count() != gradient_count || operands.input_count() != 3 || params.layer.groups > 1 ||
      params.pad_type > same_lower_padding ||
      !has_valid_parameters(params.layer))
    return false;
  const uint32_t rank = operands.input().rank;
  for (size_t i = 0; i < 3; ++i)
    if (operands.input(i).rank != rank || operands.type_of(operands.input(i)) != VELTDataTypeFloat32) return false;
  for (size_t i = 0; i < gradient_count; ++i)
    if (operands.output(i).rank != (params.has_bias_grad && i == gradient_count - 1 ? 1 : rank) ||
        operands.type_of(operands.output(i)) != VELTDataTypeFloat32)
      return false;
  return rank == 3 || rank == 4;
}

// Checks the serialized parameters of a transposed convolution of 1D images. The sizes of its operands are checked at
// each execution instead.
bool is_valid_operation(const conv_transpose_vector_params& params, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  const auto is_float_tensor_of_rank = [&](const IR::SerializedTensor& tensor, uint32_t expected_rank) {
    return tensor.rank == expected_rank && is_floating(operands.type_of(tensor));
  };
  return (rank == 3 || rank == 4) && params.has_bias <= 1 && operands.input_count() == size_t{2} + params.has_bias &&
         is_float_tensor_of_rank(operands.input(), rank) && is_float_tensor_of_rank(operands.output(), rank) &&
         is_float_tensor_of_rank(operands.input(1), rank) &&
         (!params.has_bias ||
          (operands.input(2).rank > 0 && is_float_tensor_of_rank(operands.input(2), operands.input(2).rank))) &&
         params.layer.x_stride > 0 && has_valid_parameters(params.layer);
}

namespace {

bool is_valid_dilation(std::span<const uint64_t> dilations, const Operands& operands) {
  const VELTDataType type = operands.type_of(operands.input());
  return operands.output().rank == operands.input().rank && type == operands.type_of(operands.output()) &&
         is_floating(type) && operands.input().rank == dilations.size() + 2 &&
         std::ranges::all_of(dilations, [](uint64_t factor) { return factor - 1 < size_limit; });
}

}  // namespace

bool is_valid_operation(const conv_transpose_expand_params& params, const Operands& operands) {
  return is_valid_dilation(std::span(params.factor, operands.input().rank == 3 ? 1 : 2), operands);
}
bool is_valid_operation(const conv_transpose_3d_expand_params& params, const Operands& operands) {
  return is_valid_dilation(params.factor, operands);
}

// Returns how many columns and rows of windows fit on the input, but have no element in the output. There are some if
// the input of a transposed layer is empty: the model computes the dilated size as (0 - 1) * factor + 1, which is
// negative, but the dilated tensor has size 0.
static std::array<int64_t, 2> find_excluded_windows(const ShapeCall& call) {
  const QEF::shape sizes = input_sizes(call);
  std::array<int64_t, 2> excluded_windows{};
  if (std::ranges::none_of(sizes.sizes().subspan(2), [](int64_t size) { return size == 0; })) return excluded_windows;
  for (const IR::SerializedOperationV3& op : call.context.operations) {
    if (op.kernel_id != KERNEL_CONV_TRANS_EXPAND_INPUT || get_op_tensor(call.context, op, 0).id != call.input().id)
      continue;
    const auto& params = op_params<conv_transpose_expand_params>(call.context, op);
    for (size_t k = 2; k < sizes.rank; ++k)
      if (sizes[k] == 0) excluded_windows[sizes.rank - 1 - k] = static_cast<int64_t>(params.factor[k - 2]) - 1;
  }
  return excluded_windows;
}

int deduce_conv_dynamic_shape(const ShapeCall& call) {
  const auto& params = op_params<conv_dynamic_params>(call);
  return deduce_forward_sizes(call, params, static_cast<int64_t>(params.outputs),
                              {params.width_excess, params.height_excess}, report_kernel_too_large,
                              find_excluded_windows(call));
}

namespace {

// Infers the shapes of the gradients. Those of the input and the weights have the shapes of these tensors, and that of
// the bias has one value for each output channel.
int deduce_conv_create_apply_backward_shape(const ShapeCall& call) {
  const auto& params = op_params<conv_gradient_params>(call);
  const QEF::shape weight_sizes = input_sizes(call, 2);
  const struct {
    bool is_requested;
    QEF::shape sizes;
  } gradients[] = {
      {params.has_input_grad != 0, input_sizes(call, 1)},
      {params.has_weight_grad != 0, weight_sizes},
      {params.has_bias_grad != 0, {weight_sizes[0]}}};
  size_t output_index = 0;
  for (const auto& [is_requested, sizes] : gradients)
    if (is_requested && write_output_shape(call, {}, sizes, output_index++)) return -1;
  return 0;
}

template <class Record> int dilate_input(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<Record>(call);
  if (!has_dilated_sizes(params.factor, out, in)) return -1;
  view strided_out = out;
  for (size_t k = 2; k < out.rank; ++k) {
    strided_out.size[k] = in.size[k];
    strided_out.stride[k] *= static_cast<ptrdiff_t>(params.factor[k - 2]);
  }
  const auto plan = plan_copy(strided_out, in);
  if (!plan) return -1;
  canonical_zero_fill(out, out.data);
  return run_copy(*plan, params.single_thread, out.data, out.data_type, in.data, in.data_type);
}

template <class Record> int deduce_conv_manipulate_input_shape(const ShapeCall& call) {
  const auto& params = op_params<Record>(call);
  QEF::shape output_shape = input_sizes(call);
  bool is_too_large = false;
  for (size_t k = 2; k < output_shape.rank; ++k)
    if (output_shape[k] > 0) {
      const auto last_position = checked_mul(output_shape[k] - 1, static_cast<int64_t>(params.factor[k - 2]));
      const auto size = checked_add(last_position, int64_t{1});
      is_too_large |= !size;
      output_shape[k] = size.value_or(0);
    }
  return write_output_shape(call, is_too_large ? "the result is too large" : "", output_shape);
}

template <class Record>
constexpr KernelInfo make_forward_kernel_info(KernelName name,
                                             int (*deduce_shape)(const ShapeCall&) = deduce_leading_dimension) {
  return kernel<Record>(name, 1, 2, execute_convolution_op, deduce_shape);
}
template <class Record> constexpr KernelInfo make_dilation_kernel_info(KernelName name) {
  return kernel<Record>(name, 1, 1, execute_with_views<dilate_input<Record>>,
                        deduce_conv_manipulate_input_shape<Record>);
}

constexpr KernelInfo kernel_table[] = {
    fused(run_fused_convolution, make_forward_kernel_info<conv_version_2_params>(named<KERNEL_CONV_VERSION_2>)),
    fused(run_fused_convolution, make_forward_kernel_info<compact_convolution_params>(named<KERNEL_CONV_WINOGRAD>)),
    make_forward_kernel_info<compact_convolution_params>(named<KERNEL_CONV_SPECIAL>),
    fused(run_fused_convolution, make_forward_kernel_info<conv_dynamic_params>(named<KERNEL_CONV_VERSION_2_DYNAMIC>,
                                                                              deduce_conv_dynamic_shape)),
    kernel<conv_gradient_params>(named<KERNEL_CONV_CREATE_APPLY_BACKWARD>, 1, 3, execute_conv_create_apply_backward_op,
                                 deduce_conv_create_apply_backward_shape),
    kernel<conv_transpose_vector_params>(named<KERNEL_CONV_TRANS_VECTOR>, 1, 2, execute_conv_trans_vector_op,
                                         deduce_leading_dimension),
    fused(run_fused_dilation,
          make_dilation_kernel_info<conv_transpose_expand_params>(named<KERNEL_CONV_TRANS_EXPAND_INPUT>)),
    make_dilation_kernel_info<conv_transpose_3d_expand_params>(named<KERNEL_CONV_TRANS_3D_EXPAND_INPUT>),
};

}  // namespace

extern const std::span<const KernelInfo> convolution_kernels = kernel_table;

}  // namespace velt
