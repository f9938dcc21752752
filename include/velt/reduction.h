/* Reductions, and the largest elements. */
#ifndef VELT_REDUCTION_H
#define VELT_REDUCTION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t VELTReductionFunction;
enum {
  VELTReductionMax = 0,
  VELTReductionMin = 1,
  VELTReductionArgMax = 2,        /* the place of the first largest element, along one dimension */
  VELTReductionArgMin = 3,
  VELTReductionMean = 4,
  VELTReductionMeanNonZero = 5,   /* the sum divided by the number of weights that are not 0 */
  VELTReductionSum = 6,
  VELTReductionSumSquare = 7,
  VELTReductionSumLog = 8,        /* of x + epsilon */
  VELTReductionL1Norm = 9,
  VELTReductionAny = 10,          /* 1 if some element is not 0 */
  VELTReductionAll = 11,          /* 1 if no element is 0 */
  VELTReductionL2Norm = 12,
  VELTReductionLogSumExp = 13,
  VELTReductionProd = 14,
  VELTReductionLogSum = 16
};

/* The output has the input's dimensions, with size 1 where elements are reduced. Weights have the input's shape and
   type, and multiply its elements first; without data there are none. Input and output are both fp32, fp16, bf16 or
   int32. But:
     an fp16 input may have an fp32 output, but not for max, min, any and all;
     argmax and argmin turn fp32 and fp16 into fp32, int32, int64 or uint16, bf16 and int32 into int32 or uint16;
     any and all serve fp32, fp16 and bool, either to itself or to bool, and bool to all of these. */
typedef struct {
  VELTNDArrayDescriptor i_desc, o_desc, w_desc;
  VELTReductionFunction function;
  float epsilon;                  /* for VELTReductionSumLog */
} reduction_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerReduction(const reduction_layer_parameters* layer,
                                                   const filter_parameters* parameters);
/* Once, without a filter, on the data of the layer's descriptors. */
VELT_API int VELTDirectApplyReduction(const reduction_layer_parameters* layer, const filter_parameters* parameters);

/* The K largest elements along an axis, and where they were unless `best_indices` is null. Axis 0 of a
   VELTDataLayoutRowMajorMatrix counts its rows. */
VELT_API int VELTDirectApplyTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                                 size_t input_batch_stride, const VELTNDArrayDescriptor* best_values,
                                 size_t best_values_batch_stride, const VELTNDArrayDescriptor* best_indices,
                                 size_t best_indices_batch_stride, const filter_parameters* parameters);
/* Whether each of some places holds one of the K largest elements. */
VELT_API int VELTDirectApplyInTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                                   size_t input_batch_stride, const VELTNDArrayDescriptor* test_indices,
                                   size_t test_indices_batch_stride, const VELTNDArrayDescriptor* output,
                                   size_t output_batch_stride);

#ifdef __cplusplus
}
#endif
#endif
