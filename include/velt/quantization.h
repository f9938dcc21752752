/* Quantization and dequantization, with a scale and a bias per tensor or along one axis. */
#ifndef VELT_QUANTIZATION_H
#define VELT_QUANTIZATION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t VELTQuantizerFunction;
enum {
  VELTQuantize = 0,    /* in * scale + bias, rounded to nearest even and saturated; NaN becomes 0 */
  VELTDeQuantize = 1   /* (in - bias) / scale */
};

/* Values are fp32, fp16, bf16 or int32; quantized values are signed or unsigned integers of 8, 16 or 32 bits. Input and
   output have equal sizes and the same layout. FirstMajor layouts (see velt/types.h) and VELTDataLayout8DLastMajor are
   not supported. */
typedef struct quantization_layer_parameters {
  uint32_t axis_mask;                    /* the axis along which scale and bias vary: bit k for size[k], the next bit
                                            for the batch items; 0: one scale and bias for the whole tensor */
  VELTQuantizerFunction function;
  VELTNDArrayDescriptor i_desc, o_desc;  /* of one batch item */
  VELTNDArrayDescriptor scale, bias;     /* contiguous vectors with an element for each index along the axis; null data:
                                            1 and 0 */
} quantization_layer_parameters;

/* Quantizes or dequantizes i_desc.data, and writes the result to o_desc.data. Strides count elements from one batch
   item to the next. Returns 0 on success. On failure logs an error, writes nothing and returns -1. */
VELT_API int VELTDirectApplyQuantizer(const quantization_layer_parameters* layer, const filter_parameters* parameters,
                                      size_t batch_size, size_t input_stride, size_t output_stride);

/* Dequantizes `count` bit-packed values of 1, 2, 4 or 8 bits to fp16: output[i] = value[i] * scale + bias. The first
   value is in the lowest bits. With an indexed type, values are indices into `lut`, a table with an fp16 entry for each
   index; other types ignore `lut`. int1 stands for +1 and -1. `output` must not alias `input`. Returns 0 on success. On
   failure logs an error, writes nothing and returns -1. */
VELT_API int VELTDequantize(uint64_t count, VELTDataType input_type, VELTDataType output_type, const void* lut,
                            const void* input, void* output, float scale, float bias);

#ifdef __cplusplus
}
#endif
#endif
