/* The fully connected layer: y = activation(W x + bias) for every row of a batch. */
#ifndef VELT_FULLY_CONNECTED_H
#define VELT_FULLY_CONNECTED_H

#include <velt/functions.h>
#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* I inputs, O outputs.
   i_desc, o_desc  vectors of I and O elements. size[1] is the number of rows, 0 being an empty batch for direct calls,
                   stride[1] their distance. An image of one row, one column or one pixel counts as a vector.
   w_desc          VELTDataLayoutRowMajorMatrix of sizes (I, O), or VELTDataLayoutColumnMajorMatrix of sizes (O, I)
   bias            a vector of O elements; no data: no bias

   Inputs are fp32, fp16, bf16, int8 or int16; integers take weights of their own type or floating-point ones. Outputs
   are fp32, fp16 or bf16, those in fp16 without bias and activation. The bias is fp32. Gradients are fp32 or bf16;
   describe that of the weights in one of their two layouts, since others are written transposed. */
typedef struct {
  VELTNDArrayDescriptor i_desc;
  VELTNDArrayDescriptor w_desc;
  VELTNDArrayDescriptor o_desc;
  VELTNDArrayDescriptor bias;
  VELTActivation activation;
} fully_connected_layer_parameters;

/* The layer as a filter; null, with a message, for a description that is not sound. Weights and bias are copied,
   unless the flags hold VELTFlagsUseClientPtr, as those of a layer that is trained must: a copy learns nothing. The
   batch count is that of later calls, as far as it is known. */
VELT_API VELTFilter VELTFilterCreateLayerFullyConnected(const fully_connected_layer_parameters* layer,
                                                        const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateBatchLayerFullyConnected(const fully_connected_layer_parameters* layer,
                                                             const filter_parameters* parameters, size_t batch_count);

/* The same without a filter, once, for the i_desc.size[1] rows at i_desc.data; o_desc.data has room for as many. */
VELT_API int VELTDirectApplyFullyConnectedBatch(const fully_connected_layer_parameters* layer,
                                                const filter_parameters* parameters);

/* The first generation of the interface. */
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
  const float* data_table; /* of indexed types */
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
