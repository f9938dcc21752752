/* Batch, instance, layer and group normalization of images, followed by an activation:
   activation((x - mean) / sqrt(variance + epsilon) * gamma + beta). */
#ifndef VELT_NORMALIZATION_H
#define VELT_NORMALIZATION_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Input and output are images with sizes W, H and C; a vector counts as C channels of one pixel. Tensors may differ in
   type, such as bf16 images with fp32 parameters.
   A parameter whose data is null is absent: gamma is then 1, and beta 0. The caller owns all data and must keep it
   valid as long as the layer lives.

   type         one mean covers                       gamma and beta have a value for
   2 batch      a channel, in all images of a call    each channel
   3 instance   a channel of one image                each channel
   4 layer      an image, a channel or a row          each element that a mean covers
   5 group      a group of channels of one image      each channel

   If a mean covers a single element, this element becomes beta, provided that it is finite. In a vector, this applies
   to all elements with instance normalization, and with layer normalization over axis 1 or 2.

   Parameters with a value per channel are vectors. Those of layer normalization are images with the sizes of the input,
   but size 1 in dimensions that a mean doesn't cover: {W, 1, 1} if it covers a row.
   For the tokens of a transformer, use layer normalization with normalization_axis 0, and describe a token, gamma and
   beta as vectors. The batch items are then the tokens of all sequences. */
typedef struct normalization_layer_parameters {
  VELTNDArrayDescriptor i_desc, o_desc;
  VELTNDArrayDescriptor beta_desc, gamma_desc;
  /* Running statistics in fp32, for batch and instance normalization. Training calls update them, other calls normalize
     with them. Instance normalization updates them for each image. The running variance is the unbiased one, as in
     PyTorch. Without data, every call uses the statistics of its images. */
  VELTNDArrayDescriptor moving_mean_desc, moving_variance_desc;
  float momentum;               /* weight of the old value in an update, 0 to 1 */
  float epsilon;
  VELTActivation activation;    /* function 0: none */
  uint64_t num_groups;          /* for group normalization; must divide the number of channels */
  uint64_t normalization_axis;  /* what one mean of layer normalization covers. 0: the image or vector, 1: a channel, 2:
                                   a row */
} normalization_layer_parameters;

/* Creates a layer. `type` is 2 for batch, 3 for instance, 4 for layer and 5 for group normalization. */
VELT_API VELTFilter VELTFilterCreateLayerNormalization(uint32_t type, const normalization_layer_parameters* layer,
                                                       const filter_parameters* parameters);

/* Normalizes a batch. Strides count elements from one image to the next. If `training` is true, the call updates the
   running statistics, and keeps the intermediate results that the backward call reads, until the filter is applied
   again. If you pass several batches before their backward calls, such as real and generated images, create a filter
   for each, with the same parameters: otherwise, gradients can be wrong without an error.
   Don't call the same filter from several threads at a time. `out` may alias `in`, and `in_delta` may alias `out_delta`
   (in-place operation), if both have the same type and strides.
   The caller may provide the memory for the intermediate results: VELTFilterGetStateSize returns the number of floats
   needed per image, and VELTFilterSetState takes a pointer to the VELTNDArrayDescriptor of an fp32 vector, which the
   filter uses from then on. Batches that don't fit into this vector are then rejected, even if `training` is false. */
VELT_API int VELTNormalizationFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                               void* out, size_t out_stride, bool training);

/* Computes gradients. `in_delta` may be null; `beta_delta` and `gamma_delta` only if the layer has no beta or gamma.
   `out` is the output of the forward call, and is only read if the layer has an activation. Batch normalization needs
   all images of the forward call: for fewer, it returns wrong gradients without an error. */
VELT_API int VELTNormalizationFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size,
                                                       const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                                       const void* out, size_t out_stride,
                                                       const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                       const VELTNDArrayDescriptor* beta_delta,
                                                       const VELTNDArrayDescriptor* gamma_delta);

#ifdef __cplusplus
}
#endif
#endif
