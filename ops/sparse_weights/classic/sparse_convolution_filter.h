// A convolution layer with encoded sparse weights.
#pragma once

#include "foundation/filter.h"
#include "kernels/sparse_weights/convolution_weights.h"

#include <velt/convolution.h>

namespace velt {

// The weights are decoded when the filter is created. Calls don't modify the filter, so several threads can use it at
// the same time.
struct sparse_convolution_filter : filter_record {
  conv_layer_parameters layer;               // with all strides set; the bias may be a copy
  filter_parameters parameters;
  const convolution_encoding* encoding;      // null if the encoded weights are invalid or don't fit the layer: then
                                             // every call fails
  sparse_weight_list weights;
};

extern const filter_family sparse_convolution_family;

// Logs an error and returns null if the layer is invalid or memory is exhausted.
sparse_convolution_filter* sparse_convolution_filter_create(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters);

}  // namespace velt
