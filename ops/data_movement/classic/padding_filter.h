// The padding layer of the C interface, which adds a border to tensors of up to four dimensions.
#pragma once

#include "foundation/filter.h"
#include "ops/data_movement/pad/records.h"

#include <velt/tensors.h>

namespace velt {

// The data of a padding layer of the C interface. `params` lists dimensions in the order of the layer's descriptors.
struct padding_filter : filter_record {
  velt_graph_pad_params params;
  filter_parameters parameters;
};
static_assert(sizeof(padding_filter) == 8 + sizeof(velt_graph_pad_params) + sizeof(filter_parameters));

extern const filter_functions padding_family;

// Creates a padding layer. Logs an error and returns null if the parameters are invalid.
padding_filter* padding_filter_create(const padding_layer_parameters* layer, const filter_parameters* parameters);

}  // namespace velt
