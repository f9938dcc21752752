/* Two layers fused into one: a convolution, a fully connected or an arithmetic layer with a normalization after it, or
   a convolution or a fully connected layer whose output is quantized. */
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

/* Creates a layer from two layers (number_of_fused_filters is 2). `filter_type` has their kinds, and `layer_params`
   points to their parameter structs, such as conv_layer_parameters and quantization_layer_parameters. The output
   descriptor of the first layer must match the input descriptor of the second. If the layers can't be fused, logs an
   error and returns null. */
VELT_API VELTFilter VELTFilterCreateFusedLayer(uint64_t number_of_fused_filters, const fused_layer_kind* filter_type,
                                               const void** layer_params, const filter_parameters* filter_params);

/* Apply the layer to a batch. If it begins with an arithmetic layer, use the MultiInput function, which takes an array
   of inputs. With `training`, the layer keeps the intermediate results that the backward call reads. */
VELT_API int VELTFusedFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                       void* out, size_t out_stride, bool training);
VELT_API int VELTFusedFilterApplyMultiInputBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                 const void** in, const size_t* in_stride, void* out, size_t out_stride,
                                                 bool training);

/* Compute gradients. `delta_parameters` is an array with the gradient descriptors of weights, bias, beta and gamma, in
   this order; for an arithmetic layer it has only beta and gamma. An entry may be null only if the layers don't have
   this parameter. Layers with quantized output have no gradients. */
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
