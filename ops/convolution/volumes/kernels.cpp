// The kernels of convolutions over three dimensions, and what their records must say.
#include "foundation/checked.h"
#include "graph/runtime/shape_routines.h"
#include "ops/absent_hardware/absent.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/devices/records.h"
#include "ops/convolution/volumes/conv_3d_exec.h"
#include "ops/convolution/volumes/volume.h"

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
    if (!size || *size < 0) return call.fail(2, kernel_too_large);
    result[k + 2] = *size;
  }
  const int status = write_sizes(call, {}, result);
  return status ? status : write_scratch_size(call, IsTransposed);
}

template <bool IsTransposed>
constexpr kernel_row row(kernel_name name, int (*execute)(const OpCall&) = execute_for_absent_hardware) {
  return kernel<velt_graph_conv3d_params>(name, 1, 2, execute, deduce_shape<IsTransposed>);
}

constexpr kernel_row rows[] = {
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

extern const std::span<const kernel_row> volume_convolution_kernels = rows;

}  // namespace velt
