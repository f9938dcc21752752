// The permute layer is a copy filter: its calls, gradient and end are those of `copysum_family`.
#pragma once

#include "ops/data_movement/classic/copy_filter.h"

#include <velt/tensors.h>

namespace velt {

// Null, with a message, for a description that is not sound.
copysum_filter* permute_filter_create(const permute_layer_parameters* layer, const filter_parameters* parameters);

}  // namespace velt
