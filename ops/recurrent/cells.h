// The cells of recurrent layers: they compute new states from the sums of a step. `update_cell` computes the new cell
// state, if the cell has one, and then `update_state` the new hidden state. LSTM cells pass intermediate values to the
// layer, which can cache them: the sums and values of each gate, and the activated cell state.
#pragma once

#include "kernels/activation/activation.h"

#include <algorithm>

namespace velt {

// Some units of one sequence at one step. `sums` has a sum of input and recurrent parts for each gate, at a distance of
// `gate_stride` floats. If a cell needs both parts separately, `recurrent_sums` has the recurrent one.
struct cell_row {
  size_t n, gate_stride;
  float *sums, *recurrent_sums;
  float *h, *c;                                  // the previous states, which are replaced by the new ones
  size_t step = 0, sequence = 0, unit = 0;       // position in the layer
};

// Base of layers that don't cache intermediate values.
struct without_cache { void cache_values(const cell_row&, size_t, const float*) const {} };

inline void activate(float* x, size_t n, const VELTActivation& activation) {
  apply_bias_and_activation(VELTDataTypeFloat32, x, x, activation, n, 0);
}

struct rnn_cell {
  static constexpr size_t gates = 1, separate_gate = gates;  // index of a gate whose parts are not added; `gates` for
                                                             // none
  VELTActivation state_activation;

  void update_cell(const cell_row&, const auto&) const {}
  void update_state(const cell_row& row, const auto&) const {
    std::copy_n(row.sums, row.n, row.h);         // the identity activation doesn't write its output
    activate(row.h, row.n, state_activation);
  }
};

struct gru_cell {                                // the order of gates is reset, candidate, update
  static constexpr size_t gates = 3, separate_gate = 1;
  VELTActivation state_activation, gate_activation;

  void update_cell(const cell_row&, const auto&) const {}
  void update_state(const cell_row& row, const auto&) const {
    float *const reset = row.sums, *const candidate = reset + row.gate_stride,
                 *const update = candidate + row.gate_stride;
    activate(reset, row.n, gate_activation);
    activate(update, row.n, gate_activation);
    for (size_t i = 0; i < row.n; ++i) candidate[i] = reset[i] * row.recurrent_sums[i] + candidate[i];
    activate(candidate, row.n, state_activation);
    for (size_t i = 0; i < row.n; ++i) row.h[i] = update[i] * row.h[i] + (1 - update[i]) * candidate[i];
  }
};

struct lstm_cell {
  static constexpr size_t gates = 4, separate_gate = gates;
  struct { size_t input, forget, output, candidate; } gate_order;  // index of each gate
  VELTActivation gate_activations[gates] = {}, state_activation = {};
  float clip = 0;                                // limit for the absolute value of the cell state; 0 for none

  void update_cell(const cell_row& row, const auto& layer) const {
    for (const size_t gate : {gate_order.input, gate_order.forget, gate_order.candidate})
      activate_gate(gate, row, layer);
    const float *const input = row.sums + gate_order.input * row.gate_stride,
                       *const forget = row.sums + gate_order.forget * row.gate_stride,
                       *const candidate = row.sums + gate_order.candidate * row.gate_stride;
    for (size_t i = 0; i < row.n; ++i) row.c[i] = input[i] * candidate[i] + forget[i] * row.c[i];
    if (clip != 0)
      for (size_t i = 0; i < row.n; ++i) row.c[i] = std::clamp(row.c[i], -clip, clip);
  }
  void update_state(const cell_row& row, const auto& layer) const {
    activate_gate(gate_order.output, row, layer);
    std::copy_n(row.c, row.n, row.h);
    activate(row.h, row.n, state_activation);
    layer.cache_values(row, 2 * gates, row.h);
    const float* const output = row.sums + gate_order.output * row.gate_stride;
    for (size_t i = 0; i < row.n; ++i) row.h[i] *= output[i];
  }

 private:
  void activate_gate(size_t gate, const cell_row& row, const auto& layer) const {
    float* const sums = row.sums + gate * row.gate_stride;
    layer.cache_values(row, 2 * gate, sums);
    activate(sums, row.n, gate_activations[gate]);
    layer.cache_values(row, 2 * gate + 1, sums);
  }
};

}  // namespace velt
