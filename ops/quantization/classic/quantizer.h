// The quantization layer of the C interface, which runs without a graph.
#pragma once

#include "foundation/filter_text.h"

#include <velt/quantization.h>

namespace velt {

// Quantizes or dequantizes a batch. Returns 0 on success, and -1 after logging an error. With `validate_only`, only
// checks the arguments, except the sizes and types of scales and biases. In this case, the arguments needn't have data
// yet.
int quantization_filter_apply(const quantization_layer_parameters* layer, size_t batch_size, size_t input_stride,
                              size_t output_stride, bool validate_only);

// Returns a description of the layer for log messages: "-I 3 4 -O 3 4 -scale -SD fp32 -axis 1 -quantize ".
details_text quantization_summary(const quantization_layer_parameters& layer);

}  // namespace velt
