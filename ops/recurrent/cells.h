// The cells of recurrent layers: what becomes of the sums of a step.
#pragma once

#include "kernels/activation/activation.h"

#include <algorithm>

namespace velt {

struct cell_activations { VELTActivation state, gate, candidate; };

// Some units of one sequence. Each gate's sum of what input and last state gave stands `pitch` floats behind the one
// before; a cell that needs both parts of a sum finds the state's in `apart`.
struct cell_row {
  size_t n, pitch;
  float *sums, *apart;
  float *h, *c;                                  // the last states, and then the new ones
};

inline void activate(float* x, size_t n, const VELTActivation& activation) {
  apply_bias_and_activation(VELTDataTypeFloat32, x, x, activation, n, 0);
}

struct rnn_cell {
  static constexpr size_t gates = 1, apart = gates;      // the gate whose parts stay apart; none
  cell_activations functions;
  void operator()(const cell_row& row) const {
    std::copy_n(row.sums, row.n, row.h);         // an identity leaves its destination as it is
    activate(row.h, row.n, functions.state);
  }
};

struct gru_cell {                                // reset, candidate, update
  static constexpr size_t gates = 3, apart = 1;
  cell_activations functions;
  void operator()(const cell_row& row) const {
    float *const reset = row.sums, *const candidate = reset + row.pitch, *const update = candidate + row.pitch;
    activate(reset, row.n, functions.gate);
    activate(update, row.n, functions.gate);
    for (size_t i = 0; i < row.n; ++i) candidate[i] = reset[i] * row.apart[i] + candidate[i];
    activate(candidate, row.n, functions.state);
    for (size_t i = 0; i < row.n; ++i) row.h[i] = update[i] * row.h[i] + (1 - update[i]) * candidate[i];
  }
};

struct lstm_cell {                               // input, forget, output, candidate
  static constexpr size_t gates = 4, apart = gates;
  cell_activations functions;
  float clip;
  void operator()(const cell_row& row) const {
    float *const input = row.sums, *const forget = input + row.pitch, *const output = forget + row.pitch,
                 *const candidate = output + row.pitch;
    for (float* const gate : {input, forget, output}) activate(gate, row.n, functions.gate);
    activate(candidate, row.n, functions.candidate);
    for (size_t i = 0; i < row.n; ++i) row.c[i] = input[i] * candidate[i] + forget[i] * row.c[i];
    if (clip != 0)
      for (size_t i = 0; i < row.n; ++i) row.c[i] = std::clamp(row.c[i], -clip, clip);
    std::copy_n(row.c, row.n, row.h);
    activate(row.h, row.n, functions.state);
    for (size_t i = 0; i < row.n; ++i) row.h[i] *= output[i];
  }
};

}  // namespace velt
