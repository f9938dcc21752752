/* Functions for all classic layers, which run without a compiled graph. Create a layer with its VELTFilterCreate
   function, apply it to any number of batches, and free it with VELTFilterDestroy. Parameters named stride are
   distances between consecutive batch items, in elements. Don't pass 0 for contiguous items: some layers then use the
   memory of the first item for the whole batch.
   To concatenate channels, as in skip connections, let several layers write into the same images: pass each the address
   of its first channel, and the size of the whole image as stride. Do the same with the gradients.
   Outputs must not overlap inputs. Exceptions are listed with the layers: "`out` may alias `in`" means that both may be
   the same pointer.
   Data that the parameters of a layer point to, such as scales, tables or the weights of a reduction, is not copied.
   The caller owns it and must keep it valid as long as the layer lives. Exceptions are convolutions and dense fully
   connected layers: they copy their weights and biases, unless VELTFlagsUseClientPtr is set. To train them, set this
   flag: an optimizer doesn't change the copies.
   Several threads can call the same layer at a time. Exceptions are normalizations, and layers with dropout or
   preallocated memory: create one for each thread. Sparse embeddings, and embeddings with a `max_item_norm`, change
   their table when they read it: only one thread at a time may use the same columns of such a table.
   Replace missing values (NaN) before the first layer. ReLU, sigmoid, tanh and others turn a NaN into a number. So the
   loss looks normal, but the first training step has already turned weights into NaN.
   Functions return 0 on success, and 1 or a negative value on failure; most failures also log a message. Calls with
   invalid arguments change nothing. If a call fails while it computes, some results may already be written, such as one
   of several gradients, or the output of the first of two fused layers. */
#ifndef VELT_FILTER_H
#define VELT_FILTER_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* VELTFilterApply applies a layer to one item, VELTFilterApplyBatch to a batch. Layers that need other arguments have
   functions of their own, declared in their headers. */
VELT_API int VELTFilterApply(VELTFilter filter, const void* in, void* out);
VELT_API int VELTFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                                  size_t out_stride);

/* Computes gradients of the loss from `out_delta`, the gradient of the output. `in` and `out` are the data of the
   forward call. The header of each layer says which gradients it has; pass null for those that you don't need. A
   gradient overwrites the data of its descriptor, or is added to it if the flags of the descriptor contain
   VELTNDArrayFlagBackpropAccumulate. Gradients of weights and bias are sums over the batch. Convolutions and
   normalizations can't accumulate gradients of weights and bias: they return an error.
   Layers that end in an activation function marked "gradient needs v" (see velt/functions.h) have no gradients: create
   such a layer without the activation, and add an activation layer after it. */
VELT_API int VELTFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                          const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                          const void* out, size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                          size_t out_delta_stride, const VELTNDArrayDescriptor* weights_delta,
                                          const VELTNDArrayDescriptor* bias_delta);

/* Forward and backward calls for layers with two input tensors: contractions and matrix products. They have no
   gradients of weights and bias: pass null for `weights_delta` and `bias_delta`. */
VELT_API int VELTFilterApplyTwoInput(VELTFilter filter, const void* inA, const void* inB, void* out);
VELT_API int VELTFilterApplyTwoInputBatch(VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride,
                                          const void* inB, size_t inB_stride, void* out, size_t out_stride);
VELT_API int VELTFilterApplyBackwardTwoInputBatch(
    VELTFilter filter, size_t batch_size, const void* inA, size_t inA_stride, const VELTNDArrayDescriptor* inA_delta,
    size_t inA_delta_stride, const void* inB, size_t inB_stride, const VELTNDArrayDescriptor* inB_delta,
    size_t inB_delta_stride, const void* out, size_t out_stride, const VELTNDArrayDescriptor* out_delta,
    size_t out_delta_stride, const VELTNDArrayDescriptor* weights_delta, const VELTNDArrayDescriptor* bias_delta);

/* Frees a layer; null is ignored. */
VELT_API void VELTFilterDestroy(VELTFilter filter);

/* Save and restore the state that a layer keeps between calls, such as the random state of dropout. `state` is a buffer
   of the caller with VELTFilterGetStateSize() bytes. For layers without state, this size is 0, and the other two
   functions fail. For a null filter, it is SIZE_MAX.
   Normalization layers use these functions for another purpose, see velt/normalization.h. Sparse embeddings have state,
   but size 0: save it with VELTSparseGetRepresentation (velt/embedding.h). */
VELT_API size_t VELTFilterGetStateSize(VELTFilter filter);
VELT_API int VELTFilterGetState(void* state, VELTFilter filter);
VELT_API int VELTFilterSetState(VELTFilter filter, const void* state);

/* Selects the parameter of a layer to which VELTGetPointer returns a pointer. */
typedef int32_t VELTPointerTarget;
enum {
  VELTPointerTargetAlpha = 0,            /* alpha and beta of an activation layer */
  VELTPointerTargetBeta = 1,
  VELTPointerTargetDropoutRate = 100001
};
/* Returns a descriptor whose data points to a parameter inside the layer. The caller may read and change the parameter
   between calls. If the layer has no such parameter, logs an error and returns a descriptor of zeros. */
VELT_API VELTNDArrayDescriptor VELTGetPointer(VELTFilter filter, VELTPointerTarget target);

/* Returns the size in bytes of the memory from the first element of a tensor to its last; the stride of a
   VELTDataLayoutVector is ignored. Returns SIZE_MAX if the size overflows. Logs an error and returns 0 for unknown
   layouts, and for BlockSparseMatrix, MatrixPointerArray, HeadsInterleaved3D and ConvolutionWeightsIOHW. */
VELT_API size_t VELTNDArrayGetDataSize(const VELTNDArrayDescriptor* descriptor);
/* Returns the number of dimensions, or SIZE_MAX for unknown layouts, BlockSparseMatrix and MatrixPointerArray. */
VELT_API size_t VELTDataLayoutGetRank(VELTDataLayout layout);

/* Legacy functions, kept for existing programs. They do nothing. */
VELT_API void VELTSetup(void);
VELT_API void VELTSetNetwork(void);
VELT_API void VELTClearNetwork(void);

#ifdef __cplusplus
}
#endif
#endif
