/*
 * Runs ordinary and transposed 3D convolutions on tensors described by a call of the graph. Each
 * executor wraps its call in a volume_call, which supplies the record, the tensor views and the
 * window axes, and checks the operands before any work starts. The two host executors then unpack
 * the weights to contiguous floats and pass one description of the layer to a shared kernel. The
 * SME2 entries compute nothing here: they check data and scratch, then hand over to sme2_gemm().
 * Missing data, sizes that don't match and failed allocations end in -1.
 */
#include "ops/convolution/volumes/conv_3d_exec.h"

#include "foundation/message.h"
#include "kernels/convolution/spread_convolution.h"
#include "ops/convolution/conv_exec.h"
#include "ops/convolution/volumes/volume.h"
#include "ops/data_movement/packed_floats.h"
#include "ops/matmul/devices/gemm.h"
#include "ops/one_thread.h"

#include <algorithm>
#include <new>

namespace velt {
namespace {

// What the model computes in decides how operands are rounded; sums are fp32 always.
VELTDataType precision_of(const velt_graph_conv3d_params& record, VELTDataType weights, VELTDataType output) {
  // Gives 0, for no rounding, unless the output has the compute type, or is fp32 while the weights
  // have it. With fp16 as compute type and an fp32 output, fp16 weights give fp16, but fp32
  // weights give 0.
  const VELTDataType type = record.compute_type;
  return is_half(type) && (output == type || (output == VELTDataTypeFloat32 && weights == type)) ? type : 0;
}

// Built from {call} alone: the other members are initialized from it in the order of declaration,
// so `call` must stay first. It is held by reference and must outlive this object.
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
    // Callers pass quotients by the number of groups, which round down. The remainder tests catch
    // that: 5 input channels in 2 groups would give 2 for each, but are refused here.
    return output.size[0] == input.size[0] && input.size[1] % record.groups == 0 &&
           output.size[1] % record.groups == 0 && weights.size[0] == outer && weights.size[1] == inner &&
           std::equal(record.window, record.window + 3, weights.size + 2) &&
           std::ranges::all_of(std::span(output.size + 2, 3), is_countable) &&
           std::ranges::all_of(std::span(input.size + 2, 3), is_countable);
  }
  static bool is_countable(uint64_t size) { return size < uint64_t{1} << 31; }

  // Slices, rows and columns. A transposed layer is seen from its input, where its windows begin.
  window_axis axis(size_t k) const {
    // The first two sizes are images and channels, hence k + 2. Pads come in pairs for each axis,
    // and just the leading one is used: rows (k = 1) read pad[2].
    return {int64_t(input.size[k + 2]), int64_t(output.size[k + 2]),  int64_t(record.window[k]),
            int64_t(record.stride[k]), int64_t(record.dilation[k]), int64_t(record.pad[2 * k])};
  }

  // Back ends work in a tensor of their own, whose size stands in the graph.
  bool has_scratch(bool is_transposed) const {
    // An empty `needed` counts as a failure. The sign of `given` is tested before the cast, which
    // would make a negative size look huge.
    const auto needed = volume_matrix_bytes(record, is_transposed, input, output);
    const int64_t given = call.op.output_count > 1 ? get_tensor_byte_size(call.context, call.output(1)) : 0;
    return needed && given >= 0 && static_cast<uint64_t>(given) >= *needed;
  }
};

int execute_for_sme2(const volume_call& v, bool is_transposed) {
  if (!v.has_data()) return -1;
  if (!v.has_scratch(is_transposed))
    return refuse_with_errno(is_transposed ? "VELT Convolution Transposed: scratch is too small"
                                           : "VELT Convolution 3D: scratch is too small");
  // Even an empty batch gets its 0 only after data and scratch have passed the checks above.
  return v.input.size[0] == 0 ? 0 : sme2_gemm({});
}

}  // namespace

int execute_conv_3d_op(const OpCall& call) {
  const volume_call v{call};
  // Comes before the check for data, so an empty output succeeds even if its pointer is null.
  if (element_count(v.output) == 0) return 0;
  if (!v.has_data() || !v.fits(v.output.size[1], v.input.size[1] / v.record.groups)) return -1;
  const VELTDataType precision = precision_of(v.record, v.weights.data_type, v.output.data_type);
  try {
    const packed_floats weights(v.weights, precision, v.single_thread);
    convolution of{.images = v.input.size[0],
                   .groups = v.record.groups,
                   .inputs = v.input.size[1] / v.record.groups,
                   .outputs = v.output.size[1] / v.record.groups,
                   .rows = v.axis(1),
                   .columns = v.axis(2),
                   .slices = v.axis(0),
                   .input = planes_of(v.input),
                   .output = planes_of(v.output),
                   .weights = weights.data(),
                   .order = term_order::channel_row_column,
                   .skips_outside = true,
                   .threads = v.single_thread ? size_t{1} : 0};
    // Pads that the model leaves open depend on the sizes of this run, so they replace those
    // copied from the record.
    if (v.record.pad_type != pads_given)
      for (window_axis* axis : {&of.slices, &of.rows, &of.columns})
        axis->before = same_pads(*axis, v.record.pad_type).before;
    if (!precision || precision == v.input.data_type) return convolve(of);
    // Must stay alive until convolve() returns, because `of.input` refers to its values.
    const packed_floats rounded(v.input, precision, v.single_thread);
    of.input = planes_of(rounded.tensor());
    return convolve(of);
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

int execute_conv_trans_3d_intel_op(const OpCall& call) {
  const volume_call v{call};
  if (element_count(v.output) == 0) return 0;
  // The weights of a transposed layer start with the input channels, so the arguments are swapped
  // compared with execute_conv_3d_op().
  if (!v.has_data() || !v.fits(v.input.size[1], v.output.size[1] / v.record.groups)) return -1;
  try {
    const packed_floats weights(v.weights, 0, v.single_thread);
    return spread_by_places({.images = v.input.size[0],
                             .groups = v.record.groups,
                             .inputs = v.input.size[1] / v.record.groups,
                             .outputs = v.output.size[1] / v.record.groups,
                             .slices = v.axis(0),
                             .rows = v.axis(1),
                             .columns = v.axis(2),
                             .input = planes_of(v.input),
                             .output = planes_of(v.output),
                             .weights = weights.data(),
                             .threads = v.single_thread ? size_t{1} : 0});
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

int execute_conv_3d_sme2_op(const OpCall& call) { return execute_for_sme2({call}, false); }
int execute_conv_trans_3d_sme2_op(const OpCall& call) { return execute_for_sme2({call}, true); }

}  // namespace velt
