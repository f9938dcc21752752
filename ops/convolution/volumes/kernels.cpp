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
  constexpr uint64_t size_limit = uint64_t{1} << 31;
  return operands.input(0).rank == 5 && operands.input(1).rank == 5 && operands.output().rank == 5 &&
         can_convolve_3d(operands.type_of(operands.input(0)), operands.type_of(operands.input(1)),
                         operands.type_of(operands.output())) &&
         has_valid_windows(params, size_limit) && params.groups - 1 < size_limit;
}

namespace {

// Stores the size of the scratch tensor, if the shapes of input and output were dynamic and are known now.
int set_scratch_tensor_size(const ShapeCall& call, bool is_transposed) {
  const auto make_shape_view = [&](const IR::SerializedTensor& tensor) {
    return make_tensor_shape_view(call.context, tensor);
  };
  const int64_t* const declared_sizes = get_tensor_declared_sizes(call.context, call.output());
  if (call.op.output_count < 2 ||
      std::none_of(
          declared_sizes + 2, declared_sizes + 5, [](int64_t size) { return size < 0; }) ||
      has_unknown_size(call.context, call.input(0)) || has_unknown_size(call.context, call.output()))
    return 0;
  const auto* const matching_kernels =
      std::ranges::find_if(conv_3d_kernels_by_back_end, [&](const conv_3d_kernels& candidate) {
        return (is_transposed ? candidate.transposed : candidate.forward) == call.op.kernel_id;
      });
  const auto bytes = conv_3d_scratch_bytes(op_params<velt_graph_conv3d_params>(call), is_transposed,
                                           product_back_end(matching_kernels - std::begin(conv_3d_kernels_by_back_end)),
                                           VELTTargetSystemLocal, make_shape_view(call.input(0)),
                                           make_shape_view(call.input(1)), make_shape_view(call.output()));
  if (!bytes || *bytes > static_cast<uint64_t>(INT64_MAX)) return -1;
  call.output_sizes(1).set_if_dynamic(0, static_cast<int64_t>(*bytes));
  return 0;
}

template <bool IsTransposed> int deduce_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_conv3d_params>(call);
  const int64_t* const declared_sizes = get_tensor_declared_sizes(call.context, call.output());
  const QEF::shape input_shape = input_sizes(call);
  QEF::shape output_shape = input_shape;
  output_shape[1] = declared_sizes[1];
  for (size_t k = 0; k < 3; ++k) {
    const int64_t input_size = input_shape[k + 2], total_padding = params.pad[2 * k] + params.pad[2 * k + 1],
                  window = params.window[k], step = params.stride[k], dilation = params.dilation[k];
    if (IsTransposed && declared_sizes[k + 2] >= 0) {
      // The output of a transposed convolution may be larger in the model than the part that windows cover.
      output_shape[k + 2] = declared_sizes[k + 2];
      continue;
    }
    if (input_size < 0) continue;
    const std::optional<int64_t> strided_size = IsTransposed ? checked_mul(input_size, step) : 0;
    if (!strided_size || *strided_size >= int64_t{1} << 62)
      return write_output_shape(call, "the result is too large", output_shape);
    const auto size = !IsTransposed ? count_windows(input_size, total_padding, window, step, dilation, params.pad_type)
                      : params.pad_type == same_padding
                          ? strided_size
                          : *strided_size - step - total_padding + (window - 1) * dilation + 1;
    if (!size || *size < 0) return call.fail(unsupported, kernel_too_large_error);
    output_shape[k + 2] = *size;
  }
  const int status = write_output_shape(call, {}, output_shape);
  return status ? status : set_scratch_tensor_size(call, IsTransposed);
}

// --- Executors -------------------------------------------------------------------------------------------------------

// Returns the 16-bit type that operands are rounded to before the computation, or 0 if they aren't rounded. Sums are
// fp32.
VELTDataType find_rounding_type(const velt_graph_conv3d_params& params, VELTDataType weight_type,
                                VELTDataType output_type) {
  const VELTDataType type = params.compute_type;
  return is_fp16_or_bf16(type) && (output_type == type || (output_type == VELTDataTypeFloat32 && weight_type == type))
             ? type
             : 0;
}

struct conv_3d_call {
  const OpCall& call;
  const velt_graph_conv3d_params& params = op_params<velt_graph_conv3d_params>(call);
  const view output = make_tensor_view(call.context, call.output()),
             input = make_tensor_view(call.context, call.input(0)),
             weights = make_tensor_view(call.context, call.input(1));

  const bool single_thread = is_single_threaded<velt_graph_conv3d_params>(call);

  bool has_data() const { return output.data && input.data && weights.data; }

  // Whether the sizes of input, output and weights match. The first two dimensions of the weights must have the sizes
  // `expected_size_0` and `expected_size_1`.
  bool has_matching_sizes(uint64_t expected_size_0, uint64_t expected_size_1) const {
    return output.size[0] == input.size[0] && input.size[1] % params.groups == 0 &&
           output.size[1] % params.groups == 0 && weights.size[0] == expected_size_0 &&
           weights.size[1] == expected_size_1 && std::equal(params.window, params.window + 3, weights.size + 2) &&
           std::ranges::all_of(std::span(output.size + 2, 3), is_below_size_limit) &&
           std::ranges::all_of(std::span(input.size + 2, 3), is_below_size_limit);
  }
  static bool is_below_size_limit(uint64_t size) { return size < uint64_t{1} << 31; }

