/* Losses, optimizers, and what keeps gradients in bounds. Everything here runs on the calling thread. */
#ifndef VELT_TRAINING_H
#define VELT_TRAINING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* --- Losses ------------------------------------------------------------------------------------------------- */

typedef uint32_t VELTLossFunction;
enum {
  VELTLossFunctionSoftmaxCrossEntropy = 1,
  VELTLossFunctionSigmoidCrossEntropy = 2,
  VELTLossFunctionMeanSquareError = 3,
  VELTLossFunctionHuber = 4,
  VELTLossFunctionYolo = 5,                    /* fp32, reduced to a sum, without a backward call */
  VELTLossFunctionLog = 6,
  VELTLossFunctionCosineDistance = 7,
  VELTLossFunctionHinge = 8,
  VELTLossFunctionMeanAbsoluteError = 9,
  VELTLossFunctionCategoricalCrossEntropy = 10 /* of probabilities */
};

typedef uint32_t VELTLossReduction;
enum {
  VELTLossReductionNone = 0,
  VELTLossReductionSum = 1,
  VELTLossReductionWeightedMean = 2,           /* divided by the sum of the weights */
  VELTLossReductionMean = 3,
  VELTLossReductionNonZeroWeightMean = 4       /* divided by how many weights are not 0 */
};

typedef struct loss_layer_parameters {
  VELTLossFunction function;
  VELTNDArrayDescriptor i_desc; /* of one item: packed, fp32 or bf16. Classes are a vector, or lie on size[2], which
                                   must then be the slowest dimension */
  VELTNDArrayDescriptor o_desc; /* of the same type. One element; without a reduction as many as there are, or 0 */
  VELTLossReduction reduction;
  float label_smoothing; /* of softmax and sigmoid cross entropy; the threshold of Huber's and of YOLO's box sizes */

  /* YOLO only; other losses may end their record above. An item is a grid of cells with `num_anchors` boxes each, and a
     box is x, y, width, height, whether there is an object, and the classes. Of the input, a sigmoid gives the centre
     within its cell, exp the size in anchors; the rest are logits. Labels are the numbers themselves, sizes in the unit
     of the anchors, and 1 for an object. The first box of a cell tells where its object lies; the last two parts are
     read in each box. Losses of places, sizes and classes are means over those boxes of the batch that learn them; that
     of objects is a sum over the batch, divided by the cells of an item: its scales depend on the batch's size. */
  uint64_t grid_columns, grid_rows;
  uint64_t num_anchors;
  uint64_t anchor_box_size;                    /* 5 and the number of classes */
  bool rescore;                                /* boxes learn how well they fit their object, instead of 1 */
  float scale_xy, scale_wh, scale_object, scale_no_object, scale_classification;
  float object_minimum_iou;                    /* anchors that overlap an object by more, or the best, learn its box */
  float no_object_maximum_iou;                 /* those that do by less learn that there is none */
  const float* anchors;                        /* a width and a height for each; they stay with the caller, who keeps
                                                  them as long as the layer */
} loss_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerLoss(const loss_layer_parameters* layer, const filter_parameters* parameters);

/* The loss of a batch, and its gradient in the same pass unless `in_delta` is null. Labels, weights, losses and
   gradients have the type of the input. Weights: none, one, one for each item, or one for each element, packed. Without
   a reduction, losses of elements lie `in_stride` apart from one item to the next, as the inputs do; losses of
   positions, those of the two cross entropies over classes, are packed. But in a vector, the categorical one takes each
   element for a position. Losses of cosine distance are the products that it takes from 1; weights multiply these, so
   that an item with a weight of 0 counts as 1.

   The gradient of softmax cross entropy takes the labels of a position to add up to 1. One that has none is left out by
   a weight of 0. Any gradient may take the place of the input.

   The mean and the weighted mean also divide by the elements of an item, but for cosine distance and softmax cross
   entropy. Of the latter they divide the gradient by the positions, though not the loss. */
VELT_API int VELTLossFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                      const void* labels, size_t labels_stride, const void* weights,
                                      size_t weights_size, void* out, const VELTNDArrayDescriptor* in_delta,
                                      size_t in_delta_stride);
VELT_API int VELTLossFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                              const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                              const void* labels, size_t labels_stride, const void* weights,
                                              size_t weights_size, const VELTNDArrayDescriptor* out_delta,
                                              size_t out_delta_stride);

/* --- Optimizers --------------------------------------------------------------------------------------------- */

typedef uint32_t VELTOptimizerFunction;
enum {
  VELTOptimizerFunctionSGD = 1,                /* optimizer_sgd_fields */
  VELTOptimizerFunctionAdam = 2,               /* optimizer_adam_fields, up to 6 */
  VELTOptimizerFunctionRMSProp = 3,            /* optimizer_rmsprop_fields */
  VELTOptimizerFunctionAdamW = 4,              /* with decoupled weight decay */
  VELTOptimizerFunctionAdamAMSGrad = 5,
  VELTOptimizerFunctionAdamWAMSGrad = 6,
  VELTOptimizerFunctionSGDWithClipping = 7,    /* the same six again, with the clipping records */
  VELTOptimizerFunctionAdamWithClipping = 8,
  VELTOptimizerFunctionRMSPropWithClipping = 9,
  VELTOptimizerFunctionAdamWWithClipping = 10,
  VELTOptimizerFunctionAdamAMSGradWithClipping = 11,
  VELTOptimizerFunctionAdamWAMSGradWithClipping = 12
};

