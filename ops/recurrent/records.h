// Kernel ids and parameter records of recurrent layers and GRU cells in the serialized graph.
#pragma once

#include "graph/ir/kernel_info.h"
#include "kernels/recurrent/gru_gates.h"

namespace velt {

enum : uint32_t {
  KERNEL_GRU_FUSED = 0xe00,
  KERNEL_GRU_FUSED_TRAIN = 0xe01,
  KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD = 0xe80,
  KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD_VXA2 = 0xe81,
  KERNEL_GRU_FUSED_UPDATE_GATE_BACKWARD_VXA3 = 0xe82,
  KERNEL_GRU_FUSED_RESET_GATE_BACKWARD = 0xe90,
  KERNEL_GRU_FUSED_RESET_GATE_BACKWARD_VXA2 = 0xe91,
  KERNEL_GRU_FUSED_RESET_GATE_BACKWARD_VXA3 = 0xe92,
  KERNEL_RNN = 0x1400,
  KERNEL_LSTM = 0x1401,
  KERNEL_GRU = 0x1402,
  KERNEL_RNN_MERGED_WEIGHTS = 0x1403,            // weights in one matrix: rows for the input, then the state
  KERNEL_LSTM_MERGED_WEIGHTS = 0x1404,
  KERNEL_LSTM_ELEMENTWISE = 0x1405,              // one step of an LSTM, without the matrix products
  KERNEL_RNN_SME = 0x1406,                       // KERNEL_RNN etc. for matrix extensions of devices
  KERNEL_LSTM_SME = 0x1407, KERNEL_GRU_SME, KERNEL_RNN_MERGED_WEIGHTS_SME, KERNEL_LSTM_MERGED_WEIGHTS_SME = 0x140a
};

// Returns the kernel id for x86 that has the same operands and parameters as `kernel`.
constexpr uint32_t kernel_id_without_sme(uint32_t kernel) {
  return kernel < KERNEL_RNN_SME ? kernel : kernel - KERNEL_RNN_SME + KERNEL_RNN;
}

// The values of `direction` in the parameters of recurrent layers.
namespace recurrent_direction { enum : uint32_t { forward, reverse, both }; }

struct rnn_params {
  uint8_t has_bias, single_thread, reserved0[2] = {};
  VELTDataType minimum_compute_type;
  uint8_t output_sequence, reserved1[3] = {};
  uint32_t direction;                            // one of `recurrent_direction`
  uint32_t activation;                           // activation of the hidden state
};
static_assert(sizeof(rnn_params) == 20);

struct gru_params {
  rnn_params layer;
  uint32_t recurrent_activation;                 // activation of the gates
  uint8_t reset_after, has_input_bias, reserved[2] = {};
};
static_assert(sizeof(gru_params) == 28);

struct lstm_params {
  rnn_params layer;
  uint32_t recurrent_activation, reserved0 = 0;
  uint32_t cell_activation;                      // activation of the candidate
  uint8_t has_peephole = 0, reserved1[3] = {};
  float clip;                                    // limit for the absolute value of the cell state; 0: no limit
};
static_assert(sizeof(lstm_params) == 40);

constexpr gru_pass gru_pass_of(uint32_t kernel) {
  if (kernel == KERNEL_GRU_FUSED) return gru_pass::forward;
  if (kernel == KERNEL_GRU_FUSED_TRAIN) return gru_pass::training;
  return kernel < KERNEL_GRU_FUSED_RESET_GATE_BACKWARD ? gru_pass::update_backward : gru_pass::reset_backward;
}
struct gru_fused_params { VELTDataType type; };                   // type of all operands
static_assert(sizeof(gru_fused_params) == 4);

}  // namespace velt
