// The permute layer. It is a copy filter, so `copysum_family` has its functions.
#pragma once

#include "ops/data_movement/classic/copy_filter.h"

#include <velt/tensors.h>

namespace velt {

// Returns null after logging an error for invalid parameters.
copysum_filter* permute_filter_create(const permute_layer_parameters* layer, const filter_parameters* parameters);

}  // namespace velt
