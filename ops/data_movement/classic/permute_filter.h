// The permute layer of the C interface, which permutes the dimensions of a tensor. It is implemented by a copy filter,
// and shares its table of functions.
#pragma once

#include "ops/data_movement/classic/copy_filter.h"

#include <velt/tensors.h>

namespace velt {

// Creates a permute layer. Logs an error and returns null if the parameters are invalid.
copysum_filter* permute_filter_create(const permute_layer_parameters* layer, const filter_parameters* parameters);

}  // namespace velt
