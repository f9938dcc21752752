// Convolutions over three dimensions: what their records must say, the sizes of their results, and their executors.
#include "foundation/checked.h"
#include "foundation/message.h"
#include "graph/runtime/shape_routines.h"
#include "kernels/convolution/spread_convolution.h"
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

bool verify(const velt_graph_conv3d_params& record, const Operands& operands) {
  constexpr uint64_t most = uint64_t{1} << 31;
  return operands.input(0).rank == 5 && operands.input(1).rank == 5 && operands.output().rank == 5 &&
         can_convolve_volumes(operands.type_of(operands.input(0)), operands.type_of(operands.input(1)),
                              operands.type_of(operands.output())) &&
         has_sound_windows(record, most) && record.groups - 1 < most;
}

namespace {

// The scratch of a back end grows with the sizes.
int write_scratch_size(const ShapeCall& call, bool is_transposed) {
  const auto shape = [&](const IR::SerializedTensor& tensor) { return make_tensor_shape_view(call.context, tensor); };
  const int64_t* const declared = get_tensor_declared_sizes(call.context, call.output());
  if (call.op.output_count < 2 || std::none_of(declared + 2, declared + 5, [](int64_t size) { return size < 0; }) ||
      has_unknown_size(call.context, call.input(0)) || has_unknown_size(call.context, call.output()))
    return 0;
  const auto* const kernels = std::ranges::find_if(kernels_of_volumes, [&](const volume_kernels& k) {
    return (is_transposed ? k.transposed : k.plain) == call.op.kernel_id;
  });
  const auto bytes = volume_scratch_bytes(op_params<velt_graph_conv3d_params>(call), is_transposed,
                                          product_back_end(kernels - std::begin(kernels_of_volumes)),
                                          VELTTargetSystemLocal, shape(call.input(0)), shape(call.input(1)),
                                          shape(call.output()));
  if (!bytes || *bytes > static_cast<uint64_t>(INT64_MAX)) return -1;
  call.sizes(1).set(0, static_cast<int64_t>(*bytes));
  return 0;
}

template <bool IsTransposed> int deduce_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_conv3d_params>(call);
  const int64_t* const declared = get_tensor_declared_sizes(call.context, call.output());
  const QEF::shape from = input_sizes(call);
  QEF::shape result = from;
  result[1] = declared[1];
  for (size_t k = 0; k < 3; ++k) {
    const int64_t in = from[k + 2], padding = record.pad[2 * k] + record.pad[2 * k + 1], window = record.window[k],
                  step = record.stride[k], dilation = record.dilation[k];
    if (IsTransposed && declared[k + 2] >= 0) {
      result[k + 2] = declared[k + 2];                   // the model may ask for more
      continue;
    }
    if (in < 0) continue;
    const std::optional<int64_t> stretched = IsTransposed ? checked_mul(in, step) : 0;
    if (!stretched || *stretched >= int64_t{1} << 62) return write_sizes(call, "the result is too large", result);
    const auto size = !IsTransposed ? count_windows(in, padding, window, step, dilation, record.pad_type)
                      : record.pad_type == pads_same ? stretched
                                                     : *stretched - step - padding + (window - 1) * dilation + 1;
    if (!size || *size < 0) return call.fail(unsupported, kernel_too_large);
    result[k + 2] = *size;
  }
  const int status = write_sizes(call, {}, result);
  return status ? status : write_scratch_size(call, IsTransposed);
}

// --- Executors -------------------------------------------------------------------------------------------------------

// What the model computes in decides how operands are rounded; sums are fp32 always.
VELTDataType precision_of(const velt_graph_conv3d_params& record, VELTDataType weights, VELTDataType output) {
  const VELTDataType type = record.compute_type;
  return is_fp16_or_bf16(type) && (output == type || (output == VELTDataTypeFloat32 && weights == type)) ? type : 0;
}

struct volume_call {
  const OpCall& call;
  const velt_graph_conv3d_params& record = op_params<velt_graph_conv3d_params>(call);
  const view output = make_tensor_view(call.context, call.output()),
             input = make_tensor_view(call.context, call.input(0)),
             weights = make_tensor_view(call.context, call.input(1));

  const bool single_thread = keeps_to_one_thread<velt_graph_conv3d_params>(call);

  bool has_data() const { return output.data && input.data && weights.data; }

  // Whether the sizes of the run are those of a layer. `outer` and `inner` count the first two sizes of the weights.
  bool fits(uint64_t outer, uint64_t inner) const {
    return output.size[0] == input.size[0] && input.size[1] % record.groups == 0 &&
           output.size[1] % record.groups == 0 && weights.size[0] == outer && weights.size[1] == inner &&
           std::equal(record.window, record.window + 3, weights.size + 2) &&
           std::ranges::all_of(std::span(output.size + 2, 3), is_countable) &&
           std::ranges::all_of(std::span(input.size + 2, 3), is_countable);
  }
  static bool is_countable(uint64_t size) { return size < uint64_t{1} << 31; }

