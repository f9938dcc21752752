/* Tensors between floats and integers, with a scale and a bias for everything or for each place along one axis. */
#ifndef VELT_QUANTIZATION_H
#define VELT_QUANTIZATION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef uint32_t VELTQuantizerFunction;
enum {
  VELTQuantize = 0,    /* rounds in * scale + bias to the nearest even integer within range; a NaN gives 0 */
  VELTDeQuantize = 1   /* (in - bias) / scale */
};

/* Tensors of fp32, fp16, bf16 or int32 on one side, and of 8, 16 or 32-bit integers on the other; both have one layout
   that is not first-major, and equal sizes. */
typedef struct quantization_layer_parameters {
  uint32_t axis_mask;                    /* the axis along which scale and bias differ: bit k for size[k], the next one
                                            for the items of a batch; 0: one scale and bias for all */
  VELTQuantizerFunction function;
  VELTNDArrayDescriptor i_desc, o_desc;  /* of one item */
  VELTNDArrayDescriptor scale, bias;     /* vectors without gaps; without data 1 and 0 */
} quantization_layer_parameters;

/* Strides count elements from one item to the next. 0, or -1 after a message, with nothing written. */
VELT_API int VELTDirectApplyQuantizer(const quantization_layer_parameters* layer, const filter_parameters* parameters,
                                      size_t batch_size, size_t input_stride, size_t output_stride);

/* output[i] = value of code i * scale + bias, in fp16, for packed codes of 1, 2, 4 or 8 bits, the first one in the
   lowest bits. An indexed type stands for the entries of `lut`, which has one for every code and is fp16; other types
   ignore it. The codes of int1 are +1 and -1. 0, or -1 after a message, with nothing written. */
VELT_API int VELTDequantize(uint64_t count, VELTDataType input_type, VELTDataType output_type, const void* lut,
                            const void* input, void* output, float scale, float bias);

#ifdef __cplusplus
}
#endif
#endif
