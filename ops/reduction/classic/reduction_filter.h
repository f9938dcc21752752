// The classic reduction layer.
#pragma once

#include "foundation/filter.h"
#include "kernels/reduction/reduction.h"

#include <velt/reduction.h>

namespace velt {

// Calls change nothing here, so one filter may run on many threads.
struct reduction_filter : filter_record {
  reduction work;                  // the layer's tensors; those of a call take their places
  filter_parameters parameters;
};

extern const filter_family reduction_family;

// Null, with a message, for a layer that is not sound.
reduction_filter* reduction_filter_create(const reduction_layer_parameters& layer, const filter_parameters* parameters);
void reduction_filter_destroy(reduction_filter* filter);   // null is ignored

// 0; negative, with a message and nothing written.
int reduction_filter_apply_batch(const reduction_filter& filter, const filter_call& call);
int reduction_filter_apply_backward_batch(const reduction_filter& filter, const filter_call& call,
                                          const filter_gradients& gradients);
int reduction_direct_apply(const reduction_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
