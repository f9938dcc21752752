// The kernel of convolutions with sparse weights, for sizes that may be known only when it runs.
#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "kernels/sparse_weights/convolution_weights.h"
#include "ops/convolution/conv_exec.h"

namespace velt {

bool verify(const conv_sparse_params& record, const Operands& operands) {
  constexpr uint64_t most = uint64_t{1} << 24;             // sizes whose products can be counted
  const auto is_image = [&](const IR::SerializedTensor& tensor) {
    return (tensor.rank == 3 || tensor.rank == 4) && is_floating(operands.type_of(tensor));
  };
  const auto function = static_cast<VELTActivationFunction>(record.activation);
  return operands.output_count() == 1 && operands.input_count() >= (record.has_bias ? 3u : 2u) &&
         is_image(operands.output()) &&
         is_image(operands.input()) && operands.input().rank == operands.output().rank && record.inputs - 1 < most &&
         record.outputs - 1 < most && has_sound_windows(record, most) && is_layer_activation(function) &&
         !is_softmax(function) && operands.is_static(operands.input(1)) &&
         (!record.has_bias ||
          (is_floating(record.bias_type) && operands.type_of(operands.input(2)) == record.bias_type));
}

namespace {

// An axis' input with its pads, those behind it included.
size_t padded_size(const conv_sparse_params& record, size_t k, const window_axis& axis) {
  const int64_t after = record.pad_type == pads_given ? int64_t(record.pad[2 * k + 1])
                                                      : same_pads(axis, record.pad_type).after;
  return size_t(axis.in + axis.before + after);
}

int execute_conv_sparse_dynamic_op(const OpCall& call, const view& to, const view& from) {
  const auto& record = op_params<conv_sparse_params>(call);
  if (to.size[0] != from.size[0] || from.size[1] != record.inputs || to.size[1] != record.outputs ||
      record.stride[0] > 1 || record.stride[1] > 1 || record.groups > 1)
    return -1;
  const window_axis columns = axis_of(record, 0, int64_t(from.size[from.rank - 1]), int64_t(to.size[to.rank - 1])),
                    rows = axis_of(record, 1, height_of(from), height_of(to));
  const auto* const block = static_cast<const std::byte*>(get_tensor_data(call.context, call.input(1)));
  const int64_t bytes = get_tensor_byte_size(call.context, call.input(1));
  platform::float_buffer bias_copy;
  const float* const bias = record.has_bias ? read_floats(call, 2, record.outputs, bias_copy) : nullptr;
  if (!block || bytes < 0 || (record.has_bias && !bias)) return -1;
  const decoded_kernels kernels = decode_convolution({block, static_cast<size_t>(bytes)},
                                                     {.weights = record.weights_type,
                                                      .inputs = record.inputs,
                                                      .outputs = record.outputs,
                                                      .rows = rows,
                                                      .columns = columns,
                                                      .padded_height = padded_size(record, 1, rows),
                                                      .padded_width = padded_size(record, 0, columns)});
  if (!kernels.encoding) return -1;
  // Sums are fp32 here, whatever the encoding: as those of dense weights, they are rounded once.
  const listed_weights weights = kernels.weights.view();
  convolution layer = convolution_between(from, to, 1, rows, columns, record.single_thread);
  layer.listed = &weights;
  layer.bias = bias;
  layer.activation = {static_cast<VELTActivationFunction>(record.activation), record.alpha, record.beta, {}};
  dump_run(call, describe_run(from, to, layer, record.weights_type, record.weights_layout), choice_in(record));
  return convolve(layer);
}

int deduce_conv_sparse_dynamic_shape(const ShapeCall& call) {
  const auto& record = op_params<conv_sparse_params>(call);
  return deduce_forward_sizes(call, record, int64_t(record.outputs), {}, [](const ShapeCall&) {
    return refuse_with_errno("VELT convolution: Error in shape deduction.");
  });
}

constexpr KernelRow sparse_rows[] = {
    kernel<conv_sparse_params>(named<KERNEL_CONV_SPARSE_NEON_DYNAMIC>, 1, 2, with_views<execute_conv_sparse_dynamic_op>,
                               deduce_conv_sparse_dynamic_shape),
    kernel<conv_sparse_params>(named<KERNEL_CONV_SPARSE_VXA2_DYNAMIC>, 1, 2, with_views<execute_conv_sparse_dynamic_op>,
                               deduce_conv_sparse_dynamic_shape),
};

}  // namespace

extern const std::span<const KernelRow> sparse_convolution_kernels = sparse_rows;

}  // namespace velt
