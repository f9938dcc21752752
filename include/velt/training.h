/* Losses, optimizers, and clipping of gradients. All functions run on the calling thread only.
   To freeze a layer, don't pass its parameters to the optimizer. For validation, turn off dropout (see velt/random.h),
   and call normalizations without `training`. They then have no gradients: to train other layers through a batch
   normalization with fixed statistics, replace it by VELTArithmeticMultiplyAdd with a factor and an offset per channel.
   To average the gradients of several batches, set VELTNDArrayFlagBackpropAccumulate in the descriptors of the weights'
   gradients from the second batch on, and divide `gradient_scale` by the number of batches. Convolutions, LSTMs and
   normalizations can't accumulate these gradients: use another array for each batch, and add these yourself.
   A checkpoint consists of arrays of the caller, which a program can write to a file: parameters, accumulators, and the
   running statistics of normalizations. Also save the number of the step, and the states of dropout layers
   (VELTFilterGetState) and random generators (VELTRandomGeneratorGetState).
   Training in bf16 saves memory, but hardly any time. Convolutions need weights and gradients in the type of their
   images: keep fp32 weights for the optimizer, and convert them with VELTCopy (velt/copy.h) before each step. */
#ifndef VELT_TRAINING_H
#define VELT_TRAINING_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* --- Losses ------------------------------------------------------------------------------------------------- */

/* The first two are CrossEntropyLoss and BCEWithLogitsLoss of PyTorch, Log is BCELoss, MeanAbsoluteError is L1Loss. */
typedef uint32_t VELTLossFunction;
enum {
  VELTLossFunctionSoftmaxCrossEntropy = 1,
  VELTLossFunctionSigmoidCrossEntropy = 2,
  VELTLossFunctionMeanSquareError = 3,
  VELTLossFunctionHuber = 4,
  VELTLossFunctionYolo = 5,                    /* only fp32, VELTLossReductionSum, no weights; no backward call */
  VELTLossFunctionLog = 6,
  VELTLossFunctionCosineDistance = 7,
  VELTLossFunctionHinge = 8,
  VELTLossFunctionMeanAbsoluteError = 9,
  VELTLossFunctionCategoricalCrossEntropy = 10 /* takes probabilities, not logits */
};

typedef uint32_t VELTLossReduction;
enum {
  VELTLossReductionNone = 0,                   /* also in a struct of zeros. `out` must then be an array */
  VELTLossReductionSum = 1,
  VELTLossReductionWeightedMean = 2,           /* weighted sum / sum of the weights */
  VELTLossReductionMean = 3,                   /* weighted sum / batch size */
  VELTLossReductionNonZeroWeightMean = 4       /* weighted sum / number of non-zero weights */
};

typedef struct loss_layer_parameters {
  VELTLossFunction function;
  VELTNDArrayDescriptor i_desc; /* one batch item: contiguous, fp32 or bf16. Classes are the elements of a vector, or
                                   lie along size[2], which must then be the slowest dimension */
  VELTNDArrayDescriptor o_desc; /* the loss, in the type of i_desc. size[0] is 1; without a reduction the number of
                                   losses, or 0 */
  VELTLossReduction reduction;
  float label_smoothing; /* for softmax and sigmoid cross entropy. Huber's loss and the box sizes of YOLO use this field
                            as the threshold of Huber's loss */

  /* For YOLO only; other losses don't read the fields from here on. An item is a grid of cells with `num_anchors` boxes
     each. A box is x, y, width, height, objectness and the classes. In the input, x and y are passed through a sigmoid
     to give the centre within the cell, width and height through exp to give the size relative to the anchor; the rest
     are logits. Labels are the values themselves: sizes in the unit of the anchors, objectness 1 for an object. The
     object's position and size are read from the first box of its cell, objectness and classes from each box.
     The losses of positions, sizes and classes are means over the boxes of the batch that predict an object. The loss
     of objectness is summed over the batch and divided by the number of cells in one item, so its scales depend on the
     batch size. */
  uint64_t grid_columns, grid_rows;
  uint64_t num_anchors;
  uint64_t anchor_box_size;                    /* 5 + the number of classes */
  bool rescore;                                /* the target of objectness is the IoU with the object, instead of 1 */
  float scale_xy, scale_wh, scale_object, scale_no_object, scale_classification;
  float object_minimum_iou;                    /* anchors with a larger IoU, or else the best one, predict the object */
  float no_object_maximum_iou;                 /* anchors with a smaller IoU predict that there is no object */
  const float* anchors;                        /* width and height of each anchor. Owned by the caller, and must stay
                                                  valid as long as the layer */
} loss_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerLoss(const loss_layer_parameters* layer, const filter_parameters* parameters);

