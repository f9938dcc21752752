// What callers of a classic LSTM ask for.
#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// 0, or -1 after a message. `training_cache` may be null; what it needs of `capacity`, lstm_training_cache_capacity
// says.
int lstm_direct_apply_training_caching(const lstm_layer_parameters& layer, const filter_parameters* parameters,
                                       void* training_cache, size_t capacity);

// The same, or what the forward pass answers where it has to be computed again. Gradients are written only when
// everything is known to fit. An input's gradient may be added to what is there, all others begin at 0.
int lstm_direct_apply_backward(const lstm_layer_parameters& layer, const lstm_layer_parameters& layer_delta,
                               const filter_parameters* parameters, void* training_cache, size_t capacity);

}  // namespace velt