  // Returns the window parameters for slices, rows or columns (k = 0, 1, 2). Also for transposed convolutions, in_size
  // is the size of the input, and out_size that of the output.
  window_axis make_axis(size_t k) const {
    return {int64_t(input.size[k + 2]), int64_t(output.size[k + 2]), int64_t(params.window[k]),
            int64_t(params.stride[k]), int64_t(params.dilation[k]), int64_t(params.pad[2 * k])};
  }
  convolution make_convolution_with_weights(const float* weights) const {
    convolution conv = make_convolution(input, output, params.groups, make_axis(1), make_axis(2), single_thread);
    conv.z_axis = make_axis(0), conv.weights = weights;
    return conv;
  }
};

// Checks the operands of kernels for SME (the matrix extension of some devices), and the size of the scratch tensor
// that they need. If they are valid, logs an error, because the host can't execute these kernels.
template <bool IsTransposed> int execute_for_sme2(const OpCall& call) {
  const conv_3d_call conv_call{call};
  if (!conv_call.has_data()) return -1;
  const auto required_bytes =
      conv_3d_unfolded_matrix_bytes(conv_call.params, IsTransposed, conv_call.input, conv_call.output);
  const int64_t scratch_bytes = call.op.output_count > 1 ? get_tensor_byte_size(call.context, call.output(1)) : 0;
  if (!required_bytes || scratch_bytes < 0 || static_cast<uint64_t>(scratch_bytes) < *required_bytes)
    return report_failure_with_errno(IsTransposed ? "VELT Convolution Transposed: scratch is too small"
                                                  : "VELT Convolution 3D: scratch is too small");
  return conv_call.input.size[0] == 0 ? 0 : sme2_gemm({});
}
int execute_conv_3d_sme2_op(const OpCall& call) { return execute_for_sme2<false>(call); }
int execute_conv_trans_3d_sme2_op(const OpCall& call) { return execute_for_sme2<true>(call); }

int execute_conv_3d_op(const OpCall& call) {
  const conv_3d_call conv_call{call};
  if (element_count(conv_call.output) == 0) return 0;
  if (!conv_call.has_data()) return -1;
  if (!conv_call.has_matching_sizes(conv_call.output.size[1], conv_call.input.size[1] / conv_call.params.groups))
    return call.fail(unsupported, channels_differ_error);
  const VELTDataType rounding_type =
      find_rounding_type(conv_call.params, conv_call.weights.data_type, conv_call.output.data_type);
  const packed_floats weights(conv_call.weights, rounding_type, conv_call.single_thread);
  convolution conv = conv_call.make_convolution_with_weights(weights.data());
  conv.accumulation = accumulation_order::channel_row_column, conv.skips_padding = true;
  if (conv_call.params.pad_type != explicit_padding)
    for (window_axis* axis : {&conv.z_axis, &conv.y_axis, &conv.x_axis})
      axis->padding_before = compute_same_padding(*axis, conv_call.params.pad_type).before;
  if (!rounding_type || rounding_type == conv_call.input.data_type) return convolve(conv);
  const packed_floats rounded_input(conv_call.input, rounding_type, conv_call.single_thread);
  conv.input = make_image_planes(rounded_input.packed_view());
  return convolve(conv);
}

int execute_conv_trans_3d_intel_op(const OpCall& call) {
  const conv_3d_call conv_call{call};
  if (element_count(conv_call.output) == 0) return 0;
  if (!conv_call.has_data()) return -1;
  if (!conv_call.has_matching_sizes(conv_call.input.size[1], conv_call.output.size[1] / conv_call.params.groups))
    return call.fail(unsupported, channels_differ_error);
  const packed_floats weights(conv_call.weights, 0, conv_call.single_thread);
  return convolve_transposed_by_taps(conv_call.make_convolution_with_weights(weights.data()));
}

template <bool IsTransposed>
constexpr KernelInfo make_kernel_info(KernelName name, int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel<velt_graph_conv3d_params>(name, 1, 2, execute, deduce_shape<IsTransposed>);
}

constexpr KernelInfo kernel_table[] = {
    make_kernel_info<false>(named<KERNEL_CONV_3D>, execute_conv_3d_op),
    make_kernel_info<false>(named<KERNEL_CONV_3D_NEON>),
    make_kernel_info<false>(named<KERNEL_CONV_3D_VXA1>),
    make_kernel_info<false>(named<KERNEL_CONV_3D_VXA2>),
    make_kernel_info<false>(named<KERNEL_CONV_3D_VXA3>),
    make_kernel_info<true>(named<KERNEL_CONV_TRANS_3D_NEON>),
    make_kernel_info<true>(named<KERNEL_CONV_TRANS_3D_VXA1>),
    make_kernel_info<true>(named<KERNEL_CONV_TRANS_3D_VXA2>),
    make_kernel_info<true>(named<KERNEL_CONV_TRANS_3D_VXA3>),
    make_kernel_info<true>(named<KERNEL_CONV_TRANS_3D_INTEL>, execute_conv_trans_3d_intel_op),
    make_kernel_info<false>(named<KERNEL_CONV_3D_SME2_0>, execute_conv_3d_sme2_op),
    make_kernel_info<true>(named<KERNEL_CONV_TRANS_3D_SME2_0>, execute_conv_trans_3d_sme2_op),
};

}  // namespace

extern const std::span<const KernelInfo> volume_convolution_kernels = kernel_table;

}  // namespace velt
