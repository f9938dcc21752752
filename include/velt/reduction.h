/* Reductions along dimensions, and top K. */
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
  VELTReductionArgMax = 2,        /* index of the first largest element, along one dimension */
  VELTReductionArgMin = 3,
  VELTReductionMean = 4,
  VELTReductionMeanNonZero = 5,   /* the sum divided by the number of non-zero weights */
  VELTReductionSum = 6,
  VELTReductionSumSquare = 7,
  VELTReductionSumLog = 8,        /* sum of log(x + epsilon) */
  VELTReductionL1Norm = 9,
  VELTReductionAny = 10,          /* 1 if some element is not 0 */
  VELTReductionAll = 11,          /* 1 if no element is 0 */
  VELTReductionL2Norm = 12,
  VELTReductionLogSumExp = 13,
  VELTReductionProd = 14,
  VELTReductionLogSum = 16
};

/* The output has as many dimensions as the input, with size 1 where elements are reduced. Weights have the shape and
   type of the input, and are multiplied with it first; null data: no weights. A weight of 0 doesn't remove a NaN:
   replace missing values first. Input and output are both fp32, fp16, bf16 or int32. Exceptions:
     fp16 can be reduced to fp32, except by max, min, any and all;
     argmax and argmin return int32 or uint16, for fp32 and fp16 also fp32 or int64;
     any and all take fp32, fp16 and bool. They return the same type or bool, and for bool also fp32 or fp16.
   Only fp32 layers have gradients, and argmax, argmin, any, all and VELTReductionMeanNonZero have none.
   All batch items share the weights. If each has its own, as in a mean over sequences of different lengths, multiply
   matrices instead (see velt/matmul.h): weights [1, T] by items [T, D]. */
typedef struct {
  VELTNDArrayDescriptor i_desc, o_desc, w_desc;
  VELTReductionFunction function;
  float epsilon;                  /* for VELTReductionSumLog */
} reduction_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerReduction(const reduction_layer_parameters* layer,
                                                   const filter_parameters* parameters);
/* Reduces i_desc.data to o_desc.data without creating a layer. Returns 0 on success. */
VELT_API int VELTDirectApplyReduction(const reduction_layer_parameters* layer, const filter_parameters* parameters);

/* Finds the K largest elements along an axis, the largest first, and their indices unless `best_indices` is null. Both
   outputs have the sizes of the input, but K along the axis. `best_values` has the type of the input, indices are int32
   or uint16. `axis` k is the dimension of size[k]. Exception: in a VELTDataLayoutRowMajorMatrix, axis 0 is that of
   size[1], and axis 1 that of size[0]. Strides count elements from one batch item to the next. If the axis has fewer
   than K elements, the remaining results are 0. Replace NaNs first: they can displace larger elements. Returns 0 on
   success. */
VELT_API int VELTDirectApplyTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                                 size_t input_batch_stride, const VELTNDArrayDescriptor* best_values,
                                 size_t best_values_batch_stride, const VELTNDArrayDescriptor* best_indices,
                                 size_t best_indices_batch_stride, const filter_parameters* parameters);
/* For each column of elements along the axis, tests whether the element at the index in `test_indices` is among the K
   largest of the column. `test_indices` (int32) and `output` (boolean) have the shape of the input without the axis. */
VELT_API int VELTDirectApplyInTopK(size_t K, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                                   size_t input_batch_stride, const VELTNDArrayDescriptor* test_indices,
                                   size_t test_indices_batch_stride, const VELTNDArrayDescriptor* output,
                                   size_t output_batch_stride);

#ifdef __cplusplus
}
#endif
#endif
