// Executors of recurrent layers, and the size of their scratch tensors.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/quantization/compressed_matrix.h"

#include <span>

namespace velt {

struct recurrent_sizes {
  int64_t steps, batch, units, inputs;           // `units` counts the units of both directions
  size_t directions;
  bool has_separate_biases;                      // GRU: the recurrent bias of the candidate gate is stored separately
};

// Returns the size in bytes of the scratch tensor that a graph reserves for a recurrent layer.
int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes);

// Execute a recurrent layer of any kind. `compressed` are those of its weights that weren't decompressed before. If the
// functions fail, they haven't changed any operand yet.
int execute_recurrent_op(const OpCall& call);
int execute_recurrent_layer(const OpCall& call, std::span<const compressed_matrix> compressed);

int execute_lstm_elementwise_op(const OpCall& call);
int execute_gru_fused_op(const OpCall& call);

}  // namespace velt
