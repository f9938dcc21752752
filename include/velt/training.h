/* Losses, optimizers, and what keeps gradients in bounds. The layers are not built yet: every function refuses, and
   the records get their fields with them. */
#ifndef VELT_TRAINING_H
#define VELT_TRAINING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct loss_layer_parameters loss_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerLoss(const loss_layer_parameters* layer, const filter_parameters* parameters);

/* The loss of a batch, and its gradient in the same pass unless `in_delta` is null. */
VELT_API int VELTLossFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                      const void* labels, size_t labels_stride, const void* weights,
                                      size_t weights_size, void* out, const VELTNDArrayDescriptor* in_delta,
                                      size_t in_delta_stride);
VELT_API int VELTLossFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                              const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                              const void* labels, size_t labels_stride, const void* weights,
                                              size_t weights_size, const VELTNDArrayDescriptor* out_delta,
                                              size_t out_delta_stride);

/* One step: updates parameters and accumulators in place. The function decides which record `fields` points to. */
VELT_API int VELTOptimizerStep(uint32_t function, const void* fields, size_t number_of_parameters,
                               VELTNDArrayDescriptor** parameters, const VELTNDArrayDescriptor** gradients,
                               VELTNDArrayDescriptor** accumulators);

VELT_API int VELTClipByValue(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, float min_value,
                             float max_value);
VELT_API int VELTClipByNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, uint32_t axis_flags,
                            float max_norm);
/* A global norm of 0 is computed from the tensors. */
VELT_API int VELTClipByGlobalNorm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count,
                                  float max_norm, float global_norm);
VELT_API int VELTComputeNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, int norm_type,
                             uint32_t axis_flags);
VELT_API int VELTComputeNormBackward(const void* in, const VELTNDArrayDescriptor* in_delta, const void* out,
                                     const VELTNDArrayDescriptor* out_delta, int norm_type, uint32_t axis_flags);

#ifdef __cplusplus
}
#endif
#endif
