/* Pooling layers for images. */
#ifndef VELT_POOLING_H
#define VELT_POOLING_H

#include <velt/convolution.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Flag of filter_parameters: creation fails unless kernel_width is 2 to 4 and stride_x is 1 or 2. For other windows
   there is no optimized kernel. */
enum { VELTFlagsRefuseSlowPath = 0x10000 };

typedef uint32_t VELTPoolingFunction;
enum {
  VELTPoolingFunctionMax = 0,              /* ignores NaN */
  VELTPoolingFunctionAvgI = 1,             /* average that counts the padding, unless a side of the window exceeds 16 */
  VELTPoolingFunctionAvgE = 2,             /* average of the elements inside the image */
  VELTPoolingFunctionUnMax = 3,            /* unpooling: writes maxima back to their indices, and 0 elsewhere */
  VELTPoolingFunctionL2 = 4                /* square root of the sum of squares */
};

/* Images are VELTDataLayoutImageCHW, with sizes {width, height, channels}, in fp32, fp16 or bf16. The output is as
   large as that of a convolution (see velt/convolution.h), rounded down or up. For gradients, in fp32 or bf16, call
   VELTFilterApplyBackwardBatch. Only UnMax needs the functions below, because it reads indices. */
typedef struct pooling_layer_parameters {
  VELTNDArrayDescriptor i_desc, o_desc;    /* data pointers are not used */
  VELTNDArrayDescriptor bias;              /* one value per channel, always copied; null data: no bias */
  VELTActivation activation;
  VELTPoolingFunction pooling_function;
  uint64_t kernel_width, kernel_height;
  uint64_t stride_x, stride_y;             /* 0 counts as 1 */
  uint64_t dilation_x, dilation_y;         /* for Max and UnMax; 0 counts as 1 */
  uint64_t padding_x, padding_y;           /* on both sides */
  uint64_t pad[4];                         /* left, right, top, bottom; only read if padding_x and padding_y are 0 */
} pooling_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerPooling(const pooling_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* Max pooling that also returns the index of each maximum, and unpooling with these indices. VELTPoolingFunctionMax
   writes `indices`, unless it is null; VELTPoolingFunctionUnMax reads them. An index is the offset of the maximum from
   the first element of its channel in the unpooled image. If a window covers only padding, the index is out of range.
   `indices` has the shape and strides of the pooled image, and elements of type uint64. The Ex functions also accept
   uint32: set `indices_data_type` to VELTDataTypeUInt32 or VELTDataTypeUInt64.
   In backward calls for VELTPoolingFunctionMax, `indices` may be null if `in` isn't.
   If `bias_delta` isn't null, its data receives the gradient of the bias, and size[0] the number of channels. */
VELT_API int VELTPoolingFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                         void* out, size_t out_stride, void* indices, size_t indices_stride);
VELT_API int VELTPoolingFilterApplyBatchEx(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                           void* out, size_t out_stride, VELTDataType indices_data_type, void* indices,
                                           size_t indices_stride);
VELT_API int VELTPoolingFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                                 const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride,
                                                 const void* out, size_t out_stride,
                                                 const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                 VELTNDArrayDescriptor* bias_delta, const void* indices,
                                                 size_t indices_stride);
VELT_API int VELTPoolingFilterApplyBackwardBatchEx(VELTFilter filter, size_t batch_size, const void* in,
                                                   size_t in_stride, const VELTNDArrayDescriptor* in_delta,
                                                   size_t in_delta_stride, const void* out, size_t out_stride,
                                                   const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                                   VELTNDArrayDescriptor* bias_delta,
                                                   VELTDataType indices_data_type, const void* indices,
                                                   size_t indices_stride);

/* Legacy interface, kept for existing programs. New ones use VELTFilterCreateLayerPooling. */
typedef struct legacy_pooling_parameters {
  uint64_t stride_x, stride_y;
  uint64_t padding_x, padding_y;
  uint64_t kernel_width, kernel_height;
  uint64_t in_channels, out_channels;
  VELTPoolingFunction pooling_function;
  legacy_layer_data bias;
  VELTActivation activation;
} legacy_pooling_parameters;

VELT_API VELTFilter VELTFilterCreatePoolingLayer(const image_stack_descriptor* in, const image_stack_descriptor* out,
                                                 const legacy_pooling_parameters* layer,
                                                 const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
