// Encodes the sparse weights of convolution layers.
#pragma once

#include "kernels/sparse_weights/convolution_weights.h"

#include <velt/convolution.h>

namespace velt {

sparse_convolution_traits sparse_convolution_traits_of(const conv_layer_parameters& layer);

// Encodes the dense weights of the layer, and describes the result in request.out. Returns 0, or -1 if encoding would
// not make the weights smaller, and after logging an error.
int convolution_sparsify(const conv_layer_parameters* layer, const sparsify_request& request);
// Does the same for weights in coordinate format (COO): values, and for each value the output channel, input channel,
// row and column. Reads only the descriptor of the layer's weights, not their data.
int convolution_sparsify_sparse_coo(const conv_layer_parameters* layer, const VELTNDArrayDescriptor* indices,
                                    const VELTNDArrayDescriptor* values, const sparsify_request& request);

}  // namespace velt
