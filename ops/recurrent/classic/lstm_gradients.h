// Gradients of weights, biases and inputs, which are formed for all steps at once.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// Types that gradients of sequences, states and biases may have.
bool is_gradient_type(VELTDataType type);

// Some elements of a gradient. Integers are cut off and wrap, without scale and bias.
void write_gradient(const VELTNDArrayDescriptor& to, size_t offset, const float* row, size_t n, bool adds);

// What a direction of a layer knows after its steps: a row for each row of each step, in the order of steps.
struct lstm_deltas {
  const float* gates;                            // of the sums of all gates, `row` apart
  size_t column;                                 // from one row to the next one
};

// Rows of floats that weights have met, `stride` apart.
struct met_rows {
  const float* data;
  size_t stride;
};

// Writes the gradient of one gate's weights: the sum over all rows of delta times source. `memory` has room for a
// matrix.
int write_weight_gradient(const lstm_run& run, const lstm_matrix& to, const lstm_deltas& deltas, size_t gate,
                          const met_rows& sources, float* memory);
void write_bias_gradient(const lstm_run& run, const VELTNDArrayDescriptor& bias, lstm_place place,
                         const lstm_deltas& deltas, size_t gate, float* memory);

}  // namespace velt
