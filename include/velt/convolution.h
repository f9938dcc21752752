/* Convolution layers for images. */
#ifndef VELT_CONVOLUTION_H
#define VELT_CONVOLUTION_H

#include <velt/functions.h>
#include <velt/sparse.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Images are VELTDataLayoutImageCHW, with sizes {width, height, channels}; signals have height 1. To convert the
   interleaved pixels of a photo, see velt/copy.h. Weights are VELTDataLayoutConvolutionWeightsOIHW, with sizes {width,
   height, input channels per group, output channels}.
   Images and weights are fp32, fp16, bf16, or integers of 8, 16 or 32 bits, and may differ in type. Integer results are
   rounded and saturated. Exceptions: depthwise layers only take fp32, and transposed ones have no integer results
   except int32.
   With `padding` as the sum of both sides, the output has this width, and a height by the same formula:
     convolution  at most (width + padding - (kernel width - 1) * dilation - 1) / stride + 1, rounded down
     transposed   at least (width - 1) * stride + (kernel width - 1) * dilation + 1 - padding
   Messages about wrong sizes show neither the dilation nor `pad`, but both count. */
enum {                                     /* only for transposed convolutions: size[2] counts output channels,
                                              size[3] input channels */
  VELTDataLayoutConvolutionWeightsIOHrWr = 0x40002,
  VELTDataLayoutConvolutionWeightsIOHW = 0x40003
};
typedef struct conv_layer_parameters {
  VELTNDArrayDescriptor i_desc, w_desc, o_desc;
  VELTNDArrayDescriptor bias;              /* one value per output channel; null data: no bias */
  VELTActivation activation;
  uint64_t x_stride, y_stride;             /* strides, dilations and groups of 0 count as 1 */
  uint64_t x_dilation, y_dilation;
  uint64_t x_padding, y_padding;           /* on both sides */
  uint64_t groups;
  uint64_t pad[4];                         /* left, right, top, bottom; set x_padding and y_padding to 0 to use it */
} conv_layer_parameters;
/* Structs of the legacy interface. Rows and planes may be strided. */
typedef struct image_stack_descriptor {
  uint64_t width, height, channels;
  uint64_t row_stride, image_stride;       /* in elements */
  VELTDataType data_type;
  float data_scale, data_bias;
} image_stack_descriptor;
typedef struct legacy_layer_data {
  const void* data;
  VELTDataType data_type;
  float data_scale, data_bias;
  const void* data_table;                  /* lookup table of indexed types, which convolutions don't support */
} legacy_layer_data;
typedef struct legacy_convolution_parameters {
  uint64_t x_stride, y_stride;
  uint64_t x_padding, y_padding;
  uint64_t kernel_width, kernel_height;
  uint64_t in_channels, out_channels;
  legacy_layer_data weights, bias;
  VELTActivation activation;
} legacy_convolution_parameters;

/* Create a layer, or log an error and return null if its description isn't valid. Gradients require
   VELTFlagsUseClientPtr, and the same type for images, weights and all gradients. If `groups` is greater than 1,
   gradients also require contiguous batches, and transposed layers have none. Backward calls only read `out` if the
   layer has an activation. Without an activation, a normalization may overwrite `out` in place.
   A softmax activation normalizes over the pixels of each channel. Exception: an fp32 layer whose kernel covers the
   whole image may normalize over the channels instead. */
VELT_API VELTFilter VELTFilterCreateLayerConvolution(const conv_layer_parameters* layer,
                                                     const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateLayerTransposedConvolution(const conv_layer_parameters* layer,
                                                               const filter_parameters* parameters);
/* Depthwise convolution: each input channel has its own kernels. Weights have the sizes width, height, input channels
   and outputs per input channel. `groups` is ignored, and the bias is always copied. This layer has no gradients: for
   training, use VELTFilterCreateLayerConvolution with as many groups as channels. */
VELT_API VELTFilter VELTFilterCreateLayerDepthwiseConvolution(const conv_layer_parameters* layer,
                                                              const filter_parameters* parameters);

/* Encode weights that are mostly zero into a sparse block. `out` then describes this block, and can replace w_desc in a
   layer with stride 1 and one group. The block is only read while the layer is created.
   If out->data is null, the block is allocated with parameters->allocate or posix_memalign, and the caller frees it.
   Otherwise it is written to out->data, where the size of the dense weights is always sufficient.
   VELTNDArrayConvolutionSparsify takes the dense weights of `layer`. The COO version takes the non-zero weights as
   `values`, with four `indices` for each: output channel, input channel, row and column. `sparsity_options` (see
   velt/sparse.h), `workspace` and `parameters` may be null. If bit 0 of the flags in `sparsity_options` is set, the
   block also suits images of other sizes. fp16 weights require VELTFlagsNarrowSums in `parameters`, which rounds every
   sum to fp16. Return 0, or -1 if the weights aren't sparse enough or after an error, which is logged. */
VELT_API int VELTNDArrayConvolutionSparsify(const conv_layer_parameters* layer, VELTNDArrayDescriptor* out,
                                            const void* sparsity_options, uint64_t reserved, void* workspace,
                                            uint64_t workspace_size, const filter_parameters* parameters);
VELT_API int VELTNDArrayConvolutionSparsifySparseCOO(const conv_layer_parameters* layer,
                                                     const VELTNDArrayDescriptor* indices,
                                                     const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                                     const void* sparsity_options, uint64_t reserved, void* workspace,
                                                     uint64_t workspace_size, const filter_parameters* parameters);

/* Legacy interface, kept for existing programs. New ones use VELTFilterCreateLayerConvolution. */
VELT_API VELTFilter VELTFilterCreateConvolutionLayer(const image_stack_descriptor* in,
                                                     const image_stack_descriptor* out,
                                                     const legacy_convolution_parameters* layer,
                                                     const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
