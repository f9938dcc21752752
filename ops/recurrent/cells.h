// The cells of recurrent layers: what becomes of the sums of a step. `update` forms the new cell state, where there is
// one, and then `finish` the new state. A layer may look on: an LSTM shows it each gate's sums and values, and what the
// state's activation makes of the cell.
#pragma once

#include "kernels/activation/activation.h"

#include <algorithm>

namespace velt {

// Some units of one sequence. Each gate's sum of what input and last state gave stands `pitch` floats behind the one
// before; a cell that needs both parts of a sum finds the state's in `apart`.
struct cell_row {
  size_t n, pitch;
  float *sums, *apart;
  float *h, *c;                                  // the last states, and then the new ones
  size_t step = 0, sequence = 0, unit = 0;       // where they are
};

// A layer that keeps nothing of what cells compute on their way.
struct forgetful { void keep(const cell_row&, size_t, const float*) const {} };

inline void activate(float* x, size_t n, const VELTActivation& activation) {
  apply_bias_and_activation(VELTDataTypeFloat32, x, x, activation, n, 0);
}

struct rnn_cell {
  static constexpr size_t gates = 1, apart = gates;      // the gate whose parts stay apart; none
  VELTActivation state;

  void update(const cell_row&, const auto&) const {}
  void finish(const cell_row& row, const auto&) const {
    std::copy_n(row.sums, row.n, row.h);         // an identity leaves its destination as it is
    activate(row.h, row.n, state);
  }
};

struct gru_cell {                                // reset, candidate, update
  static constexpr size_t gates = 3, apart = 1;
  VELTActivation state, gate;

  void update(const cell_row&, const auto&) const {}
  void finish(const cell_row& row, const auto&) const {
    float *const reset = row.sums, *const candidate = reset + row.pitch, *const update = candidate + row.pitch;
    activate(reset, row.n, gate);
    activate(update, row.n, gate);
    for (size_t i = 0; i < row.n; ++i) candidate[i] = reset[i] * row.apart[i] + candidate[i];
    activate(candidate, row.n, state);
    for (size_t i = 0; i < row.n; ++i) row.h[i] = update[i] * row.h[i] + (1 - update[i]) * candidate[i];
  }
};

struct lstm_cell {
  static constexpr size_t gates = 4, apart = gates;
  struct { size_t input, forget, output, candidate; } at;       // the order of the gates
  VELTActivation functions[gates] = {}, state = {};
  float clip = 0;                                // of the cell; 0: none

  void update(const cell_row& row, const auto& layer) const {
    for (const size_t g : {at.input, at.forget, at.candidate}) open(g, row, layer);
    const float *const input = row.sums + at.input * row.pitch, *const forget = row.sums + at.forget * row.pitch,
                *const candidate = row.sums + at.candidate * row.pitch;
    for (size_t i = 0; i < row.n; ++i) row.c[i] = input[i] * candidate[i] + forget[i] * row.c[i];
    if (clip != 0)
      for (size_t i = 0; i < row.n; ++i) row.c[i] = std::clamp(row.c[i], -clip, clip);
  }
  void finish(const cell_row& row, const auto& layer) const {
    open(at.output, row, layer);
    std::copy_n(row.c, row.n, row.h);
    activate(row.h, row.n, state);
    layer.keep(row, 2 * gates, row.h);
    const float* const output = row.sums + at.output * row.pitch;
    for (size_t i = 0; i < row.n; ++i) row.h[i] *= output[i];
  }

 private:
  void open(size_t gate, const cell_row& row, const auto& layer) const {
    float* const sums = row.sums + gate * row.pitch;
    layer.keep(row, 2 * gate, sums);
    activate(sums, row.n, functions[gate]);
    layer.keep(row, 2 * gate + 1, sums);
  }
};

}  // namespace velt