/* VELTLossFilterApplyBatch writes the loss of a batch to `out` and, unless `in_delta` is null, the gradient of the
   input to `in_delta`. VELTLossFilterApplyBackwardBatch only computes this gradient, multiplied by `out_delta`, the
   gradient of the loss. `in_delta` can describe one batch item or all of them; its data always holds the whole batch,
   and may alias `in`. Labels, weights, losses and gradients have the type of the input. `labels` also has the shape of
   the input: pass classes as one-hot vectors, not as numbers. `weights` has `weights_size` contiguous elements: 0, 1,
   one per batch item, or one per element of the batch. With another number, the call fails without a message.

   With a reduction, the loss is a single value. Without one, `out` must be an array. Most functions write a loss per
   element to it, with `in_stride` elements from one batch item to the next, as in the input. Softmax and categorical
   cross entropy write a loss per position, all contiguous. A position is a vector, or a pixel with its classes along
   size[2]; for categorical cross entropy, it is each element of a vector. Cosine distance writes the products of inputs
   and labels, whose sum is otherwise subtracted from 1. Weights multiply these products, so an item with weight 0 has
   the cosine distance 1.

   The gradient of softmax cross entropy assumes that the labels of a position add up to 1. Give positions without
   labels a weight of 0. Even there, labels must be numbers: a NaN makes the loss NaN.

   Mean and weighted mean also divide by the number of elements in an item. Exceptions are cosine distance, and softmax
   cross entropy, where they divide only the gradient, by the number of positions.

   To weight the classes in a softmax cross entropy, give each item the weight of its class: the weighted mean is then
   that of PyTorch. For images, or with label smoothing, give each element the weight of its class instead. The weighted
   mean then divides by the sum of all weights. For that of PyTorch, use VELTLossReductionSum, and divide the weights by
   the sum of those of the labelled classes.
   In a sigmoid cross entropy, the `pos_weight` of PyTorch is the weight of elements with label 1. */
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
  VELTOptimizerFunctionAdam = 2,               /* optimizer_adam_fields, like all Adam functions */
  VELTOptimizerFunctionRMSProp = 3,            /* optimizer_rmsprop_fields */
  VELTOptimizerFunctionAdamW = 4,              /* with decoupled weight decay: it subtracts learning_rate *
                                                  regularization_scale * parameter, and ignores regularization_kind */
  VELTOptimizerFunctionAdamAMSGrad = 5,
  VELTOptimizerFunctionAdamWAMSGrad = 6,
  VELTOptimizerFunctionSGDWithClipping = 7,    /* functions 7 to 12 are 1 to 6 with clipping; their structs are
                                                  optimizer_sgd_clipping_fields etc. */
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
  VELTOptimizerClippingByNorm = 2,             /* by the norm of each gradient */
  VELTOptimizerClippingByGlobalNorm = 3        /* by the norm of all gradients together: `global_norm`, or computed if
                                                  this field is 0. SGD with a single parameter always computes it */
};

/* Gradients are clipped, then multiplied by `gradient_scale`, then regularized (weight decay). `gradient_scale` must be
   set, usually to 1. */
typedef struct optimizer_sgd_fields {
  float learning_rate, momentum;
  float gradient_scale, regularization_scale;
  bool clip_gradients;
  float clip_min, clip_max;
  bool nesterov;
  int32_t regularization_kind;
  int32_t momentum_variant;                    /* what the velocity accumulates. 0: steps, including the learning rate;
                                                  1: gradients; 2: steps, but gradients if `nesterov` is set */
} optimizer_sgd_fields;

typedef struct optimizer_adam_fields {
  float learning_rate, beta1, beta2;
  float time_step;                             /* 1 in the first step; the caller increments it */
  float epsilon;                               /* added to the root of the second moment, before its bias correction.
                                                  PyTorch's Adam adds it afterwards: for the same results, multiply it
                                                  by sqrt(1 - beta2^time_step) */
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

/* Runs one optimizer step: updates parameters and accumulators in place. Returns 0 on success; if a parameter is
   rejected, those before it have been updated. `function` determines which struct `fields` points to (see
   VELTOptimizerFunction). To change the learning rate, set it there before the next step.
   Tensors are contiguous, in fp32, fp16 or bf16. The gradient and the accumulators of a parameter have its shape.
   Describe tensors in the layouts of attention and recurrent layers as vectors.
   Accumulators hold the state of the optimizer between steps. The caller allocates them, and fills them with zeros
   before the first step. `accumulators` lists those of the first kind for all parameters, then those of the second
   kind, and so on:
     SGD with momentum  velocities
     Adam               first moments, second moments, and with AMSGrad their maxima
     RMSProp            mean squares; mean gradients if centered; with momentum velocities, which accumulate steps */
VELT_API int VELTOptimizerStep(uint32_t function, const void* fields, size_t number_of_parameters,
                               VELTNDArrayDescriptor** parameters, const VELTNDArrayDescriptor** gradients,
                               VELTNDArrayDescriptor** accumulators);

/* --- Clipping and norms ----------------------------------------------------------------------------------------

   Tensors are fp32. `dest` may alias `src` if it has the same shape. Bit k of `axis_flags` selects the dimension of
   size[k], and 0 selects all dimensions. For a VELTDataLayoutRowMajorMatrix, bits 0 and 1 are swapped. */

VELT_API int VELTClipByValue(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, float min_value,
                             float max_value);
VELT_API int VELTClipByNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, uint32_t axis_flags,
                            float max_norm);
/* Scales all tensors by the same factor, so that the norm of all elements together is at most `max_norm`. `global_norm`
   is this norm before the call, or 0 to compute it. */
VELT_API int VELTClipByGlobalNorm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count,
                                  float max_norm, float global_norm);
enum { VELTL2Norm = 1 };
/* VELTComputeNorm computes norms over the selected dimensions. `dest` has the remaining dimensions, or one element if
   all are selected. VELTComputeNormBackward computes `in_delta` from `out_delta`. */
VELT_API int VELTComputeNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, int norm_type,
                             uint32_t axis_flags);
VELT_API int VELTComputeNormBackward(const void* in, const VELTNDArrayDescriptor* in_delta, const void* out,
                                     const VELTNDArrayDescriptor* out_delta, int norm_type, uint32_t axis_flags);

#ifdef __cplusplus
}
#endif
#endif
