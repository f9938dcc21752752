// Packs the weights of a classic LSTM for the scan over its steps.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"
#include "ops/recurrent/gate_matrices.h"

namespace velt {

// Allocates buffers for weights of one kind, which are large enough for all layers. Transposed weights have a row for
// each source.
void reserve_weights(const lstm_call& call, lstm_source source, gate_matrices& matrices, float_allocator& allocator,
                     bool are_transposed = false);
// Packs the weights of a sublayer. `buffer` is the one for view_for_gemm.
void pack_weights(const lstm_call& call, lstm_source source, lstm_sublayer sublayer, float* buffer,
                  gate_matrices& matrices, bool are_transposed = false);

scan_partition partition_scans(const lstm_call& call);

}  // namespace velt
