/* Pooling over windows of images. The layers are not built yet: every function refuses, and the records get their
   fields with them. */
#ifndef VELT_POOLING_H
#define VELT_POOLING_H

#include <velt/convolution.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct pooling_layer_parameters pooling_layer_parameters;
typedef struct legacy_pooling_parameters legacy_pooling_parameters;

VELT_API VELTFilter VELTFilterCreateLayerPooling(const pooling_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* Besides VELTFilterApplyBatch, these write or read the place of each maximum. `indices` may be null. Without a type
   the places are of 64 bits, unsigned. */
VELT_API int VELTPoolingFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                         void* out, size_t out_stride, void* indices, size_t indices_stride);
VELT_API int VELTPoolingFilterApplyBatchEx(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                           void* out, size_t out_stride, VELTDataType indices_data_type, void* indices,
                                           size_t indices_stride);
VELT_API int VELTPoolingFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                                 const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                                 const void* out, size_t out_stride,
                                                 const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                 const VELTNDArrayDescriptor* bias_delta, const void* indices,
                                                 size_t indices_stride);
VELT_API int VELTPoolingFilterApplyBackwardBatchEx(VELTFilter filter, size_t batch_size, const void* in,
                                                   size_t in_stride, const VELTNDArrayDescriptor* in_delta,
                                                   size_t in_delta_stride, const void* out, size_t out_stride,
                                                   const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                   const VELTNDArrayDescriptor* bias_delta,
                                                   VELTDataType indices_data_type, const void* indices,
                                                   size_t indices_stride);

/* The first generation of the interface. */
VELT_API VELTFilter VELTFilterCreatePoolingLayer(const image_stack_descriptor* in, const image_stack_descriptor* out,
                                                 const legacy_pooling_parameters* layer,
                                                 const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
