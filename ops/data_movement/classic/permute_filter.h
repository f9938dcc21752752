// The permute layer. It is implemented by a copy filter, so it belongs to `copysum_family`.
#pragma once

#include "ops/data_movement/classic/copy_filter.h"

#include <velt/tensors.h>

namespace velt {

// Creates a permute layer. Logs an error and returns null if the parameters are invalid.
copysum_filter* permute_filter_create(const permute_layer_parameters* layer, const filter_parameters* parameters);

}  // namespace velt
