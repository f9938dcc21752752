// The classic quantizer, and codes decoded without any description of a tensor.
#pragma once

#include "foundation/filter_text.h"

#include <velt/quantization.h>

namespace velt {

// 0; -1 after a message. With `validate_only` nothing is computed, data may be missing, and the lengths and types of
// scale and bias are not looked at.
int quantization_filter_apply(const quantization_layer_parameters* layer, size_t batch_size, size_t input_stride,
                              size_t output_stride, bool validate_only);

// For dumps: "-I 3 4 -O 3 4 -scale -SD fp32 -axis 1 -quantize ".
details_text quantization_summary(const quantization_layer_parameters& layer);

}  // namespace velt
