// The forward and backward pass of a classic LSTM.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// Executes the forward pass, and stores intermediate values in `training_cache` unless it is null.
// lstm_training_cache_capacity returns the capacity that it needs, in bytes. Returns 0, or -1 after logging an error.
int lstm_direct_apply_training_caching(const lstm_layer_parameters& layer, const filter_parameters* parameters,
                                       void* training_cache, size_t capacity);

// Executes the backward pass. If `training_cache` is null, the forward pass is repeated first. Returns 0, or -1 after
// logging an error; invalid arguments are found before any gradient is written. Only the gradient of the input can be
// accumulated, all others are overwritten.
int lstm_direct_apply_backward(const lstm_layer_parameters& layer, const lstm_layer_parameters& layer_delta,
                               const filter_parameters* parameters, void* training_cache, size_t capacity);

}  // namespace velt
