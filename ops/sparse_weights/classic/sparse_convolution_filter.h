// The convolution layer whose weights are a sparse block.
#pragma once

#include "foundation/filter.h"
#include "kernels/sparse_weights/convolution_weights.h"

#include <velt/convolution.h>

namespace velt {

// The block is read when the filter is made. Calls change nothing here, so one filter may run on many threads.
struct sparse_convolution_filter : filter_record {
  conv_layer_parameters layer;               // with strides filled in; the bias as the calls read it
  filter_parameters parameters;
  const convolution_encoding* encoding;      // null for a block that does not fit the layer: every call fails
  listed_weights weights;
};

extern const filter_family sparse_convolution_family;

// Null, with a message, for a layer that is not sound.
sparse_convolution_filter* sparse_convolution_filter_create(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters);

}  // namespace velt
