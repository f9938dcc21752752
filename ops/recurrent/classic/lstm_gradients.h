// Gradients of weights, biases and inputs, which are formed for all steps at once.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// Some elements of a gradient. Integers are cut off and wrap, without scale and bias.
void write_gradient(const VELTNDArrayDescriptor& to, size_t offset, const float* row, size_t n, bool adds);

// Rows of floats that weights have met, `stride` apart.
struct met_rows {
  const float* data;
  size_t stride;
};

// Writes the gradient of one gate's weights: the sum over all rows of delta times source. `deltas` has a row of units
// for each row of each step, in the order of steps, `gates_row` apart. `memory` has room for a matrix.
int write_weight_gradient(const lstm_run& run, const lstm_matrix& to, const float* deltas, const met_rows& sources,
                          float* memory);
void write_bias_gradient(const lstm_run& run, const VELTNDArrayDescriptor& bias, lstm_place place, const float* deltas,
                         float* memory);

}  // namespace velt
