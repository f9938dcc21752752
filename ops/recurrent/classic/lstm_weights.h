// Packs the weights of an LSTM of the C interface for `time_loop`.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"
#include "ops/recurrent/gate_matrices.h"

namespace velt {

// What the rows of a packed matrix are for. The forward pass needs a row for each unit. The backward pass multiplies
// the transposed matrix, which has a row for each input.
enum class weight_rows : uint8_t { units, inputs };

// Allocates buffers for the input, recurrent or peephole weights (`kind`) of all gates. The buffers are large enough
// for every layer.
void allocate_packed_weights(const lstm_call& call, lstm_weight_kind kind, weight_rows rows, gate_matrices& matrices,
                             float_allocator& allocator);
// Packs the input, recurrent or peephole weights (`kind`) that all gates have in one direction of a layer. `buffer` is
// passed to `view_for_gemm`.
void pack_gate_weights(const lstm_call& call, lstm_weight_kind kind, weight_rows rows, lstm_sublayer sublayer,
                       float* buffer, gate_matrices& matrices);

time_loop_partition partition_time_loops(const lstm_call& call);

}  // namespace velt
