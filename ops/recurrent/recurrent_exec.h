// The executors of recurrent layers, and the scratch memory that their kernels get as an operand.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

struct recurrent_sizes {
  int64_t steps, batch, units, inputs;           // units of both directions together
  size_t directions;
  bool has_apart_biases;                         // gru: two biases, of which the reset gate multiplies one
};

// In bytes.
int64_t recurrent_scratch_size(uint32_t kernel, VELTDataType type, const recurrent_sizes& sizes);

int execute_rnn_op(const OpCall& call);
int execute_gru_op(const OpCall& call);
int execute_lstm_op(const OpCall& call);

int execute_lstm_elementwise_op(const OpCall& call);
int execute_gru_fused_op(const OpCall& call);

}  // namespace velt