enum { VELTOptimizerRegularizationNone = 0, VELTOptimizerRegularizationL1 = 1, VELTOptimizerRegularizationL2 = 2 };
enum {
  VELTOptimizerClippingNone = 0,
  VELTOptimizerClippingByValue = 1,
  VELTOptimizerClippingByNorm = 2,             /* of each gradient */
  VELTOptimizerClippingByGlobalNorm = 3        /* of all of them: `global_norm`, or computed when that is 0. SGD always
                                                  computes it in a step with a single parameter */
};

/* Gradients are clipped, then multiplied by `gradient_scale`, which is 1 as a rule and must not be left out, then
   regularized. */
typedef struct optimizer_sgd_fields {
  float learning_rate, momentum;
  float gradient_scale, regularization_scale;
  bool clip_gradients;
  float clip_min, clip_max;
  bool nesterov;
  int32_t regularization_kind;
  int32_t momentum_variant;                    /* 0: the velocity holds steps; 1: gradients; 2: steps, or gradients for
                                                  nesterov */
} optimizer_sgd_fields;

typedef struct optimizer_adam_fields {
  float learning_rate, beta1, beta2;
  float time_step;                             /* 1 at first; the caller counts */
  float epsilon;                               /* joins the root of the second moment before that is corrected */
  float gradient_scale, regularization_scale;
  bool clip_gradients;
  float clip_min, clip_max;
  int32_t regularization_kind;
} optimizer_adam_fields;

typedef struct optimizer_rmsprop_fields {
  float learning_rate, alpha, epsilon;
  bool centered;
  float momentum;
  float gradient_scale, regularization_scale;
  bool clip_gradients;
  float clip_min, clip_max;
  int32_t regularization_kind;
} optimizer_rmsprop_fields;

typedef struct optimizer_sgd_clipping_fields {
  float learning_rate, momentum;
  float gradient_scale, regularization_scale;
  bool nesterov;
  int32_t regularization_kind, momentum_variant, clipping_kind;
  float clip_min, clip_max, max_norm, global_norm;
} optimizer_sgd_clipping_fields;

typedef struct optimizer_adam_clipping_fields {
  float learning_rate, beta1, beta2, time_step, epsilon;
  float gradient_scale, regularization_scale;
  int32_t regularization_kind, clipping_kind;
  float clip_min, clip_max, max_norm, global_norm;
} optimizer_adam_clipping_fields;

typedef struct optimizer_rmsprop_clipping_fields {
  float learning_rate, alpha, epsilon;
  bool centered;
  float momentum;
  float gradient_scale, regularization_scale;
  int32_t regularization_kind, clipping_kind;
  float clip_min, clip_max, max_norm, global_norm;
} optimizer_rmsprop_clipping_fields;

/* One step: updates parameters and accumulators in place. The function decides which record `fields` points to.
   Tensors are packed, of fp32, fp16 or bf16, a gradient and the accumulators shaped as their parameter; describe those
   in the layouts of attention and recurrent layers as vectors. `accumulators` lists them kind after kind, each for all
   parameters:
     SGD with momentum  velocities
     Adam               first moments, second moments, and with AMSGrad their maxima
     RMSProp            mean squares, mean gradients where centered, and with momentum velocities, which hold steps */
VELT_API int VELTOptimizerStep(uint32_t function, const void* fields, size_t number_of_parameters,
                               VELTNDArrayDescriptor** parameters, const VELTNDArrayDescriptor** gradients,
                               VELTNDArrayDescriptor** accumulators);

/* --- Clipping and norms ----------------------------------------------------------------------------------------

   Tensors are fp32, and `dest` may be `src` where it has its shape. Bit k of `axis_flags` selects the dimension of
   size[k], and 0 all of them; in a row-major matrix bit 0 selects that of size[1], and bit 1 that of size[0]. */

VELT_API int VELTClipByValue(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, float min_value,
                             float max_value);
VELT_API int VELTClipByNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, uint32_t axis_flags,
                            float max_norm);
/* A global norm of 0 is computed from the tensors. */
VELT_API int VELTClipByGlobalNorm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count,
                                  float max_norm, float global_norm);
enum { VELTL2Norm = 1 };
/* Norms over the selected dimensions; `dest` has the others. */
VELT_API int VELTComputeNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, int norm_type,
                             uint32_t axis_flags);
VELT_API int VELTComputeNormBackward(const void* in, const VELTNDArrayDescriptor* in_delta, const void* out,
                                     const VELTNDArrayDescriptor* out_delta, int norm_type, uint32_t axis_flags);

#ifdef __cplusplus
}
#endif
#endif