  // Slices, rows and columns. A transposed layer is seen from its input, where its windows begin.
  window_axis axis(size_t k) const {
    return {int64_t(input.size[k + 2]), int64_t(output.size[k + 2]),  int64_t(record.window[k]),
            int64_t(record.stride[k]), int64_t(record.dilation[k]), int64_t(record.pad[2 * k])};
  }
  convolution with(const float* weights) const {
    convolution of = convolution_between(input, output, record.groups, axis(1), axis(2), single_thread);
    of.slices = axis(0), of.weights = weights;
    return of;
  }
};

// It works in a tensor of its own, whose size stands in the graph.
template <bool IsTransposed> int execute_for_sme2(const OpCall& call) {
  const volume_call v{call};
  if (!v.has_data()) return -1;
  const auto needed = volume_matrix_bytes(v.record, IsTransposed, v.input, v.output);
  const int64_t given = call.op.output_count > 1 ? get_tensor_byte_size(call.context, call.output(1)) : 0;
  if (!needed || given < 0 || static_cast<uint64_t>(given) < *needed)
    return refuse_with_errno(IsTransposed ? "VELT Convolution Transposed: scratch is too small"
                                          : "VELT Convolution 3D: scratch is too small");
  return v.input.size[0] == 0 ? 0 : sme2_gemm({});
}
int execute_conv_3d_sme2_op(const OpCall& call) { return execute_for_sme2<false>(call); }
int execute_conv_trans_3d_sme2_op(const OpCall& call) { return execute_for_sme2<true>(call); }

int execute_conv_3d_op(const OpCall& call) {
  const volume_call v{call};
  if (element_count(v.output) == 0) return 0;
  if (!v.has_data()) return -1;
  if (!v.fits(v.output.size[1], v.input.size[1] / v.record.groups)) return call.fail(unsupported, other_channels);
  const VELTDataType precision = precision_of(v.record, v.weights.data_type, v.output.data_type);
  const packed_floats weights(v.weights, precision, v.single_thread);
  convolution of = v.with(weights.data());
  of.order = term_order::channel_row_column, of.skips_outside = true;
  if (v.record.pad_type != pads_given)
    for (window_axis* axis : {&of.slices, &of.rows, &of.columns})
      axis->before = same_pads(*axis, v.record.pad_type).before;
  if (!precision || precision == v.input.data_type) return convolve(of);
  const packed_floats rounded(v.input, precision, v.single_thread);
  of.input = planes_of(rounded.tensor());
  return convolve(of);
}

int execute_conv_trans_3d_intel_op(const OpCall& call) {
  const volume_call v{call};
  if (element_count(v.output) == 0) return 0;
  if (!v.has_data()) return -1;
  if (!v.fits(v.input.size[1], v.output.size[1] / v.record.groups)) return call.fail(unsupported, other_channels);
  const packed_floats weights(v.weights, 0, v.single_thread);
  return spread_by_places(v.with(weights.data()));
}

template <bool IsTransposed>
constexpr KernelRow row(KernelName name, int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel<velt_graph_conv3d_params>(name, 1, 2, execute, deduce_shape<IsTransposed>);
}

constexpr KernelRow rows[] = {
    row<false>(named<KERNEL_CONV_3D>, execute_conv_3d_op),
    row<false>(named<KERNEL_CONV_3D_NEON>),
    row<false>(named<KERNEL_CONV_3D_VXA1>),
    row<false>(named<KERNEL_CONV_3D_VXA2>),
    row<false>(named<KERNEL_CONV_3D_VXA3>),
    row<true>(named<KERNEL_CONV_TRANS_3D_NEON>),
    row<true>(named<KERNEL_CONV_TRANS_3D_VXA1>),
    row<true>(named<KERNEL_CONV_TRANS_3D_VXA2>),
    row<true>(named<KERNEL_CONV_TRANS_3D_VXA3>),
    row<true>(named<KERNEL_CONV_TRANS_3D_INTEL>, execute_conv_trans_3d_intel_op),
    row<false>(named<KERNEL_CONV_3D_SME2_0>, execute_conv_3d_sme2_op),
    row<true>(named<KERNEL_CONV_TRANS_3D_SME2_0>, execute_conv_trans_3d_sme2_op),
};

}  // namespace

extern const std::span<const KernelRow> volume_convolution_kernels = rows;

}  // namespace velt
