// Computes the gradients of LSTM weights and biases, for all steps at once.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// Stores `count` elements of a gradient from element `offset` on, or adds them to it. If the gradient has no data, does
// nothing. Integer types are truncated and wrap around. The scale and bias of the descriptor are ignored.
enum class gradient_update : uint8_t { overwrite, accumulate };
void store_gradient(const VELTNDArrayDescriptor& gradient, size_t offset, const float* values, size_t count,
                    gradient_update update = gradient_update::overwrite);

// The values by which the forward pass multiplied some weights, with a row for each sequence of each step. `stride` is
// the distance between rows in floats.
struct input_rows {
  const float* data;
  size_t stride;
};

// Stores the gradient of a gate's weights: the sum of delta * input over all rows. `deltas` has a row of units for each
// sequence of each step. The rows are `gates_stride` floats apart. `buffer` must have the size of a weight matrix.
// Returns 0, or -1 if a matrix product fails.
int store_weight_gradient(const lstm_call& call, const lstm_matrix& weight_gradient, const float* deltas,
                          const input_rows& inputs, float* buffer);
void store_bias_gradient(const lstm_call& call, const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer,
                         const float* deltas, float* buffer);

}  // namespace velt
