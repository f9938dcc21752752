// The reduction layer of the C interface. It computes sums, maxima and other functions along some dimensions, and their
// gradients.
#pragma once

#include "foundation/filter.h"
#include "kernels/reduction/reduction.h"

#include <velt/reduction.h>

namespace velt {

// The data of a reduction layer. Calls don't modify it, so several threads can use the same layer.
struct reduction_filter : filter_record {
  // Arguments for the function `reduce`. Only the batch and the data pointers of the input and the output are missing,
  // which each call adds to a copy.
  reduction args;
  filter_parameters parameters;
};

extern const filter_functions reduction_family;

// Creates a reduction layer. Logs an error and returns null if the parameters are invalid.
reduction_filter* reduction_filter_create(const reduction_layer_parameters& layer, const filter_parameters* parameters);
void reduction_filter_destroy(reduction_filter* filter);   // does nothing if `filter` is null

// `reduction_filter_apply_batch` computes the output of a layer, `reduction_filter_apply_backward_batch` its gradients,
// and `reduction_direct_apply` an output without a layer. All return 0 on success. Otherwise they log an error, write
// nothing and return a negative value.
int reduction_filter_apply_batch(const reduction_filter& filter, const filter_call& call);
int reduction_filter_apply_backward_batch(const reduction_filter& filter, const filter_call& call,
                                          const filter_gradients& gradients);
int reduction_direct_apply(const reduction_layer_parameters& layer, const filter_parameters* parameters);

}  // namespace velt
