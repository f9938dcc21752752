// The forward and the backward pass of an LSTM of the C interface, which runs without a graph.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// Executes the forward pass of an LSTM. If `training_cache` isn't null, stores the intermediate values there.
// `capacity` is in bytes, and must be at least `lstm_training_cache_capacity`. Returns 0, or -1 after logging an error.
int lstm_direct_apply_training_caching(const lstm_layer_parameters& layer, const filter_parameters* parameters,
                                       void* training_cache, size_t capacity);

// Executes the backward pass of an LSTM. If `training_cache` is null, repeats the forward pass first. The gradient of
// the input can be added to old values; all other gradients overwrite them. Returns 0, or -1 after logging an error.
// Invalid arguments are detected before any gradient is written.
int lstm_direct_apply_backward(const lstm_layer_parameters& layer, const lstm_layer_parameters& layer_delta,
                               const filter_parameters* parameters, void* training_cache, size_t capacity);

}  // namespace velt
