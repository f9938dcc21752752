// The classic reduction layer.
#pragma once

#include "foundation/filter.h"
#include "kernels/reduction/reduction.h"

#include <velt/reduction.h>

namespace velt {

// Calls don't modify a filter, so several threads may use it at the same time.
struct reduction_filter : filter_record {
  reduction args;                  // shapes, types and weights of the layer; each call adds its data and batch
  filter_parameters parameters;
};

extern const filter_family reduction_family;

// Logs an error and returns null if the parameters are invalid.
reduction_filter* reduction_filter_create(const reduction_layer_parameters& layer, const filter_parameters* parameters);
void reduction_filter_destroy(reduction_filter* filter);   // null is ignored

// Return 0, or log an error and return a negative value, with nothing written.
int reduction_filter_apply_batch(const reduction_filter& filter, const filter_call& call);
int reduction_filter_apply_backward_batch(const reduction_filter& filter, const filter_call& call,
                                          const filter_gradients& gradients);
int reduction_direct_apply(const reduction_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
