// The cells of recurrent layers. A cell computes the new states of a step from the weighted sums of its gates:
// `update_cell_state` first computes the cell state, if there is one, and `update_hidden_state` then computes the
// hidden state. An LSTM cell passes intermediate values to the layer, which can cache them in numbered slots: the
// values of each gate before and after its activation, and the activated cell state.
#pragma once

#include "kernels/activation/activation.h"

#include <algorithm>

namespace velt {

// The arguments of a cell: some units of one sequence at one step. `sums` has a row for each gate, `gate_stride` floats
// apart, with the sum of its input and recurrent parts. If the cell needs both parts of a gate separately, `sums` only
// has the recurrent part, and `input_sums` the input part.
//
// Cells are elementwise, except for activations like softmax, which layers of graphs can't have. So a row may also hold
// the units of several sequences, in any order.
struct cell_row {
  size_t unit_count, gate_stride;
  float *sums, *input_sums;
  float *h, *c;                                  // hold the previous states, and receive the new ones
  size_t step = 0, sequence = 0, first_unit = 0;  // position in the layer

  float* gate_sums(size_t gate) const { return sums + gate * gate_stride; }
};

// The slots in which layers can cache the values of an LSTM cell.
constexpr size_t gate_sum_slot(size_t gate) { return 2 * gate; }
constexpr size_t activated_gate_slot(size_t gate) { return 2 * gate + 1; }

// A layer that doesn't cache intermediate values, for cells that are computed without a `time_loop`.
struct without_cache { void cache_values(const cell_row&, size_t, const float*) const {} };

inline void activate(float* x, size_t n, const VELTActivation& activation) {
  apply_bias_and_activation(x, activation, n);
}

struct rnn_cell {
  // The index of a gate whose input and recurrent parts aren't added, or `gates` if there is none.
  static constexpr size_t gates = 1, separate_sum_gate = gates;
  VELTActivation state_activation;

  void update_cell_state(const cell_row&, const auto&) const {}
  void update_hidden_state(const cell_row& row, const auto&) const {
    std::copy_n(row.sums, row.unit_count, row.h);  // the identity activation doesn't write its output
    activate(row.h, row.unit_count, state_activation);
  }
};

struct gru_cell {
  enum : size_t { reset_gate, candidate_gate, update_gate };   // their order in `sums`
  static constexpr size_t gates = 3, separate_sum_gate = candidate_gate;
  VELTActivation state_activation, gate_activation;

  void update_cell_state(const cell_row&, const auto&) const {}
  void update_hidden_state(const cell_row& row, const auto&) const {
    float* const reset = row.gate_sums(reset_gate);
    float* const candidate = row.gate_sums(candidate_gate);
    float* const update = row.gate_sums(update_gate);
    activate(reset, row.unit_count, gate_activation);
    activate(update, row.unit_count, gate_activation);
    for (size_t i = 0; i < row.unit_count; ++i) candidate[i] = reset[i] * candidate[i] + row.input_sums[i];
    activate(candidate, row.unit_count, state_activation);
    for (size_t i = 0; i < row.unit_count; ++i) row.h[i] = update[i] * row.h[i] + (1 - update[i]) * candidate[i];
  }
};

struct lstm_cell {
  static constexpr size_t gates = 4, separate_sum_gate = gates;
  static constexpr size_t activated_cell_slot = gate_sum_slot(gates);   // follows the slots of the gates
  struct { size_t input, forget, output, candidate; } gate_order;  // order of the gates in `sums`
  VELTActivation gate_activations[gates] = {}, state_activation = {};
  float clip = 0;                                // limit for the absolute value of the cell state; 0: no limit

  void update_cell_state(const cell_row& row, const auto& layer) const {
    for (const size_t gate : {gate_order.input, gate_order.forget, gate_order.candidate})
      activate_gate(gate, row, layer);
    const float* const input = row.gate_sums(gate_order.input);
    const float* const forget = row.gate_sums(gate_order.forget);
    const float* const candidate = row.gate_sums(gate_order.candidate);
    for (size_t i = 0; i < row.unit_count; ++i) row.c[i] = input[i] * candidate[i] + forget[i] * row.c[i];
    if (clip == 0) return;
    for (size_t i = 0; i < row.unit_count; ++i) row.c[i] = std::clamp(row.c[i], -clip, clip);
  }
  void update_hidden_state(const cell_row& row, const auto& layer) const {
    activate_gate(gate_order.output, row, layer);
    std::copy_n(row.c, row.unit_count, row.h);
    activate(row.h, row.unit_count, state_activation);
    layer.cache_values(row, activated_cell_slot, row.h);
    const float* const output = row.gate_sums(gate_order.output);
    for (size_t i = 0; i < row.unit_count; ++i) row.h[i] *= output[i];
  }

 private:
  void activate_gate(size_t gate, const cell_row& row, const auto& layer) const {
    float* const values = row.gate_sums(gate);
    layer.cache_values(row, gate_sum_slot(gate), values);
    activate(values, row.unit_count, gate_activations[gate]);
    layer.cache_values(row, activated_gate_slot(gate), values);
  }
};

}  // namespace velt
