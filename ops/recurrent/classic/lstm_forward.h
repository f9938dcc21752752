#pragma once

#include "ops/recurrent/classic/lstm_layer.h"

namespace velt {

// 0, or -1 after a message. `training_cache` may be null; what it needs of `capacity`, lstm_training_cache_capacity
// says.
int lstm_direct_apply_training_caching(const lstm_layer_parameters& layer, const filter_parameters* parameters,
                                       void* training_cache, size_t capacity);

}  // namespace velt
