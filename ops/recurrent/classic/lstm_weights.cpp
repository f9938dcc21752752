/*
 * Reserves a buffer for each gate that has weights, fills the buffers for one sublayer at a time,
 * and chooses how the time loops are divided. Allocation must come first, because packing uses the
 * buffers stored in `matrices`.
 */
#include "ops/recurrent/classic/lstm_weights.h"

#include "kernels/activation/activation.h"

namespace velt {

void allocate_packed_weights(const lstm_call& call, lstm_weight_kind kind, weight_rows rows, gate_matrices& matrices,
                             float_allocator& allocator) {
  const size_t input_count = kind == lstm_weight_kind::input ? call.inputs : call.units;
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    if (!call.has_weights(kind, g)) continue;
    if (rows == weight_rows::units) matrices.allocate(g, call.units, input_count, allocator);
    else matrices.allocate(g, input_count, call.units, allocator);
  }
}

void pack_gate_weights(const lstm_call& call, lstm_weight_kind kind, weight_rows rows, lstm_sublayer sublayer,
                       float* buffer, gate_matrices& matrices) {
  for (size_t g = 0; g < lstm_gate_count; ++g) {
    const lstm_matrix weights = find_weight_matrix(call.gate(g), kind, sublayer);
    // An empty view has no columns, so `pack` drops the matrix of an earlier sublayer and products
    // skip this gate.
    const view matrix = weights ? view_for_gemm(weights, buffer) : view{};
    matrices.pack(g, rows == weight_rows::units ? matrix : transposed(matrix), call.threads);
  }
}

time_loop_partition partition_time_loops(const lstm_call& call) {
  // Softmax needs all units of a row together, so one such activation, hidden or of any gate,
  // decides for the whole layer.
  bool has_softmax = is_softmax(call.layer.hidden_activation.function);
  for (size_t g = 0; g < lstm_gate_count; ++g)
    has_softmax = has_softmax || is_softmax(call.gate(g).activation.function);
  return {call, lstm_gate_count, has_softmax};
}

}  // namespace velt
