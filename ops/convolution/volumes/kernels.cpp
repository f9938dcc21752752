// The runtime's table of 3D convolution kernels: executors, checks of serialized parameters, and shape inference.
#include "foundation/checked.h"
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/convolution/transposed_convolution.h"
#include "ops/absent_hardware/absent.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/devices/records.h"
#include "ops/convolution/volumes/volume.h"
#include "ops/data_movement/packed_floats.h"
#include "ops/matmul/devices/gemm.h"
#include "ops/one_thread.h"

#include <velt/compile.h>

#include <algorithm>
#include <iterator>

namespace velt {

bool is_valid_operation(const velt_graph_conv3d_params& params, const Operands& operands) {
  const IR::SerializedTensor &input = operands.input(), &weights = operands.input(weights_input),
                             &output = operands.output();
  if (input.rank != 5 || weights.rank != 5 || output.rank != 5) return false;
  if (!can_convolve_3d(operands.type_of(input), operands.type_of(weights), operands.type_of(output))) return false;
  return has_valid_windows(params, conv_size_limit) && params.groups >= 1 && params.groups <= conv_size_limit;
}

namespace {

// Returns the kind of hardware that a 3D convolution kernel is for.
product_back_end find_back_end(uint32_t kernel_id) {
  const auto* const kernels =
      std::ranges::find_if(conv_3d_kernels_by_back_end, [&](const conv_3d_kernels& candidate) {
        return candidate.forward == kernel_id || candidate.transposed == kernel_id;
      });
  return product_back_end(kernels - std::begin(conv_3d_kernels_by_back_end));
}

// Stores the size of the scratch tensor, if the shapes of input and output were dynamic and are known now. Returns 0 on
// success, and -1 if the size is too large.
int set_scratch_tensor_size(const ShapeCall& call, bool is_transposed) {
  const std::span declared_image_sizes(get_tensor_declared_sizes(call.context, call.output()) + 2, 3);
  const bool has_scratch_tensor = call.op.output_count >= 2;
  const bool had_dynamic_images =
      std::ranges::any_of(declared_image_sizes, [](int64_t size) { return size < 0; });
  const bool has_unknown_images =
      has_unknown_size(call.context, call.input(0)) || has_unknown_size(call.context, call.output());
  if (!has_scratch_tensor || !had_dynamic_images || has_unknown_images) return 0;

  const view input = make_tensor_shape_view(call.context, call.input(0)),
             weights = make_tensor_shape_view(call.context, call.input(weights_input)),
             output = make_tensor_shape_view(call.context, call.output());
  const std::optional<uint64_t> bytes =
      conv_3d_scratch_bytes(op_params<velt_graph_conv3d_params>(call), is_transposed,
                            find_back_end(call.op.kernel_id), VELTTargetSystemLocal, input, weights, output);
  if (!bytes || *bytes > static_cast<uint64_t>(INT64_MAX)) return -1;
  call.output_sizes(1).set_if_dynamic(0, static_cast<int64_t>(*bytes));
  return 0;
}

// Writes the shapes of the output and of the scratch tensor, whose size also depends on whether the convolution is
// transposed. Returns 0 on success.
int write_output_and_scratch_shapes(const ShapeCall& call, const QEF::shape& output_shape, bool is_transposed) {
  const int status = write_output_shape(call, no_error, output_shape);
  return status ? status : set_scratch_tensor_size(call, is_transposed);
}

// Infers the output shape of an ordinary 3D convolution.
int deduce_forward_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_conv3d_params>(call);
  const QEF::shape input_shape = input_sizes(call);
  QEF::shape output_shape = input_shape;
  output_shape[1] = get_tensor_declared_sizes(call.context, call.output())[1];
  for (size_t k = 0; k < 3; ++k) {
    const int64_t input_size = input_shape[k + 2], total_padding = params.pad[2 * k] + params.pad[2 * k + 1],
                  window = params.window[k], step = params.stride[k], dilation = params.dilation[k];
    const bool is_known = input_size >= 0;
    if (!is_known) continue;
    const auto window_count = count_windows(input_size, total_padding, window, step, dilation, params.pad_type);
    if (!window_count) return call.fail(unsupported, kernel_too_large_error);
    output_shape[k + 2] = *window_count;
  }
  constexpr bool is_transposed = false;
  return write_output_and_scratch_shapes(call, output_shape, is_transposed);
}

// Infers the output shape of a transposed 3D convolution.
int deduce_transposed_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_conv3d_params>(call);
  const int64_t* const declared_sizes = get_tensor_declared_sizes(call.context, call.output());
  const QEF::shape input_shape = input_sizes(call);
  QEF::shape output_shape = input_shape;
  output_shape[1] = declared_sizes[1];
  for (size_t k = 0; k < 3; ++k) {
    // The output of a transposed convolution may be larger in the model than the part that windows cover.
    const bool has_static_size = declared_sizes[k + 2] >= 0;
    if (has_static_size) {
      output_shape[k + 2] = declared_sizes[k + 2];
      continue;
    }
    const int64_t input_size = input_shape[k + 2], total_padding = params.pad[2 * k] + params.pad[2 * k + 1],
                  step = params.stride[k], window_extent = (params.window[k] - 1) * params.dilation[k];
    const bool is_known = input_size >= 0;
    if (!is_known) continue;
    constexpr int64_t max_size = int64_t{1} << 62;         // prevents overflow below
    const std::optional<int64_t> strided_size = checked_mul(input_size, step);
    if (!strided_size || *strided_size >= max_size)
      return write_output_shape(call, "the result is too large", output_shape);
    // With "same" padding, the output has `step` elements for each input element. "same_lower" isn't supported.
    const int64_t dilated_input_size = *strided_size - step + 1;
    const int64_t size = params.pad_type == same_padding ? *strided_size
                                                         : dilated_input_size + window_extent - total_padding;
    if (size < 0) return call.fail(unsupported, kernel_too_large_error);
    output_shape[k + 2] = size;
  }
  constexpr bool is_transposed = true;
  return write_output_and_scratch_shapes(call, output_shape, is_transposed);
}

