/* Arithmetic on whole tensors: a layer for batches, with broadcasting and gradients, and comparisons. */
#ifndef VELT_ARITHMETIC_H
#define VELT_ARITHMETIC_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* What an operand is to the items of a batch. */
typedef uint32_t VELTDescriptorType;
enum {
  VELTConstant = 0,  /* one tensor for all, without a gradient */
  VELTSample = 1,    /* one tensor for each */
  VELTTrainable = 2  /* one tensor for all; its gradient is the sum over the batch */
};

/* The operands of a function with one, two or three inputs. All are fp32, fp16 or bf16 and of one type; only the
   condition of VELTArithmeticSelect, its first input, is boolean. An input of size 1 is repeated along a longer
   dimension of the output. Data pointers are not read. */
typedef struct {
  VELTNDArrayDescriptor in;
  VELTDescriptorType in_type;
  VELTNDArrayDescriptor out;
  VELTDescriptorType out_type;
} arithmetic_unary_fields;

typedef struct {
  VELTNDArrayDescriptor in1;
  VELTDescriptorType in1_type;
  VELTNDArrayDescriptor in2;
  VELTDescriptorType in2_type;
  VELTNDArrayDescriptor out;
  VELTDescriptorType out_type;
} arithmetic_binary_fields;

typedef struct {
  VELTNDArrayDescriptor in1;
  VELTDescriptorType in1_type;
  VELTNDArrayDescriptor in2;
  VELTDescriptorType in2_type;
  VELTNDArrayDescriptor in3;
  VELTDescriptorType in3_type;
  VELTNDArrayDescriptor out;
  VELTDescriptorType out_type;
} arithmetic_ternary_fields;

typedef struct {
  VELTArithmeticFunctionCode arithmetic_function;
  const void* arithmetic_function_fields;  /* the record above that fits the function */
  VELTActivation activation;               /* applied to the result */
} arithmetic_layer_parameters;

/* Null, with a message, for operands that do not fit. */
VELT_API VELTFilter VELTFilterCreateLayerArithmetic(const arithmetic_layer_parameters* layer,
                                                    const filter_parameters* parameters);

/* One pointer and one stride per input. A batch of one needs no strides. The output may be one of the inputs if both
   have the same descriptor and type. */
VELT_API int VELTArithmeticFilterApplyBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                            const void** in, const size_t* in_stride, void* out, size_t out_stride);

/* The gradients of all inputs that are not constant, in `in_delta`; constant ones have null there. `in` and `out` are
   the data of the forward call. Functions that need none of them, such as sums, take null. A gradient that doesn't read
   its own input may take the place of the output's; one that needs an input which the output has replaced is
   refused. */
VELT_API int VELTArithmeticFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                    const void** in, const size_t* in_stride,
                                                    VELTNDArrayDescriptor** in_delta, const size_t* in_delta_stride,
                                                    const void* out, size_t out_stride,
                                                    const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

/* Compares two tensors of one type element by element; `out` is boolean. Sizes of 1 are repeated as above, but an input
   of fewer dimensions meets the last sizes of the output, not the fastest ones (in both a vector is a row of a
   VELTDataLayoutRowMajorMatrix). A boolean input that isn't repeated may be the output. */
VELT_API int VELTCompareTensor(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1,
                               VELTComparisonOperator op, const VELTNDArrayDescriptor* out);

#ifdef __cplusplus
}
#endif
#endif
