// Transposed convolutions of rows with wide kernels.
#include "kernels/convolution/spread_convolution.h"
#include "ops/convolution/conv_exec.h"
#include "ops/data_movement/packed_floats.h"

#include <algorithm>
#include <new>

namespace velt {

// Checks the operand shapes, wraps input, weights and bias in packed_floats, and hands them with
// the output's planes to spread_by_channels. Returns 0 on success and -1 for unusable operands or
// a failed allocation.
int execute_conv_trans_vector_op(const OpCall& call) {
  const auto& record = op_params<conv_transpose_vector_params>(call);
  const auto view_of = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view y = view_of(call.output()), x = view_of(call.input(0)), w = view_of(call.input(1)),
             b = record.has_bias ? view_of(call.input(2)) : view{};
  // A group count of 0 is taken as 1, which keeps the divisions by `groups` below valid. Rank 3
  // tensors count as a single row.
  const size_t rank = x.rank, groups = std::max<size_t>(1, record.layer.groups), inputs = x.size[1],
               outputs = y.size[1], rows = rank == 4 ? x.size[2] : 1;
  // An empty output succeeds before the checks, so null data or mismatched shapes are accepted in
  // that case.
  if (element_count(y) == 0) return 0;
  // Weights have the input channels first, then the output channels of one group: 4 inputs, 6
  // outputs and 2 groups need 4 x 3. Input data may be null only if the input has no elements.
  if (!y.data || !w.data || (!x.data && element_count(x)) || (record.has_bias && !b.data) || x.size[0] != y.size[0] ||
      w.size[0] != inputs || inputs % groups || outputs % groups || w.size[1] != outputs / groups ||
      (rank == 4 && (y.size[2] != rows || w.size[2] != 1)) || (record.has_bias && element_count(b) != outputs) ||
      std::max({w.size[rank - 1], y.size[rank - 1], x.size[rank - 1]}) >= size_t{1} << 31)
    return -1;
  const conv_layer_parameters layer = unpack_conv_layer_parameters(record.layer);
  dump_run(call, layer, record.single_thread);
  const auto length = [&](const view& tensor) { return static_cast<int64_t>(tensor.size[rank - 1]); };
  const auto height = static_cast<int64_t>(rows);
  try {
    // These objects must outlive the call below, because `of` holds pointers obtained from them.
    const packed_floats elements(x, 0, record.single_thread), kernels(w, 0, record.single_thread),
        bias(b, 0, record.single_thread);
    const spread_convolution of{
        .images = x.size[0],
        .groups = groups,
        .inputs = inputs / groups,
        .outputs = outputs / groups,
        .rows = {height, height},
        .columns = {length(x), length(y), length(w), record.layer.x_stride, 1, static_cast<int64_t>(pads_of(layer)[0])},
        .input = packed_planes(elements.data(), inputs, height, length(x)),
        .output = planes_of(y),
        .weights = kernels.data(),
        .threads = record.single_thread};
    spread_by_channels(of, record.has_bias ? bias.data() : nullptr);
    return 0;
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

}  // namespace velt
