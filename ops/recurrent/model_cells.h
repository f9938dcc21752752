// Creates the cells of layers in models from their serialized parameters.
#pragma once

#include "ops/recurrent/cells.h"
#include "ops/recurrent/records.h"

namespace velt {

// Returns an activation with default parameters, since models can't set them. Some functions multiply their argument by
// beta, so beta must not be 0 for them.
inline VELTActivation make_activation(uint32_t function) {
  VELTActivation activation{};
  activation.function = static_cast<VELTActivationFunction>(function);
  activation.alpha = 1;
  if (function == VELTActivationFunctionScaledTanh || function == VELTActivationFunctionSoftplus) activation.beta = 1;
  if (function == VELTActivationFunctionGELUApproxTanh) {
    activation.alpha = 0.79788458f;              // sqrt(2 / pi)
    activation.beta = 0.044715f;
  }
  return activation;
}

inline rnn_cell make_rnn_cell(const rnn_params& params) {
  return {.state_activation = make_activation(params.activation)};
}

inline gru_cell make_gru_cell(const gru_params& params) {
  return {.state_activation = make_activation(params.layer.activation),
          .gate_activation = make_activation(params.recurrent_activation)};
}

inline lstm_cell make_lstm_cell(const lstm_params& params) {
  const VELTActivation gate = make_activation(params.recurrent_activation);
  const VELTActivation candidate = make_activation(params.cell_activation);
  return {.gate_order = {.input = 0, .forget = 1, .output = 2, .candidate = 3},  // as in the weights of models
          .gate_activations = {gate, gate, gate, candidate},
          .state_activation = make_activation(params.layer.activation),
          .clip = params.clip};
}

}  // namespace velt
