/* Calls that all classic layers share. A layer is made by the creator of its family, applied to batches as often as
   wanted, and freed with VELTFilterDestroy. Strides count elements between the items of a batch.
   What a call writes must not share memory with what it reads, unless a header says that it may.
   Data that a layer's parameters point to, such as scales, tables or the weights of a reduction, stays with the caller,
   who keeps it as long as the layer lives. But convolutions and dense fully connected layers copy their weights and
   biases, unless VELTFlagsUseClientPtr is set.
   Functions answer 0 for success; a failure is negative or 1, and for most a message tells more. What is refused
   changes nothing, but a call of several steps keeps what the earlier ones wrote: other gradients, or the results of
   the first of two fused layers. */
#ifndef VELT_FILTER_H
#define VELT_FILTER_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

VELT_API int VELTFilterApply(VELTFilter filter, const void* in, void* out);
VELT_API int VELTFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                                  size_t out_stride);

/* Gradients of the loss, from that of the output (`out_delta`). `in` and `out` are the data of the forward call. Each
   layer says which gradients it has; one that is null is not computed. A gradient replaces what its descriptor points
   to, or is added to it if the flags hold VELTNDArrayFlagBackpropAccumulate. Those of weights and bias are sums over
   the batch; convolutions and normalizations refuse to add theirs to what is there.
   Where velt/functions.h says that a function's gradient needs v, it doesn't follow from a layer's results: to train a
   layer with such a function inside, make it without, and put an activation layer behind it. */
VELT_API int VELTFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                          const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                          const void* out, size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                          size_t out_delta_stride, const VELTNDArrayDescriptor* weights_delta,
                                          const VELTNDArrayDescriptor* bias_delta);

/* The same for a contraction of two tensors. */
VELT_API int VELTFilterApplyTwoInput(VELTFilter filter, const void* inA, const void* inB, void* out);
VELT_API int VELTFilterApplyTwoInputBatch(VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride,
                                          const void* inB, size_t inB_stride, void* out, size_t out_stride);
VELT_API int VELTFilterApplyBackwardTwoInputBatch(
    VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride, const VELTNDArrayDescriptor* inA_delta,
    size_t inA_delta_stride, const void* inB, size_t inB_stride, const VELTNDArrayDescriptor* inB_delta,
    size_t inB_delta_stride, const void* out, size_t out_stride, const VELTNDArrayDescriptor* out_delta,
    size_t out_delta_stride, const VELTNDArrayDescriptor* weights_delta, const VELTNDArrayDescriptor* bias_delta);

/* Null is ignored. */
VELT_API void VELTFilterDestroy(VELTFilter filter);

/* What a layer keeps between calls, such as the random state of dropout. Sizes are in bytes, 0 for layers that keep
   nothing, and all ones for null. Normalization layers differ: normalization.h tells how they take their memory. */
VELT_API size_t VELTFilterGetStateSize(VELTFilter filter);
VELT_API int VELTFilterGetState(void* state, VELTFilter filter);
VELT_API int VELTFilterSetState(VELTFilter filter, const void* state);

/* A parameter inside a layer, to be read or changed between calls. */
typedef int32_t VELTPointerTarget;
enum {
  VELTPointerTargetAlpha = 0,            /* of an activation */
  VELTPointerTargetBeta = 1,
  VELTPointerTargetDropoutRate = 100001
};
/* All zeros, after a message, where the layer has no such parameter. */
VELT_API VELTNDArrayDescriptor VELTGetPointer(VELTFilter filter, VELTPointerTarget target);

/* Bytes from the first element of a tensor to its last, but the stride of a VELTDataLayoutVector doesn't count.
   All ones when they are too many; 0, after a message, for unknown layouts and weights IOHW. */
VELT_API size_t VELTNDArrayGetDataSize(const VELTNDArrayDescriptor* descriptor);
/* The number of dimensions; all ones for a layout that has none. */
VELT_API size_t VELTDataLayoutGetRank(VELTDataLayout layout);

/* Of programs written for the first generation of the interface. They do nothing. */
VELT_API void VELTSetup(void);
VELT_API void VELTSetNetwork(void);
VELT_API void VELTClearNetwork(void);

#ifdef __cplusplus
}
#endif
#endif
