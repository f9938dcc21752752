/* Matrix products and tensor contractions of fp32, fp16 and bf16 tensors. No call mixes fp16 with bf16. */
#ifndef VELT_MATMUL_H
#define VELT_MATMUL_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A contraction of two tensors, written as an index expression such as "a_*ik, b_*kj -> c_*ij" (as in einsum). Each
   letter names a dimension, in the order of size[]: in a LastMajor layout, the contiguous one comes first. Exception:
   in a VELTDataLayoutRowMajorMatrix, it comes last. Letters missing in the output must be in both inputs, and are
   summed over. A '*' at the start or the end stands for all other dimensions, which are broadcast. An input named w is
   a weight: every call reads it from the data of its descriptor, which must stay valid as long as the layer. If both
   inputs have the same name, they are the same tensor. beta is 0, or 1 to accumulate into the output. */
typedef struct {
  const char* operation;
  float alpha;
  float beta;
  VELTNDArrayDescriptor a_desc;
  VELTNDArrayDescriptor b_desc;
  VELTNDArrayDescriptor o_desc;
} tensor_contraction_layer_parameters;

/* Gram matrix: G[f, c, ...] = alpha * sum over i and j of x[i, j, f, ...] * x[i, j, c, ...] */
typedef struct {
  float alpha;
  VELTNDArrayDescriptor i_desc;
  VELTNDArrayDescriptor o_desc;
} gram_layer_parameters;

/* C = alpha * A * B + beta * C, where beta is 0 or 1. Rows and columns are the last two entries of size[]: {..., rows,
   columns}, but {columns, rows} in a VELTDataLayoutRowMajorMatrix. All other dimensions are broadcast. */
typedef struct {
  float alpha;
  float beta;
  bool transpose_a;
  bool transpose_b;
  bool quadratic; /* A and B are the same tensor */
  bool a_is_weights;
  bool b_is_weights;
  VELTNDArrayDescriptor a_desc;
  VELTNDArrayDescriptor b_desc;
  VELTNDArrayDescriptor c_desc;
} broadcast_matmul_layer_parameters;

/* Create a layer, or log an error and return null if the description isn't valid. Call the layer with
   VELTFilterApplyBatch if one input is a weight or both are the same tensor, otherwise with
   VELTFilterApplyTwoInputBatch. */
VELT_API VELTFilter VELTFilterCreateLayerTensorContraction(const tensor_contraction_layer_parameters* layer,
                                                           const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateLayerGram(const gram_layer_parameters* layer, const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateLayerBroadcastMatMul(const broadcast_matmul_layer_parameters* layer,
                                                         const filter_parameters* parameters);

/* VELTMatMul and VELTDirectApplyBroadcastMatMul compute C = alpha * A * B on the data of the descriptors. They return 0
   on success; otherwise they log an error and return another value. Descriptors have the sizes {..., rows, columns},
   but {columns, rows} in a VELTDataLayoutRowMajorMatrix. `workspace` is null, or memory of VELTMatMulWorkspaceSize()
   bytes; this function returns a negative value on failure. */
VELT_API int64_t VELTMatMulWorkspaceSize(bool transpose_a, bool transpose_b, float alpha,
                                         const VELTNDArrayDescriptor* a, const VELTNDArrayDescriptor* b,
                                         const VELTNDArrayDescriptor* c, const filter_parameters* parameters);
VELT_API int VELTMatMul(bool transpose_a, bool transpose_b, float alpha, const VELTNDArrayDescriptor* a,
                        const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* c, void* workspace,
                        const filter_parameters* parameters);
VELT_API int VELTDirectApplyBroadcastMatMul(bool transpose_a, bool transpose_b, float alpha,
                                            const VELTNDArrayDescriptor* a, const VELTNDArrayDescriptor* b,
                                            const VELTNDArrayDescriptor* c, const filter_parameters* parameters);

/* Always log an error and return -1: these functions need other hardware. */
VELT_API int VELTSGemvDiscontiguousDWS(size_t n, size_t reserved, const void* a, const void* x, void* y,
                                       size_t capacity);
VELT_API int VELTSGemvDWS(size_t n, size_t reserved, const void* a, size_t reserved_too, const void* x, void* y,
                          size_t capacity);

#ifdef __cplusplus
}
#endif
#endif
