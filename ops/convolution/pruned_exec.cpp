// Executes convolutions with sparse weights, for static and dynamic sizes.
#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/sparse_weights/convolution_weights.h"
#include "ops/convolution/conv_exec.h"

namespace velt {

// Checks all parameters except for the encoded weights, which are checked when they are decoded.
bool is_valid_operation(const conv_sparse_params& params, const Operands& operands) {
  // The product of two sizes within this limit is at most 2^48, which fits in 64 bits.
  constexpr uint64_t size_limit = uint64_t{1} << 24;       // prevents overflow when sizes are multiplied
  // The bias is the third input. Counting the inputs first ensures that it exists when its type is
  // read at the end.
  const size_t min_input_count = params.has_bias ? 3 : 2;
  if (operands.output_count() != 1 || operands.input_count() < min_input_count) return false;
  const auto is_image = [&](const IR::SerializedTensor& tensor) {
    return (tensor.rank == 3 || tensor.rank == 4) && is_floating(operands.type_of(tensor));
  };
  const IR::SerializedTensor &input = operands.input(), &weights = operands.input(weights_input);
  if (!is_image(operands.output()) || !is_image(input) || input.rank != operands.output().rank) return false;
  if (!operands.is_static(weights)) return false;

  const auto is_valid_count = [](uint64_t channels) { return channels >= 1 && channels <= size_limit; };
  if (!is_valid_count(params.inputs) || !is_valid_count(params.outputs)) return false;
  if (!has_valid_windows(params, size_limit)) return false;
  const auto activation = static_cast<VELTActivationFunction>(params.activation);
  if (!is_layer_activation(activation) || is_softmax(activation)) return false;
  if (!params.has_bias) return true;
  // The type in the parameters has to agree with that of the actual tensor.
  return is_floating(params.bias_type) && operands.type_of(operands.input(bias_input)) == params.bias_type;
}

namespace {

// Returns the size of the padded input along an axis.
size_t padded_input_size(const conv_sparse_params& params, record_axis axis_index, const window_axis& axis) {
  // `pad` has two values for each axis, before and after, so the odd index selects the one after.
  // Other padding types depend on the image size, so their padding is computed from the axis of
  // this call.
  const int64_t padding_after = params.pad_type == explicit_padding ? int64_t(params.pad[2 * axis_index + 1])
                                                                    : compute_same_padding(axis, params.pad_type).after;
  // For example, 224 elements with a padding of 1 before and 1 after give 226.
  return size_t(axis.in_size + axis.padding_before + padding_after);
}

// Decodes the nonzero weights, and convolves the images with them.
int execute_conv_sparse_dynamic_op(const OpCall& call, const view& out, const view& in) {
  const auto& params = op_params<conv_sparse_params>(call);
  // is_valid_operation doesn't compare the channels of the images with the parameters, so this has
  // to happen before the weights and the bias are read with the counts from the parameters.
  if (out.size[0] != in.size[0] || in.size[1] != params.inputs || out.size[1] != params.outputs) return -1;
  // `convolve` only supports sparse weights for layers without strides and groups.
  if (params.stride[0] > 1 || params.stride[1] > 1 || params.groups > 1) return -1;

  const void* const encoded_weights = get_tensor_data(call.context, call.input(weights_input));
  // The size is signed, and a negative one must be rejected before the cast to size_t below, which
  // would turn it into a huge number.
  const int64_t encoded_bytes = get_tensor_byte_size(call.context, call.input(weights_input));
  if (!encoded_weights || encoded_bytes < 0) return -1;
  // Declared at function level, so that a bias pointer into this buffer stays valid until
  // `convolve` returns.
  float_buffer bias_copy;
  const float* const bias = params.has_bias ? read_as_fp32(call, bias_input, params.outputs, bias_copy) : nullptr;
  // A null pointer is an error only if the layer has a bias. Otherwise it tells `convolve` that
  // there is none.
  if (params.has_bias && !bias) return -1;

  // The axes combine the windows from the parameters with the image sizes of this call. Both the
  // decoder and `convolve` use them.
  const window_axis x_axis = read_window_axis(params, column_axis, width_of(in), width_of(out));
  const window_axis y_axis = read_window_axis(params, row_axis, height_of(in), height_of(out));
  // This happens in each call, and nothing is kept for the next one. `decoded` has to outlive
  // `convolve`, because `weights` is a view of its contents.
  const decoded_convolution decoded = decode_convolution(
      {static_cast<const std::byte*>(encoded_weights), static_cast<size_t>(encoded_bytes)},
      {.weight_type = params.weights_type,
       .input_channels = params.inputs,
       .output_channels = params.outputs,
       .rows = y_axis,
       .columns = x_axis,
       .padded_height = padded_input_size(params, row_axis, y_axis),
       .padded_width = padded_input_size(params, column_axis, x_axis)});
  if (!decoded.encoding) return -1;
  // Sums are always fp32 and rounded once, as with dense weights, although some encodings allow fp16 sums.
  const sparse_weight_list weights = decoded.weights.view();
  constexpr size_t groups = 1;
  convolution conv = make_convolution(in, out, groups, y_axis, x_axis, params.single_thread);
  // Stores only the address of the local list, which is sufficient because `convolve` runs before
  // this function returns.
  conv.sparse = &weights;
  conv.bias = bias;
  conv.activation.function = static_cast<VELTActivationFunction>(params.activation);
  conv.activation.alpha = params.alpha;
  conv.activation.beta = params.beta;
  // Only describes the call for the log. The convolution itself uses `conv`.
  const conv_layer_parameters layer =
      make_current_layer(in, out, conv, params.weights_type, params.weights_layout);
  dump_layer_if_enabled(call, layer, read_settings(params));
  return convolve(conv);
}

// The number of output channels comes from the parameters, as the execution function also
// requires.
int deduce_conv_sparse_dynamic_shape(const ShapeCall& call) {
  const auto& params = op_params<conv_sparse_params>(call);
  const auto report_error = [](const ShapeCall&) {
    return report_failure_with_errno("VELT convolution: Error in shape deduction.");
  };
  return deduce_forward_sizes(call, params, int64_t(params.outputs), {.report_error = report_error});
}

// Both kernels share the same functions and differ only in their names. Two inputs are the minimum
// because the bias is optional; is_valid_operation asks for a third if there is one.
constexpr KernelInfo sparse_kernel_table[] = {
    kernel<conv_sparse_params>(named<KERNEL_CONV_SPARSE_NEON_DYNAMIC>, {.min_inputs = 2},
                               execute_with_views<execute_conv_sparse_dynamic_op>, deduce_conv_sparse_dynamic_shape),
    kernel<conv_sparse_params>(named<KERNEL_CONV_SPARSE_VXA2_DYNAMIC>, {.min_inputs = 2},
                               execute_with_views<execute_conv_sparse_dynamic_op>, deduce_conv_sparse_dynamic_shape),
};

}  // namespace

// Without `extern`, a const variable at namespace scope would have internal linkage, and other
// source files couldn't refer to it. The table has static storage duration, so the span stays
// valid.
extern const std::span<const KernelInfo> sparse_convolution_kernels = sparse_kernel_table;

}  // namespace velt
