// Entry points of families that are not built yet. Their filters cannot be made, so every call is refused as one with
// an invalid filter. A family that is built takes its names off these lists.
#include "filters/trace/traced_call.h"

#include <velt/velt.h>

using namespace velt;

// --- Calls that say which filter they expect -----------------------------------------------------------------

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

#pragma GCC diagnostic ignored "-Wattribute-alias"

decltype(VELTFilterCreateConvolutionLayer) VELTFilterCreateConvolutionLayer [[gnu::alias("no_filter")]];
decltype(VELTFilterCreateLayerSparseEmbedding) VELTFilterCreateLayerSparseEmbedding [[gnu::alias("no_filter")]];

decltype(VELTNDArrayConvolutionSparsify) VELTNDArrayConvolutionSparsify [[gnu::alias("no_call")]];
decltype(VELTNDArrayConvolutionSparsifySparseCOO) VELTNDArrayConvolutionSparsifySparseCOO [[gnu::alias("no_call")]];

decltype(VELTDirectApplyQuantizer) VELTDirectApplyQuantizer [[gnu::alias("no_call")]];

decltype(VELTNDArrayFullyConnectedSparsify) VELTNDArrayFullyConnectedSparsify [[gnu::alias("no_call")]];
decltype(VELTNDArrayFullyConnectedSparsifySparseCOO) VELTNDArrayFullyConnectedSparsifySparseCOO
    [[gnu::alias("no_call")]];
decltype(VELTNDArrayFullyConnectedSparsifySparseCSR) VELTNDArrayFullyConnectedSparsifySparseCSR
    [[gnu::alias("no_call")]];

decltype(VELTSparseEmbeddingApplyBackward) VELTSparseEmbeddingApplyBackward [[gnu::alias("no_call")]];
decltype(VELTSparseEmbeddingOptimizerStep) VELTSparseEmbeddingOptimizerStep [[gnu::alias("no_call")]];

}  // extern "C"