// --- Executors -------------------------------------------------------------------------------------------------------

// Returns the 16-bit type that operands are rounded to before the computation, or `no_data_type` if they aren't
// rounded. Sums are fp32.
VELTDataType find_rounding_type(const velt_graph_conv3d_params& params, VELTDataType weight_type,
                                VELTDataType output_type) {
  const VELTDataType type = params.compute_type;
  if (!is_fp16_or_bf16(type)) return no_data_type;
  const bool has_fp32_output_only = output_type == VELTDataTypeFloat32 && weight_type == type;
  return output_type == type || has_fp32_output_only ? type : no_data_type;
}

struct conv_3d_call {
  const OpCall& call;
  const velt_graph_conv3d_params& params = op_params<velt_graph_conv3d_params>(call);
  const view output = make_tensor_view(call.context, call.output()),
             input = make_tensor_view(call.context, call.input(0)),
             weights = make_tensor_view(call.context, call.input(weights_input));

  const bool single_thread = is_single_threaded<velt_graph_conv3d_params>(call);

  bool has_data() const { return output.data && input.data && weights.data; }

  // Whether the sizes of input, output and weights match. The first two dimensions of the weights must have the sizes
  // `expected_size_0` and `expected_size_1`.
  bool has_matching_sizes(uint64_t expected_size_0, uint64_t expected_size_1) const {
    if (output.size[0] != input.size[0]) return false;
    if (input.size[1] % params.groups != 0 || output.size[1] % params.groups != 0) return false;
    if (weights.size[0] != expected_size_0 || weights.size[1] != expected_size_1) return false;
    for (size_t k = 0; k < 3; ++k) {
      if (weights.size[k + 2] != params.window[k]) return false;
      if (input.size[k + 2] >= conv_size_limit || output.size[k + 2] >= conv_size_limit) return false;
    }
    return true;
  }

  // Returns the window parameters for slices, rows or columns (k = 0, 1, 2). Also for transposed convolutions, in_size
  // is the size of the input, and out_size that of the output.
  window_axis make_axis(size_t k) const {
    return {.in_size = int64_t(input.size[k + 2]),
            .out_size = int64_t(output.size[k + 2]),
            .window_size = int64_t(params.window[k]),
            .step = int64_t(params.stride[k]),
            .dilation = int64_t(params.dilation[k]),
            .padding_before = int64_t(params.pad[2 * k])};
  }
  convolution make_convolution_with_weights(const float* weights) const {
    convolution conv = make_convolution(input, output, params.groups, make_axis(1), make_axis(2), single_thread);
    conv.z_axis = make_axis(0);
    conv.weights = weights;
    return conv;
  }
};

// Checks the operands of kernels for SME (the matrix extension of some devices), and the size of the scratch tensor
// that they need. If they are valid, logs an error, because the host can't execute these kernels.
template <bool IsTransposed> int execute_for_sme2(const OpCall& call) {
  const conv_3d_call conv_call{call};
  if (!conv_call.has_data()) return -1;
  const std::optional<uint64_t> required_bytes =
      conv_3d_unfolded_matrix_bytes(conv_call.params, IsTransposed, conv_call.input, conv_call.output);
  const bool has_scratch_tensor = call.op.output_count > 1;
  const int64_t scratch_bytes = has_scratch_tensor ? get_tensor_byte_size(call.context, call.output(1)) : 0;
  const bool has_enough_scratch =
      required_bytes && scratch_bytes >= 0 && static_cast<uint64_t>(scratch_bytes) >= *required_bytes;
  if (!has_enough_scratch)
    return report_failure_with_errno(IsTransposed ? "VELT Convolution Transposed: scratch is too small"
                                                  : "VELT Convolution 3D: scratch is too small");
  const bool has_empty_batch = conv_call.input.size[0] == 0;
  return has_empty_batch ? 0 : sme2_gemm({});              // logs that the host doesn't have SME
}
int execute_conv_3d_sme2_op(const OpCall& call) { return execute_for_sme2<false>(call); }
int execute_conv_trans_3d_sme2_op(const OpCall& call) { return execute_for_sme2<true>(call); }

