/* Batch, instance, layer and group normalization. The layers are not built yet: every function refuses, and the
   records get their fields with them. */
#ifndef VELT_NORMALIZATION_H
#define VELT_NORMALIZATION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct normalization_layer_parameters normalization_layer_parameters;

/* type: 2 batch, 3 instance, 4 layer, 5 group normalization */
VELT_API VELTFilter VELTFilterCreateLayerNormalization(uint32_t type, const normalization_layer_parameters* layer,
                                                       const filter_parameters* parameters);

/* A forward call with `training` keeps what the backward call reads. */
VELT_API int VELTNormalizationFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                               void* out, size_t out_stride, bool training);
VELT_API int VELTNormalizationFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size,
                                                       const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                                       const void* out, size_t out_stride,
                                                       const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                       const VELTNDArrayDescriptor* beta_delta,
                                                       const VELTNDArrayDescriptor* gamma_delta);

#ifdef __cplusplus
}
#endif
#endif
