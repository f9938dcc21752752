/* Convolutions of images. */
#ifndef VELT_CONVOLUTION_H
#define VELT_CONVOLUTION_H

#include <velt/functions.h>
#include <velt/sparse.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Images in planes (VELTDataLayoutImageCHW: width, height, channels) and weights of width, height, input channels of
   one group and output channels. */
enum {                                     /* of transposed layers: the two numbers of channels change places */
  VELTDataLayoutConvolutionWeightsIOHrWr = 0x40002,
  VELTDataLayoutConvolutionWeightsIOHW = 0x40003
};
typedef struct conv_layer_parameters {
  VELTNDArrayDescriptor i_desc, w_desc, o_desc;
  VELTNDArrayDescriptor bias;              /* one value per output channel; no data: no bias */
  VELTActivation activation;
  uint64_t x_stride, y_stride;
  uint64_t x_dilation, y_dilation;         /* 0 is read as 1 */
  uint64_t x_padding, y_padding;           /* on both sides */
  uint64_t groups;
  uint64_t pad[4];                         /* left, right, top, bottom: where the sides differ */
} conv_layer_parameters;
/* Images of the first generation: rows and planes may lie apart. */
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
  const void* data_table;                  /* of indexed types, which convolutions don't take */
} legacy_layer_data;
typedef struct legacy_convolution_parameters {
  uint64_t x_stride, y_stride;
  uint64_t x_padding, y_padding;
  uint64_t kernel_width, kernel_height;
  uint64_t in_channels, out_channels;
  legacy_layer_data weights, bias;
  VELTActivation activation;
} legacy_convolution_parameters;

/* Gradients need VELTFlagsUseClientPtr, and images, weights and all gradients of one type; with groups they also need
   images that follow each other without a gap, and a transposed layer with groups has none. A softmax takes the plane
   of each channel. Only where a kernel covers its whole image, a layer in fp32 may run as a fully connected one, whose
   softmax takes the channels. */
VELT_API VELTFilter VELTFilterCreateLayerConvolution(const conv_layer_parameters* layer,
                                                     const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateLayerTransposedConvolution(const conv_layer_parameters* layer,
                                                               const filter_parameters* parameters);
/* Every channel has filters of its own: weights of width, height, input channels and results of each channel. `groups`
   is not read, and the bias is always copied. This layer has no gradients: to train one, take the ordinary one with as
   many groups as channels. */
VELT_API VELTFilter VELTFilterCreateLayerDepthwiseConvolution(const conv_layer_parameters* layer,
                                                              const filter_parameters* parameters);

/* Turn weights that are mostly zero into a block, which `out` describes afterwards: it can stand for the dense ones in
   a layer with steps of 1 and one group, which reads it when it is made. Without data in `out` the block is allocated
   with the functions of the parameters, or by posix_memalign; the caller frees it. Otherwise it is written there: as
   many bytes as the dense weights have are always enough. Weights are those of the layer, or non-zero values with their
   places, each an output channel, an input channel, a row and a column. Options, workspace and parameters may be null.
   With bit 0 of the first byte of the options, the block also suits images of other sizes. fp16 weights need
   VELTFlagsNarrowSums in the parameters: then every sum is rounded to fp16. 0; -1 for weights that are not worth it,
   and, after a message, for failures. */
VELT_API int VELTNDArrayConvolutionSparsify(const conv_layer_parameters* layer, VELTNDArrayDescriptor* out,
                                            const void* sparsity_options, uint64_t reserved, void* workspace,
                                            uint64_t workspace_size, const filter_parameters* parameters);
VELT_API int VELTNDArrayConvolutionSparsifySparseCOO(const conv_layer_parameters* layer,
                                                     const VELTNDArrayDescriptor* indices,
                                                     const VELTNDArrayDescriptor* values, VELTNDArrayDescriptor* out,
                                                     const void* sparsity_options, uint64_t reserved, void* workspace,
                                                     uint64_t workspace_size, const filter_parameters* parameters);

/* The first generation of the interface. */
VELT_API VELTFilter VELTFilterCreateConvolutionLayer(const image_stack_descriptor* in,
                                                     const image_stack_descriptor* out,
                                                     const legacy_convolution_parameters* layer,
                                                     const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
