/* Two layers as one filter: a convolution, a fully connected layer or arithmetic, and normalization of its output; or a
   convolution or a fully connected layer whose output is quantized. */
#ifndef VELT_FUSED_H
#define VELT_FUSED_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t fused_layer_kind;
enum {
  VELTConvolution = 0,
  VELTFullyConnected = 1,
  VELTBatchNorm = 2,
  VELTInstanceNorm = 3,
  VELTLayerNorm = 4,
  VELTGroupNorm = 5,
  VELTTransposedConvolution = 6,
  VELTQuantization = 7,
  VELTArithmetic = 8
};

/* Takes two kinds and two records of layer parameters. The output of the first layer must look like the input of the
   second one. Null, with a message, for layers that cannot be fused. */
VELT_API VELTFilter VELTFilterCreateFusedLayer(uint64_t number_of_fused_filters, const fused_layer_kind* filter_type,
                                               const void** layer_params, const filter_parameters* filter_params);

/* The calls with several inputs are for arithmetic. `training` keeps what the backward call needs. */
VELT_API int VELTFusedFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                       void* out, size_t out_stride, bool training);
VELT_API int VELTFusedFilterApplyMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                 const void** in, const size_t* in_stride, void* out, size_t out_stride,
                                                 bool training);

/* `delta_parameters` are the gradients of weights, bias, beta and gamma; for arithmetic only those of beta and gamma.
   All parameters that the layers have must be there. */
VELT_API int VELTFusedFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                               VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* out,
                                               size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                               size_t out_delta_stride, VELTNDArrayDescriptor** delta_parameters);
VELT_API int VELTFusedFilterApplyBackwardMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                         const void** in, const size_t* in_stride,
                                                         VELTNDArrayDescriptor** in_delta,
                                                         const size_t* in_delta_stride, const void* out,
                                                         size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                                         size_t out_delta_stride,
                                                         VELTNDArrayDescriptor** delta_parameters);

#ifdef __cplusplus
}
#endif
#endif
