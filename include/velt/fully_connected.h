/* Fully connected layers: y = activation(W x + bias) for each row x of a batch. */
#ifndef VELT_FULLY_CONNECTED_H
#define VELT_FULLY_CONNECTED_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A layer with I inputs and O outputs.
   i_desc, o_desc  vectors of I and O elements. size[1] is the number of rows, stride[1] counts elements from one row
                   to the next. An image with one row, one column or one pixel counts as a vector.
   w_desc          VELTDataLayoutRowMajorMatrix of sizes {I, O}, or VELTDataLayoutColumnMajorMatrix of sizes {O, I}
   bias            a vector of O elements; null data: no bias

   Inputs are fp32, fp16, bf16, int8 or int16. Weights have the same type or a floating-point one. Those of
   floating-point inputs can also have any other type, except UInt3 and UInt6. Weights of 1 to 8 bits save memory, but
   no time: a single row can take several times as long as with fp32 weights. Int8 without data_bias is the fastest.
   Exception: int8 weights with int8 inputs take 0.2 to 0.8 of the time on processors with AVX-512, if there are at
   least 256 inputs and 8 outputs.
   Outputs are fp32, fp16 or bf16; those in fp16 support neither bias nor activation. The bias is fp32. Gradients are
   fp32 or bf16. Describe the gradient of the weights in one of the two layouts of w_desc: other layouts receive it
   transposed.
   For hundreds of rows and more than a dozen outputs, VELTMatMul (velt/matmul.h) is faster, but rounds differently. */
typedef struct {
  VELTNDArrayDescriptor i_desc;
  VELTNDArrayDescriptor w_desc;
  VELTNDArrayDescriptor o_desc;
  VELTNDArrayDescriptor bias;
  VELTActivation activation;
} fully_connected_layer_parameters;

/* Create a layer, or log an error and return null if its description isn't valid. To train the layer, set
   VELTFlagsUseClientPtr. Without this flag, it keeps copies of weights and bias: updates have no effect, and no call
   reports an error.
   `batch_count` is the expected batch size of later calls, or 0 if it isn't known. */
VELT_API VELTFilter VELTFilterCreateLayerFullyConnected(const fully_connected_layer_parameters* layer,
                                                        const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateBatchLayerFullyConnected(const fully_connected_layer_parameters* layer,
                                                             const filter_parameters* parameters, size_t batch_count);

/* Applies a fully connected layer without creating it: reads i_desc.size[1] rows from i_desc.data (0 is an empty
   batch), and writes as many to o_desc.data. Returns 0 on success. */
VELT_API int VELTDirectApplyFullyConnectedBatch(const fully_connected_layer_parameters* layer,
                                                const filter_parameters* parameters);

/* Legacy interface, kept for existing programs. New ones use VELTFilterCreateLayerFullyConnected. */
typedef struct {
  uint64_t size;
  VELTDataType data_type;
  float data_scale;
  float data_bias;
} vector_descriptor;

typedef struct {
  const void* data;
  VELTDataType data_type;
  float data_scale;
  float data_bias;
  const float* data_table; /* lookup table of indexed types */
} layer_data;

typedef struct {
  uint64_t in_size;
  uint64_t out_size;
  layer_data weights; /* out_size rows of in_size elements */
  layer_data bias;
  VELTActivation activation;
} fully_connected_legacy_parameters;

VELT_API VELTFilter VELTFilterCreateFullyConnectedLayer(const vector_descriptor* input, const vector_descriptor* output,
                                                        const fully_connected_legacy_parameters* layer,
                                                        const filter_parameters* parameters);

#ifdef __cplusplus
}
#endif
#endif
