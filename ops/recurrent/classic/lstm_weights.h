// Packs the weights of an LSTM of the C interface for `time_loop`.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"
#include "ops/recurrent/gate_matrices.h"

namespace velt {

// Allocates buffers for the input, recurrent or peephole weights (`kind`) of all gates. The buffers are large enough
// for every layer. Transposed weights have a row for each input instead of each unit.
void allocate_packed_weights(const lstm_call& call, lstm_weight_kind kind, gate_matrices& matrices,
                             float_allocator& allocator, bool are_transposed = false);
// Packs the input, recurrent or peephole weights (`kind`) that all gates have in one direction of a layer. `buffer` is
// passed to `view_for_gemm`.
void pack_gate_weights(const lstm_call& call, lstm_weight_kind kind, lstm_sublayer sublayer, float* buffer,
                       gate_matrices& matrices, bool are_transposed = false);

time_loop_partition partition_time_loops(const lstm_call& call);

}  // namespace velt
