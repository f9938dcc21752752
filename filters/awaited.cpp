// Entry points of families that are not built yet. Their filters cannot be made, so every call is refused as one with an
// invalid filter. A family that is built takes its names off these lists.
#include "filters/families.h"

#include <velt/velt.h>

using namespace velt;

// --- Calls that say which filter they expect -----------------------------------------------------------------

int VELTPoolingFilterApplyBatchEx(VELTFilter filter, size_t, const void*, size_t, void*, size_t, VELTDataType, void*,
                                  size_t) {
  return filter ? refuse_with_errno("VELT Pooling: Error wrong filter type, filter is not pooling") : -1;
}

int VELTPoolingFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                                size_t out_stride, void* indices, size_t indices_stride) {
  return VELTPoolingFilterApplyBatchEx(filter, batch_size, in, in_stride, out, out_stride, VELTDataTypeUInt64, indices,
                                       indices_stride);
}

int VELTPoolingFilterApplyBackwardBatchEx(VELTFilter filter, size_t batch_size, const void*, size_t,
                                          const VELTNDArrayDescriptor*, size_t, const void*, size_t,
                                          const VELTNDArrayDescriptor* out_delta, size_t, const VELTNDArrayDescriptor*,
                                          VELTDataType, const void*, size_t) {
  if (batch_size == 0) return 0;
  if (!filter) return refuse("filter is NULL");
  if (!out_delta) return refuse("out_delta is NULL");
  return out_delta->data ? -1 : refuse("out_delta->data is NULL");
}

int VELTPoolingFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                        const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* out,
                                        size_t out_stride, const VELTNDArrayDescriptor* out_delta,
                                        size_t out_delta_stride, const VELTNDArrayDescriptor* bias_delta,
                                        const void* indices, size_t indices_stride) {
  return VELTPoolingFilterApplyBackwardBatchEx(filter, batch_size, in, in_stride, in_delta, in_delta_stride, out,
                                               out_stride, out_delta, out_delta_stride, bias_delta, VELTDataTypeUInt64,
                                               indices, indices_stride);
}

int VELTNormalizationFilterApplyBatch(VELTFilter filter, size_t, const void*, size_t, void*, size_t, bool) {
  return refuse_with_errno(filter ? "VELT Normalization: Error wrong filter type, filter is not normalization"
                                  : "VELT Normalization: Error filter is NULL");
}

int VELTNormalizationFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const VELTNDArrayDescriptor*,
                                              size_t, const void*, size_t, const VELTNDArrayDescriptor*, size_t,
                                              const VELTNDArrayDescriptor*, const VELTNDArrayDescriptor*) {
  if (!filter) return refuse("VELT Normalization Backward: Error filter is NULL");
  if (batch_size == 0)
    return refuse_when_dumping("VELT Normalization Backward Warning: Batch size is 0, nothing to do", 0);
  return refuse_when_dumping(
      "VELT Normalization Backward: Error wrong filter, this function should only be used for a filter created with "
      "VELTFilterCreateLayerNormalization");
}

int VELTSparseGetRepresentation(VELTFilter filter, uint64_t, sparse_tensor*, uint64_t*, uint64_t*, const uint64_t**,
                                const void**) {
  return refuse_with_errno(filter ? "VELTSparseGetRepresentation: Invalid filter"
                                  : "VELTSparseGetRepresentation: filter must not be NULL");
}

int VELTSparseSetRepresentation(VELTFilter filter, uint64_t, const sparse_tensor*, uint64_t, uint64_t, const uint64_t*,
                                const void*) {
  return refuse_with_errno(filter ? "VELTSparseSetRepresentation: Invalid filter"
                                  : "VELTSparseSetRepresentation: filter must not be NULL");
}

int VELTSparseEmbeddingGetDense(VELTFilter filter, const VELTNDArrayDescriptor*, uint64_t,
                                const VELTNDArrayDescriptor**) {
  return filter ? refuse("VELTSparseEmbeddingGetDense: Invalid filter")
                : refuse_with_errno("VELTSparseEmbeddingGetDense: filter must not be NULL");
}

// --- All others ----------------------------------------------------------------------------------------------
// They are aliases of these functions, which look at no argument.

