// Convolution layers of the C interface whose weights are sparse, and stored in an encoded form.
#pragma once

#include "foundation/filter.h"
#include "kernels/sparse_weights/convolution_weights.h"

#include <velt/convolution.h>

namespace velt {

// A convolution layer with sparse weights, which are decoded when the layer is created. Calls don't modify the layer,
// so several threads can use it.
struct sparse_convolution_filter : filter_record {
  conv_layer_parameters layer;               // the strides of images and bias are set; the bias may be a copy
  filter_parameters parameters;
  // Describes how the weights are encoded. Null if the encoded weights are invalid or don't match the layer. In this
  // case, all calls of the layer fail.
  const convolution_encoding* encoding;
  sparse_weight_list weights;
};

extern const filter_functions sparse_convolution_family;

// Creates a convolution layer with sparse weights. Logs an error and returns null if the layer is invalid or an
// allocation fails.
sparse_convolution_filter* sparse_convolution_filter_create(const conv_layer_parameters& layer,
                                                            const filter_parameters* parameters);

}  // namespace velt
