/* Pooling over windows of images. */
#ifndef VELT_POOLING_H
#define VELT_POOLING_H

#include <velt/convolution.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Among the flags of a layer's parameters: refuse windows that have no kernel of their own. */
enum { VELTFlagsRefuseSlowPath = 0x10000 };

typedef uint32_t VELTPoolingFunction;
enum {
  VELTPoolingFunctionMax = 0,              /* leaves out each NaN */
  VELTPoolingFunctionAvgI = 1,             /* averages count the padding, unless a side of the window exceeds 16 */
  VELTPoolingFunctionAvgE = 2,             /* averages of what lies inside the image */
  VELTPoolingFunctionUnMax = 3,            /* puts maxima back to their places; everything else is 0 */
  VELTPoolingFunctionL2 = 4                /* the root of the summed squares */
};

/* Images in planes (VELTDataLayoutImageCHW: width, height, channels) of fp32, fp16 or bf16; gradients of fp32 or
   bf16. */
typedef struct pooling_layer_parameters {
  VELTNDArrayDescriptor i_desc, o_desc;    /* their data is not used */
  VELTNDArrayDescriptor bias;              /* one value per channel, always copied; no data: no bias */
  VELTActivation activation;
  VELTPoolingFunction pooling_function;
  uint64_t kernel_width, kernel_height;
  uint64_t stride_x, stride_y;             /* 0 is read as 1 */
  uint64_t dilation_x, dilation_y;         /* of Max and UnMax; 0 is read as 1 */
  uint64_t padding_x, padding_y;           /* on both sides */
  uint64_t pad[4];                         /* left, right, top, bottom: read only if both of those are 0 */
} pooling_layer_parameters;

VELT_API VELTFilter VELTFilterCreateLayerPooling(const pooling_layer_parameters* layer,
                                                 const filter_parameters* parameters);

/* Besides VELTFilterApplyBatch, these write or read the place of each maximum: its distance from the first element of
   the plane, unsigned, of 64 bits where no type is asked for. `indices` may be null; they lie as the pooled elements
   do, with the same distances between rows and planes. The sizes of `bias_delta` are written. Windows that see nothing
   but padding have a place outside of the plane. */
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

/* The first generation of the interface. */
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