extern "C" {

static int refuse_call() { return refuse("Invalid filter"); }
static void* refuse_creation() { return refuse<void*>("Invalid filter", nullptr); }
static size_t answer_zero() { return 0; }
static void do_nothing() {}

#pragma GCC diagnostic ignored "-Wattribute-alias"

decltype(VELTFilterCreateLayerActivation) VELTFilterCreateLayerActivation [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateVectorActivationLayer) VELTFilterCreateVectorActivationLayer [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerConvolution) VELTFilterCreateLayerConvolution [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerTransposedConvolution) VELTFilterCreateLayerTransposedConvolution
    [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerDepthwiseConvolution) VELTFilterCreateLayerDepthwiseConvolution
    [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateConvolutionLayer) VELTFilterCreateConvolutionLayer [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerPooling) VELTFilterCreateLayerPooling [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreatePoolingLayer) VELTFilterCreatePoolingLayer [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerNormalization) VELTFilterCreateLayerNormalization [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerLoss) VELTFilterCreateLayerLoss [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerDropout) VELTFilterCreateLayerDropout [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerPadding) VELTFilterCreateLayerPadding [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerPermute) VELTFilterCreateLayerPermute [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerResize) VELTFilterCreateLayerResize [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerReduction) VELTFilterCreateLayerReduction [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerMultiheadAttention) VELTFilterCreateLayerMultiheadAttention
    [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerSparseFullyConnected) VELTFilterCreateLayerSparseFullyConnected
    [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerEmbedding) VELTFilterCreateLayerEmbedding [[gnu::alias("refuse_creation")]];
decltype(VELTFilterCreateLayerSparseEmbedding) VELTFilterCreateLayerSparseEmbedding [[gnu::alias("refuse_creation")]];
decltype(VELTCreateRandomGenerator) VELTCreateRandomGenerator [[gnu::alias("refuse_creation")]];
decltype(VELTCreateRandomGeneratorWithSeed) VELTCreateRandomGeneratorWithSeed [[gnu::alias("refuse_creation")]];
decltype(VELTCreateNearestNeighbors) VELTCreateNearestNeighbors [[gnu::alias("refuse_creation")]];

decltype(VELTDirectApplyActivationBatch) VELTDirectApplyActivationBatch [[gnu::alias("refuse_call")]];

decltype(VELTNDArrayConvolutionSparsify) VELTNDArrayConvolutionSparsify [[gnu::alias("refuse_call")]];
decltype(VELTNDArrayConvolutionSparsifySparseCOO) VELTNDArrayConvolutionSparsifySparseCOO [[gnu::alias("refuse_call")]];

decltype(VELTLossFilterApplyBatch) VELTLossFilterApplyBatch [[gnu::alias("refuse_call")]];
decltype(VELTLossFilterApplyBackwardBatch) VELTLossFilterApplyBackwardBatch [[gnu::alias("refuse_call")]];
decltype(VELTOptimizerStep) VELTOptimizerStep [[gnu::alias("refuse_call")]];
decltype(VELTClipByValue) VELTClipByValue [[gnu::alias("refuse_call")]];
decltype(VELTClipByNorm) VELTClipByNorm [[gnu::alias("refuse_call")]];
decltype(VELTClipByGlobalNorm) VELTClipByGlobalNorm [[gnu::alias("refuse_call")]];
decltype(VELTComputeNorm) VELTComputeNorm [[gnu::alias("refuse_call")]];
decltype(VELTComputeNormBackward) VELTComputeNormBackward [[gnu::alias("refuse_call")]];

decltype(VELTRandomGeneratorGetState) VELTRandomGeneratorGetState [[gnu::alias("refuse_call")]];
decltype(VELTRandomGeneratorSetState) VELTRandomGeneratorSetState [[gnu::alias("refuse_call")]];
decltype(VELTRandomFillUniformFloat) VELTRandomFillUniformFloat [[gnu::alias("refuse_call")]];
decltype(VELTRandomFillUniformInt) VELTRandomFillUniformInt [[gnu::alias("refuse_call")]];
decltype(VELTRandomFillNormalFloat) VELTRandomFillNormalFloat [[gnu::alias("refuse_call")]];
decltype(VELTRandomFillCategoricalFloat) VELTRandomFillCategoricalFloat [[gnu::alias("refuse_call")]];
decltype(VELTGumbelMax) VELTGumbelMax [[gnu::alias("refuse_call")]];

decltype(VELTTile) VELTTile [[gnu::alias("refuse_call")]];
decltype(VELTTileBackward) VELTTileBackward [[gnu::alias("refuse_call")]];
decltype(VELTGather) VELTGather [[gnu::alias("refuse_call")]];
decltype(VELTScatter) VELTScatter [[gnu::alias("refuse_call")]];
decltype(VELTGatherND) VELTGatherND [[gnu::alias("refuse_call")]];
decltype(VELTScatterND) VELTScatterND [[gnu::alias("refuse_call")]];
decltype(VELTShuffle) VELTShuffle [[gnu::alias("refuse_call")]];
decltype(VELTBandPart) VELTBandPart [[gnu::alias("refuse_call")]];

decltype(VELTCropResize) VELTCropResize [[gnu::alias("refuse_call")]];
decltype(VELTCropResizeBackward) VELTCropResizeBackward [[gnu::alias("refuse_call")]];
decltype(VELTAffineGridSample) VELTAffineGridSample [[gnu::alias("refuse_call")]];

decltype(VELTDirectApplyReduction) VELTDirectApplyReduction [[gnu::alias("refuse_call")]];
decltype(VELTDirectApplyTopK) VELTDirectApplyTopK [[gnu::alias("refuse_call")]];
decltype(VELTDirectApplyInTopK) VELTDirectApplyInTopK [[gnu::alias("refuse_call")]];

decltype(VELTDirectApplyLSTMBatchTrainingCaching) VELTDirectApplyLSTMBatchTrainingCaching [[gnu::alias("refuse_call")]];
decltype(VELTDirectApplyLSTMBatchBackward) VELTDirectApplyLSTMBatchBackward [[gnu::alias("refuse_call")]];

decltype(VELTApplyMultiheadAttention) VELTApplyMultiheadAttention [[gnu::alias("refuse_call")]];
decltype(VELTApplyMultiheadAttentionBackward) VELTApplyMultiheadAttentionBackward [[gnu::alias("refuse_call")]];

decltype(VELTDirectApplyQuantizer) VELTDirectApplyQuantizer [[gnu::alias("refuse_call")]];

decltype(VELTNDArrayFullyConnectedSparsify) VELTNDArrayFullyConnectedSparsify [[gnu::alias("refuse_call")]];
decltype(VELTNDArrayFullyConnectedSparsifySparseCOO) VELTNDArrayFullyConnectedSparsifySparseCOO
    [[gnu::alias("refuse_call")]];
decltype(VELTNDArrayFullyConnectedSparsifySparseCSR) VELTNDArrayFullyConnectedSparsifySparseCSR
    [[gnu::alias("refuse_call")]];

decltype(VELTSparseEmbeddingApplyBackward) VELTSparseEmbeddingApplyBackward [[gnu::alias("refuse_call")]];
decltype(VELTSparseEmbeddingOptimizerStep) VELTSparseEmbeddingOptimizerStep [[gnu::alias("refuse_call")]];

decltype(VELTNearestNeighborsLoad) VELTNearestNeighborsLoad [[gnu::alias("refuse_call")]];
decltype(VELTNearestNeighborsGetInfo) VELTNearestNeighborsGetInfo [[gnu::alias("refuse_call")]];

decltype(VELTComputeLSTMTrainingCacheCapacity) VELTComputeLSTMTrainingCacheCapacity [[gnu::alias("answer_zero")]];
decltype(VELTRandomGeneratorStateSize) VELTRandomGeneratorStateSize [[gnu::alias("answer_zero")]];
decltype(VELTDestroyRandomGenerator) VELTDestroyRandomGenerator [[gnu::alias("do_nothing")]];
decltype(VELTInitGumbel) VELTInitGumbel [[gnu::alias("do_nothing")]];
decltype(VELTDestroyNearestNeighbors) VELTDestroyNearestNeighbors [[gnu::alias("do_nothing")]];

}  // extern "C"