// Executes a 3D convolution. Some models ask for 16-bit operands: then the weights and the input are rounded to
// `rounding_type` first. `packed_floats` provides a tensor as contiguous fp32 values, and also rounds them.
int execute_conv_3d_op(const OpCall& call) {
  const conv_3d_call conv_call{call};
  const view &input = conv_call.input, &output = conv_call.output;
  const velt_graph_conv3d_params& params = conv_call.params;
  if (element_count(output) == 0) return 0;
  if (!conv_call.has_data()) return -1;
  if (!conv_call.has_matching_sizes(output.size[1], input.size[1] / params.groups))
    return call.fail(unsupported, channels_differ_error);

  const VELTDataType rounding_type = find_rounding_type(params, conv_call.weights.data_type, output.data_type);
  const packed_floats weights(conv_call.weights, conv_call.single_thread, rounding_type);
  convolution conv = conv_call.make_convolution_with_weights(weights.data());
  conv.accumulation = accumulation_order::channel_row_column;
  conv.skips_padding = true;
  if (params.pad_type != explicit_padding)
    for (window_axis* axis : {&conv.z_axis, &conv.y_axis, &conv.x_axis})
      axis->padding_before = compute_same_padding(*axis, params.pad_type).before;
  const bool needs_rounded_input = rounding_type != no_data_type && rounding_type != input.data_type;
  if (!needs_rounded_input) return convolve(conv);
  const packed_floats rounded_input(input, conv_call.single_thread, rounding_type);
  conv.input = make_image_planes(rounded_input.packed_view());
  return convolve(conv);
}

int execute_conv_trans_3d_intel_op(const OpCall& call) {
  const conv_3d_call conv_call{call};
  if (element_count(conv_call.output) == 0) return 0;
  if (!conv_call.has_data()) return -1;
  if (!conv_call.has_matching_sizes(conv_call.input.size[1], conv_call.output.size[1] / conv_call.params.groups))
    return call.fail(unsupported, channels_differ_error);
  const packed_floats weights(conv_call.weights, conv_call.single_thread);
  convolve_transposed_by_taps(conv_call.make_convolution_with_weights(weights.data()));
  return 0;
}

// make_forward_kernel and make_transposed_kernel return the table entry of a kernel. By default, it is one that only
// devices have.
constexpr KernelInfo make_forward_kernel(KernelName name,
                                         int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel<velt_graph_conv3d_params>(name, {.min_inputs = 2}, execute, deduce_forward_shape);
}
constexpr KernelInfo make_transposed_kernel(KernelName name,
                                            int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel<velt_graph_conv3d_params>(name, {.min_inputs = 2}, execute, deduce_transposed_shape);
}

constexpr KernelInfo kernel_table[] = {
    make_forward_kernel(named<KERNEL_CONV_3D>, execute_conv_3d_op),
    make_forward_kernel(named<KERNEL_CONV_3D_NEON>),
    make_forward_kernel(named<KERNEL_CONV_3D_VXA1>),
    make_forward_kernel(named<KERNEL_CONV_3D_VXA2>),
    make_forward_kernel(named<KERNEL_CONV_3D_VXA3>),
    make_transposed_kernel(named<KERNEL_CONV_TRANS_3D_NEON>),
    make_transposed_kernel(named<KERNEL_CONV_TRANS_3D_VXA1>),
    make_transposed_kernel(named<KERNEL_CONV_TRANS_3D_VXA2>),
    make_transposed_kernel(named<KERNEL_CONV_TRANS_3D_VXA3>),
    make_transposed_kernel(named<KERNEL_CONV_TRANS_3D_INTEL>, execute_conv_trans_3d_intel_op),
    make_forward_kernel(named<KERNEL_CONV_3D_SME2_0>, execute_conv_3d_sme2_op),
    make_transposed_kernel(named<KERNEL_CONV_TRANS_3D_SME2_0>, execute_conv_trans_3d_sme2_op),
};

}  // namespace

extern const std::span<const KernelInfo> volume_convolution_kernels = kernel_table;

}  // namespace velt
