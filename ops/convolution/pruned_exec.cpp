// Executes convolutions with sparse weights, for static and dynamic sizes.
#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/sparse_weights/convolution_weights.h"
#include "ops/convolution/conv_exec.h"

namespace velt {

bool is_valid_operation(const conv_sparse_params& params, const Operands& operands) {
  constexpr uint64_t size_limit = uint64_t{1} << 24;       // prevents overflow when sizes are multiplied
  const auto is_image = [&](const IR::SerializedTensor& tensor) {
    return (tensor.rank == 3 || tensor.rank == 4) && is_floating(operands.type_of(tensor));
  };
  const auto function = static_cast<VELTActivationFunction>(params.activation);
  return operands.output_count() == 1 && operands.input_count() >= (params.has_bias ? 3u : 2u) &&
         is_image(operands.output()) && is_image(operands.input()) && operands.input().rank == operands.output().rank &&
         params.inputs - 1 < size_limit && params.outputs - 1 < size_limit && has_valid_windows(params, size_limit) &&
         is_layer_activation(function) && !is_softmax(function) && operands.is_static(operands.input(1)) &&
         (!params.has_bias ||
          (is_floating(params.bias_type) && operands.type_of(operands.input(2)) == params.bias_type));
}

namespace {

// Returns the size of the padded input in one dimension.
size_t padded_input_size(const conv_sparse_params& params, size_t k, const window_axis& axis) {
  const int64_t padding_after = params.pad_type == explicit_padding ? int64_t(params.pad[2 * k + 1])
                                                                    : compute_same_padding(axis, params.pad_type).after;
  return size_t(axis.in_size + axis.padding_before + padding_after);
}

int execute_conv_sparse_dynamic_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<conv_sparse_params>(call);
  if (out.size[0] != in.size[0] || in.size[1] != params.inputs || out.size[1] != params.outputs ||
      params.stride[0] > 1 || params.stride[1] > 1 || params.groups > 1)
    return -1;
  const window_axis x_axis =
                        read_window_axis(params, 0, int64_t(in.size[in.rank - 1]), int64_t(out.size[out.rank - 1])),
                    y_axis = read_window_axis(params, 1, height_of(in), height_of(out));
  const auto* const encoded_weights = static_cast<const std::byte*>(get_tensor_data(call.context, call.input(1)));
  const int64_t bytes = get_tensor_byte_size(call.context, call.input(1));
  platform::float_buffer bias_copy;
  const float* const bias = params.has_bias ? read_as_fp32(call, 2, params.outputs, bias_copy) : nullptr;
  if (!encoded_weights || bytes < 0 || (params.has_bias && !bias)) return -1;
  const decoded_convolution decoded = decode_convolution({encoded_weights, static_cast<size_t>(bytes)},
                                                         {.weight_type = params.weights_type,
                                                          .input_channels = params.inputs,
                                                          .output_channels = params.outputs,
                                                          .rows = y_axis,
                                                          .columns = x_axis,
                                                          .padded_height = padded_input_size(params, 1, y_axis),
                                                          .padded_width = padded_input_size(params, 0, x_axis)});
  if (!decoded.encoding) return -1;
  // Sums are always fp32 and rounded once, as with dense weights, although some encodings allow fp16 sums.
  const sparse_weight_list weights = decoded.weights.view();
  convolution conv = make_convolution(in, out, 1, y_axis, x_axis, params.single_thread);
  conv.sparse = &weights;
  conv.bias = bias;
  conv.activation = {static_cast<VELTActivationFunction>(params.activation), params.alpha, params.beta, {}};
  dump_layer_if_enabled(call, make_current_layer(in, out, conv, params.weights_type, params.weights_layout),
                        read_settings(params));
  return convolve(conv);
}

int deduce_conv_sparse_dynamic_shape(const ShapeCall& call) {
  const auto& params = op_params<conv_sparse_params>(call);
  return deduce_forward_sizes(call, params, int64_t(params.outputs), {}, [](const ShapeCall&) {
    return report_failure_with_errno("VELT convolution: Error in shape deduction.");
  });
}

constexpr KernelInfo sparse_kernel_table[] = {
    kernel<conv_sparse_params>(named<KERNEL_CONV_SPARSE_NEON_DYNAMIC>, 1, 2,
                               execute_with_views<execute_conv_sparse_dynamic_op>, deduce_conv_sparse_dynamic_shape),
    kernel<conv_sparse_params>(named<KERNEL_CONV_SPARSE_VXA2_DYNAMIC>, 1, 2,
                               execute_with_views<execute_conv_sparse_dynamic_op>, deduce_conv_sparse_dynamic_shape),
};

}  // namespace

extern const std::span<const KernelInfo> sparse_convolution_kernels = sparse_kernel_table;

}  // namespace velt
