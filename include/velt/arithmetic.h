/* Element-wise arithmetic, as a layer with broadcasting and gradients, and element-wise comparisons. */
#ifndef VELT_ARITHMETIC_H
#define VELT_ARITHMETIC_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Whether an operand has one tensor per batch item, or one tensor for the whole batch. */
typedef uint32_t VELTDescriptorType;
enum {
  VELTConstant = 0,  /* one tensor for the whole batch, without a gradient */
  VELTSample = 1,    /* one tensor per batch item */
  VELTTrainable = 2  /* one tensor for the whole batch; its gradient is the sum over the batch items */
};

/* The operands of functions with one, two and three inputs. The data pointers of the descriptors are not used;
   VELTArithmeticFilterApplyBatch takes the data. All operands have the same type: fp32, fp16 or bf16. Exception: the
   first input of VELTArithmeticSelect, the condition, is boolean.
   Inputs are broadcast to the shape of the output: dimensions of size 1 are repeated. An input of lower rank is aligned
   at the contiguous dimension, as in NumPy: a vector of 3 elements is added to each row of 3. If the output has a
   FirstMajor layout, inputs need the same rank: {1, 3} instead of {3}. */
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
  const void* arithmetic_function_fields;  /* points to arithmetic_unary_fields, arithmetic_binary_fields or
                                              arithmetic_ternary_fields, by the number of inputs */
  VELTActivation activation;               /* applied to the result */
} arithmetic_layer_parameters;

/* Creates a layer. If the data types differ or the shapes can't be broadcast, logs an error and returns null. */
VELT_API VELTFilter VELTFilterCreateLayerArithmetic(const arithmetic_layer_parameters* layer,
                                                    const filter_parameters* parameters);

/* Applies the layer to a batch. `in` and `in_stride` have an entry for each input. Strides count elements from one
   batch item to the next; `in_stride` may be null for a batch of one. `out` may alias an input (in-place operation)
   that has the same descriptor and VELTDescriptorType as the output. */
VELT_API int VELTArithmeticFilterApplyBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                            const void** in, const size_t* in_stride, void* out, size_t out_stride);

/* Computes the gradients of all inputs that aren't VELTConstant. `in_delta` has an entry for each input. It is null for
   constant ones; all others need memory, even if you don't need their gradients. `in` and `out` are the data of the
   forward call; they may be null if the gradients don't depend on them, as in sums without activation. If any gradient
   depends on an input, as in products, pass all inputs.
   The data of an `in_delta` may alias that of `out_delta` (in-place operation) for sums, products, select, negate,
   sign, rounding and the dividend of a division, and if `out` is passed, for sqrt, rsqrt, exp, exp2, tanh and recip.
   For other functions, this requires a layer with an activation. The call fails if a gradient needs an input that the
   forward call has overwritten in place. */
VELT_API int VELTArithmeticFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, size_t number_of_inputs,
                                                    const void** in, const size_t* in_stride,
                                                    VELTNDArrayDescriptor** in_delta, const size_t* in_delta_stride,
                                                    const void* out, size_t out_stride,
                                                    const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride);

/* Compares two tensors of the same type (fp32, fp16, bf16, int32 or boolean), and returns 0 on success. `out` is
   boolean. It may alias a boolean input that isn't broadcast. Dimensions of size 1 are broadcast. An input of lower
   rank is aligned at the end of size[], unlike in arithmetic layers: if `out` has the sizes {4, 3}, a vector has 3
   elements in any layout. Exception: for a VELTDataLayoutRowMajorMatrix with these sizes, a vector is a row of 4. */
VELT_API int VELTCompareTensor(const VELTNDArrayDescriptor* in0, const VELTNDArrayDescriptor* in1,
                               VELTComparisonOperator op, const VELTNDArrayDescriptor* out);

#ifdef __cplusplus
}
#endif
#endif
