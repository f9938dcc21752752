// Computes gradients of weights and biases for all steps at once, and stores gradients.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// Stores some elements of a gradient. For integer types, values are truncated and wrap around, and scale and bias are
// ignored.
void store_gradient(const VELTNDArrayDescriptor& out, size_t offset, const float* row, size_t n, bool accumulate);

// Rows of values that were multiplied by weights. The stride is in floats.
struct source_rows {
  const float* data;
  size_t stride;
};

// Stores the gradient of one gate's weights: the sum of delta * source over all rows. `deltas` has a row of units for
// each sequence of each step, at a distance of `gates_stride`. `buffer` has space for a weight matrix.
int store_weight_gradient(const lstm_call& call, const lstm_matrix& out, const float* deltas,
                          const source_rows& sources, float* buffer);
void store_bias_gradient(const lstm_call& call, const VELTNDArrayDescriptor& bias, lstm_sublayer sublayer,
                         const float* deltas, float* buffer);

}  // namespace velt
