/* Batch, instance, layer and group normalization of images, with an activation behind it:
   activation((x - mean) / sqrt(variance + epsilon) * gamma + beta). */
#ifndef VELT_NORMALIZATION_H
#define VELT_NORMALIZATION_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Input and output are images of W, H and C elements, the width first; a vector counts as channels of one element.
   Tensors without data are absent: gamma is 1 then, and beta 0. All data stay with the caller, who keeps them as long
   as the layer lives.

   A mean is taken over            and gamma and beta have values for
   2 batch      a channel, in all images of a call        each channel
   3 instance   a channel of one image                    each channel
   4 layer      all dimensions from an axis inward        each position there
   5 group      some channels of one image                each channel

   An element with a mean of its own becomes beta, if it is finite: in a vector all do with instance normalization, and
   with axis 1 or 2 of layer normalization.

   Values for channels are a vector. Those of layer normalization are an image like the input, with sizes of 1 outside
   of the axis. */
typedef struct normalization_layer_parameters {
  VELTNDArrayDescriptor i_desc, o_desc;
  VELTNDArrayDescriptor beta_desc, gamma_desc;
  /* For batch and instance normalization, fp32: what training keeps up to date and other calls use. Each image of an
     instance normalization moves them. */
  VELTNDArrayDescriptor moving_mean_desc, moving_variance_desc;
  float momentum;               /* the weight of the old value, 0 to 1 */
  float epsilon;
  VELTActivation activation;    /* code 0: none */
  uint64_t num_groups;          /* of group normalization; they divide the channels */
  uint64_t normalization_axis;  /* of layer normalization. 0: the image, or a vector; 1: each channel; 2: each row */
} normalization_layer_parameters;

/* type: 2 batch, 3 instance, 4 layer, 5 group normalization */
VELT_API VELTFilter VELTFilterCreateLayerNormalization(uint32_t type, const normalization_layer_parameters* layer,
                                                       const filter_parameters* parameters);

/* Strides count elements between the images of a batch. With `training` the call updates the moving statistics and
   keeps what the backward call reads; without, it drops that. One filter takes one call at a time. The output may be
   the input if both lie alike, and so may their gradients.

   The caller may provide the memory for it: VELTFilterGetStateSize tells how many floats an image needs, and
   VELTFilterSetState takes the descriptor of a vector of fp32, which the filter uses from then on. Larger batches are
   refused then, also without `training`. */
VELT_API int VELTNormalizationFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                               void* out, size_t out_stride, bool training);

/* Any gradient may be NULL, but those of beta and gamma are needed where the layer has them. `out` is what the forward
   call has written; only a layer with an activation reads it. */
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
