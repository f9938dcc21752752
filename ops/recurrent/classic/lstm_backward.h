#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// 0; -1 after a message, or what the forward pass answers where it has to be computed again. Gradients are written only
// when everything is known to fit. An input's gradient may be added to what is there, all others begin at 0.
int lstm_direct_apply_backward(const lstm_layer_parameters& layer, const lstm_layer_parameters& layer_delta,
                               const filter_parameters* parameters, void* training_cache, size_t capacity);

}  // namespace velt
