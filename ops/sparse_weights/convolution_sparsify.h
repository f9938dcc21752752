// Encodes sparse weights of convolution layers, of which most are 0, to save memory.
#pragma once

#include "kernels/sparse_weights/convolution_weights.h"

#include <velt/convolution.h>

namespace velt {

sparse_convolution_traits sparse_convolution_traits_of(const conv_layer_parameters& layer);

// Encodes the dense weights of a convolution layer, so that weights that are 0 take no memory. Describes the result in
// `request.out`. Returns 0 on success. Returns -1 if more than half of the weights are nonzero, or if no encoding
// supports the layer and makes its weights smaller. If an argument is invalid or memory is exhausted, logs an error and
// returns -1.
int convolution_sparsify(const conv_layer_parameters* layer, const convolution_encode_request& request);
// Like `convolution_sparsify`, but for weights in coordinate format (COO): `indices` contains the output channel, input
// channel, row and column of each value. Only the descriptor of the layer's dense weights is used, not their data.
int convolution_sparsify_sparse_coo(const conv_layer_parameters* layer, const VELTNDArrayDescriptor* indices,
                                    const VELTNDArrayDescriptor* values, const convolution_encode_request& request);

}  // namespace velt
