/* Tensors quantized and dequantized. The layers are not built yet: every function refuses, and the records get their
   fields with them. */
#ifndef VELT_QUANTIZATION_H
#define VELT_QUANTIZATION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct quantization_layer_parameters quantization_layer_parameters;

VELT_API int VELTDirectApplyQuantizer(const quantization_layer_parameters* layer, const filter_parameters* parameters,
                                      size_t batch_size, size_t input_stride, size_t output_stride);

#ifdef __cplusplus
}
#endif
#endif
