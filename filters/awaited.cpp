// Entry points of families that are not built yet. Their filters cannot be made, so every call is refused as one with
// an invalid filter. A family that is built takes its names off these lists.
#include "filters/trace/traced_call.h"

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
int VELTNormalizationFilterApplyBatch(VELTFilter filter, size_t, const void*, size_t, void*, size_t, bool) {
  return refuse_with_errno(filter ? "VELT Normalization: Error wrong filter type, filter is not normalization"
                                  : "VELT Normalization: Error filter is NULL");
int VELTNormalizationFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size,
                                              const VELTNDArrayDescriptor* in_delta, size_t, const void* out,
                                              size_t out_stride, const VELTNDArrayDescriptor*, size_t,
                                              const VELTNDArrayDescriptor*, const VELTNDArrayDescriptor*) {
  if (!filter) return refuse("VELT Normalization Backward: Error filter is NULL");
  if (batch_size == 0)
    return refuse_when_dumping("VELT Normalization Backward Warning: Batch size is 0, nothing to do", 0);
  // Traces show the call before its filter is looked at.
  const filter_record& record = *as_record(filter);
  dump_call(record, {batch_size, nullptr, 0, const_cast<void*>(out), out_stride}, {in_delta});
  const traced_call trace("Normalization", &record, "BWD", batch_size);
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

static int no_call() { return refuse("Invalid filter"); }
static void* no_filter() { return refuse<void*>("Invalid filter", nullptr); }
static size_t no_size() { return 0; }
static void nothing() {}

#pragma GCC diagnostic ignored "-Wattribute-alias"

decltype(VELTFilterCreateLayerConvolution) VELTFilterCreateLayerConvolution [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerTransposedConvolution) VELTFilterCreateLayerTransposedConvolution
    [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerDepthwiseConvolution) VELTFilterCreateLayerDepthwiseConvolution
    [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateConvolutionLayer) VELTFilterCreateConvolutionLayer [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerPooling) VELTFilterCreateLayerPooling [[gnu::alias("no_filter")]];
decltype(VELTFilterCreatePoolingLayer) VELTFilterCreatePoolingLayer [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerResize) VELTFilterCreateLayerResize [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerNormalization) VELTFilterCreateLayerNormalization [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerReduction) VELTFilterCreateLayerReduction [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerMultiheadAttention) VELTFilterCreateLayerMultiheadAttention [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerSparseFullyConnected) VELTFilterCreateLayerSparseFullyConnected
    [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerEmbedding) VELTFilterCreateLayerEmbedding [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerSparseEmbedding) VELTFilterCreateLayerSparseEmbedding [[gnu::alias("no_filter")]];
decltype(VELTCreateNearestNeighbors) VELTCreateNearestNeighbors [[gnu::alias("no_filter")]];

decltype(VELTNDArrayConvolutionSparsify) VELTNDArrayConvolutionSparsify [[gnu::alias("no_call")]];
decltype(VELTNDArrayConvolutionSparsifySparseCOO) VELTNDArrayConvolutionSparsifySparseCOO [[gnu::alias("no_call")]];




decltype(VELTCropResize) VELTCropResize [[gnu::alias("no_call")]];
decltype(VELTCropResizeBackward) VELTCropResizeBackward [[gnu::alias("no_call")]];
decltype(VELTAffineGridSample) VELTAffineGridSample [[gnu::alias("no_call")]];
decltype(VELTDirectApplyReduction) VELTDirectApplyReduction [[gnu::alias("no_call")]];

decltype(VELTDirectApplyLSTMBatchTrainingCaching) VELTDirectApplyLSTMBatchTrainingCaching [[gnu::alias("no_call")]];
decltype(VELTDirectApplyLSTMBatchBackward) VELTDirectApplyLSTMBatchBackward [[gnu::alias("no_call")]];

decltype(VELTApplyMultiheadAttention) VELTApplyMultiheadAttention [[gnu::alias("no_call")]];
decltype(VELTApplyMultiheadAttentionBackward) VELTApplyMultiheadAttentionBackward [[gnu::alias("no_call")]];

decltype(VELTDirectApplyQuantizer) VELTDirectApplyQuantizer [[gnu::alias("no_call")]];

decltype(VELTNDArrayFullyConnectedSparsify) VELTNDArrayFullyConnectedSparsify [[gnu::alias("no_call")]];
decltype(VELTNDArrayFullyConnectedSparsifySparseCOO) VELTNDArrayFullyConnectedSparsifySparseCOO
    [[gnu::alias("no_call")]];
decltype(VELTNDArrayFullyConnectedSparsifySparseCSR) VELTNDArrayFullyConnectedSparsifySparseCSR
    [[gnu::alias("no_call")]];

decltype(VELTSparseEmbeddingApplyBackward) VELTSparseEmbeddingApplyBackward [[gnu::alias("no_call")]];
decltype(VELTSparseEmbeddingOptimizerStep) VELTSparseEmbeddingOptimizerStep [[gnu::alias("no_call")]];

decltype(VELTNearestNeighborsLoad) VELTNearestNeighborsLoad [[gnu::alias("no_call")]];
decltype(VELTNearestNeighborsGetInfo) VELTNearestNeighborsGetInfo [[gnu::alias("no_call")]];

decltype(VELTComputeLSTMTrainingCacheCapacity) VELTComputeLSTMTrainingCacheCapacity [[gnu::alias("no_size")]];
decltype(VELTDestroyNearestNeighbors) VELTDestroyNearestNeighbors [[gnu::alias("nothing")]];

}  // extern "C"
