// Executors of recurrent layers, and the size of their scratch tensors.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

struct recurrent_sizes {
  int64_t steps, batch, units, inputs;           // `units` counts the units of both directions
  size_t directions;
  bool has_separate_biases;                      // GRU: the recurrent bias of the candidate gate is stored separately
};

// Returns the size in bytes of the scratch tensor that a graph reserves for a recurrent layer.
int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes);

int execute_rnn_op(const OpCall& call);
int execute_gru_op(const OpCall& call);
int execute_lstm_op(const OpCall& call);

int execute_lstm_elementwise_op(const OpCall& call);
int execute_gru_fused_op(const OpCall& call);

}  // namespace velt
