// Sparse weights of convolutions: how they are made, and how a layer sees them.
#pragma once

#include "kernels/sparse_weights/convolution_weights.h"

#include <velt/convolution.h>

namespace velt {

sparse_layer sparse_layer_of(const conv_layer_parameters& layer);

// Turns the layer's dense weights into a block, and describes it. 0; -1 for weights that are not worth it, and after a
// message.
int convolution_sparsify(const conv_layer_parameters* layer, const sparsify_request& request);
// The same with weights given as values and their places, each an output channel, an input channel, a row and a column.
// Of the layer's weights, only the description counts.
int convolution_sparsify_sparse_coo(const conv_layer_parameters* layer, const VELTNDArrayDescriptor* indices,
                                    const VELTNDArrayDescriptor* values, const sparsify_request& request);

}  // namespace velt
