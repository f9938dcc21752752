// The runtime's table of convolution kernels that only devices have. The host can load and verify graphs with these
// kernels, and infer shapes. Executing such an operation logs an error.
#include "foundation/element.h"
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/devices/matrix_extension.h"
#include "ops/convolution/devices/records.h"

#include <algorithm>

namespace velt {

bool is_valid_operation(const conv_sme2_params& params, const Operands& operands) {
  const uint32_t rank = operands.input().rank;
  if ((rank != 3 && rank != 4) || operands.output().rank != rank) return false;
  return has_valid_windows(params, conv_size_limit) && params.groups >= 1 && params.groups <= conv_size_limit;
}

namespace {

int execute_conv_vxa_special_op(const OpCall& call) {
  return call.fail(error, "Convolution: Attempting to use zek_special kernel on non-zek hardware");
}

// --- The matrix extension ------------------------------------------------------------------------------------------

// Returns the layer's parameters with the sizes of the operands, as conv2d_params_scratch_size needs them.
conv_layer_parameters make_layer_from_shapes(const ShapeCall& call, const conv_sme2_params& params) {
  const view in = make_tensor_shape_view(call.context, call.input());
  const view out = make_tensor_shape_view(call.context, call.output());
  const window_axis x_axis = read_window_axis(params, column_axis, width_of(in), width_of(out));
  const window_axis y_axis = read_window_axis(params, row_axis, height_of(in), height_of(out));
  constexpr bool single_thread = false;  // doesn't matter for the sizes
  const convolution conv = make_convolution(in, out, params.groups, y_axis, x_axis, single_thread);
  return make_current_layer(in, out, conv, in.data_type);
}

int deduce_conv_sme2_dynamic_shape(const ShapeCall& call) {
  const auto& params = op_params<conv_sme2_params>(call);
  const int status = deduce_forward_sizes(call, params, call.output_sizes()[1]);
  if (status) return status;
  const bool has_scratch_tensor = call.op.output_count >= 2;
  const bool has_unknown_images =
      has_unknown_size(call.context, call.input()) || has_unknown_size(call.context, call.output());
  if (!has_scratch_tensor || has_unknown_images) return 0;
  const uint64_t scratch_bytes = conv2d_params_scratch_size(make_layer_from_shapes(call, params));
  if (scratch_bytes > uint64_t(INT64_MAX)) return -1;
  return call.output_sizes(1).set_size(0, int64_t(scratch_bytes)) ? 0 : -1;
}

// Infers the output shape of a transposed convolution, and the size of its scratch tensor.
int deduce_conv_trans_sme2_shape(const ShapeCall& call) {
  if (call.op.output_count < 2)
    return call.fail(error, "ConvTranspose Dynamic: Shape deduction received insufficient number of output tensors.");
  const auto& params = op_params<conv_sme2_params>(call);
  const QEF::shape input_shape = input_sizes(call);
  QEF::shape output_shape = input_shape;
  output_shape[1] = call.output_sizes()[1];
  for (size_t k = 2; k < input_shape.rank; ++k) {
    const bool is_known = input_shape[k] >= 0;
    if (!is_known) continue;
    const size_t axis = input_shape.rank - 1 - k;         // serialized parameters list columns first, then rows
    const int64_t padding = params.pad[2 * axis] + params.pad[2 * axis + 1], step = params.stride[axis],
                  window_extent = (params.window[axis] - 1) * params.dilation[axis];
    // Devices reject the same sizes as for ordinary convolutions, although the window is applied to a dilated input.
    if (input_shape[k] + padding <= window_extent) return call.fail(unsupported, kernel_too_large_error);
    output_shape[k] = window_extent + (input_shape[k] - 1) * step - padding + 1;
  }
  const int status = write_output_shape(call, no_error, output_shape);
  if (status) return status;
  // The second output is scratch memory for a matrix register, which has `lanes` x `lanes` fp32 elements. `lanes` is
  // the number of output elements in a vector register.
  constexpr int64_t vector_bytes = 64;
  const auto element_size = std::max<size_t>(1, element_bytes(get_tensor_data_type(call.context, call.output())));
  const int64_t lanes = vector_bytes / static_cast<int64_t>(element_size);
  const auto scratch_bytes = static_cast<int64_t>(sizeof(float)) * lanes * lanes;
  SizeWriter scratch_size = call.output_sizes(1);
  if (scratch_size[0] >= scratch_bytes) return 0;
  return scratch_size.set_size(0, scratch_bytes) ? 0 : -1;
}

// Checks the operands as the kernel on the device does. If they are valid, logs an error, because the host doesn't have
// the kernel's hardware.
template <bool Is1D> int execute_conv_trans_sme2_op(const OpCall& call) {
  if (call.op.output_count < 2 || call.op.input_count < 2)
    return call.fail(error, Is1D ? "SME 1D conv_transpose did not receive needed scratch space."
                                 : "SME 2D conv_transpose did not receive needed scratch space.");
  // The scratch memory holds a matrix register, which has as many rows as a vector register has elements.
  constexpr int64_t vector_bytes = 64;
  const view out = make_tensor_view(call.context, call.output());
  const auto element_size = static_cast<int64_t>(std::max<size_t>(1, element_bytes(out.data_type)));
  const int64_t required_scratch_bytes = vector_bytes * vector_bytes / element_size;
  if (get_tensor_byte_size(call.context, call.output(1)) < required_scratch_bytes)
    return call.fail(error, Is1D ? "SME 1D conv_transpose received insufficient scratch space."
                                 : "SME 2D conv_transpose received insufficient scratch space.");
  const bool has_bias = call.op.input_count > 2;
  if (has_bias && get_tensor_data_type(call.context, call.input(bias_input)) != out.data_type)
    return call.fail(unsupported, Is1D ? "SME 1D conv_transpose: bias data type must match output data type"
                                       : "2D conv_transpose: bias data type must match output data type");
  return execute_for_absent_hardware(call);
}

// Returns the table entry of a device kernel. Executing the kernel only logs an error.
constexpr KernelInfo make_absent_kernel_info(KernelName name,
                                            int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel_without_params(name, any_operand_count, execute, deduce_leading_dimension);
}

constexpr KernelInfo make_transposed_kernel_info(KernelName name, int (*execute)(const OpCall&)) {
  return kernel<conv_sme2_params>(name, {.min_inputs = 1}, execute, deduce_conv_trans_sme2_shape);
}

constexpr KernelInfo kernel_table[] = {
    make_absent_kernel_info(named<KERNEL_CONV_VXA_SPECIAL>, execute_conv_vxa_special_op),
    make_absent_kernel_info(named<KERNEL_CONV_VXA>),
    kernel<conv_dynamic_params>(named<KERNEL_CONV_VXA_DYNAMIC>, {.min_inputs = 2}, execute_for_absent_hardware,
                                deduce_conv_dynamic_shape),
    make_absent_kernel_info(named<KERNEL_CONV_SME2>),
    kernel<conv_sme2_params>(named<KERNEL_CONV_SME2_DYNAMIC>, {.min_inputs = 2}, execute_for_absent_hardware,
                             deduce_conv_sme2_dynamic_shape),
    make_absent_kernel_info(named<KERNEL_CONV_TRANS_2D_NEON>),
    make_absent_kernel_info(named<KERNEL_CONV_TRANS_2D_VXA1>),
    make_absent_kernel_info(named<KERNEL_CONV_TRANS_2D_VXA2>),
    make_absent_kernel_info(named<KERNEL_CONV_TRANS_2D_VXA3>),
    make_transposed_kernel_info(named<KERNEL_CONV_TRANS_1D_FP32_FP32_ACCUM_SME2_0>, execute_conv_trans_sme2_op<true>),
    make_transposed_kernel_info(named<KERNEL_CONV_TRANS_2D_FP32_FP32_ACCUM_SME2_0>, execute_conv_trans_sme2_op<false>),
};

}  // namespace

extern const std::span<const KernelInfo> device_convolution_kernels = kernel_table;

}  // namespace velt
