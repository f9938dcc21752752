/* Matrix products. */
#ifndef VELT_MATMUL_H
#define VELT_MATMUL_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* One index expression over two tensors, such as "a_*ik, b_*kj -> c_*ij": each letter names a dimension, letters
   that the output lacks must be in both inputs and are summed over, and '*' at the start or the end stands for all
   other dimensions, which are broadcast. An input named w is a weight: its data stays the caller's and is read at every
   call. Equal names of the inputs mean one tensor. beta is 0, or 1 to add to the output. */
typedef struct {
  const char* operation;
  float alpha;
  float beta;
  VELTNDArrayDescriptor a_desc;
  VELTNDArrayDescriptor b_desc;
  VELTNDArrayDescriptor o_desc;
} tensor_contraction_layer_parameters;

/* G[f, c, ...] = alpha * the sum over i and j of x[i, j, f, ...] * x[i, j, c, ...] */
typedef struct {
  float alpha;
  VELTNDArrayDescriptor i_desc;
  VELTNDArrayDescriptor o_desc;
} gram_layer_parameters;

/* C = alpha * A * B + beta * C over the last two dimensions, with all others broadcast. */
typedef struct {
  float alpha;
  float beta;
  bool transpose_a;
  bool transpose_b;
  bool quadratic; /* A and B are one tensor */
  bool a_is_weights;
  bool b_is_weights;
  VELTNDArrayDescriptor a_desc;
  VELTNDArrayDescriptor b_desc;
  VELTNDArrayDescriptor c_desc;
} broadcast_matmul_layer_parameters;

/* Null, with a message, for descriptions that are not sound. */
VELT_API VELTFilter VELTFilterCreateLayerTensorContraction(const tensor_contraction_layer_parameters* layer,
                                                           const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateLayerGram(const gram_layer_parameters* layer, const filter_parameters* parameters);
VELT_API VELTFilter VELTFilterCreateLayerBroadcastMatMul(const broadcast_matmul_layer_parameters* layer,
                                                         const filter_parameters* parameters);

/* C = alpha * A * B on the data of the descriptors. size[0] counts the rows, in a VELTDataLayoutRowMajorMatrix the
   columns. 0; another value, with a message, for a failure. A workspace of the size that VELTMatMulWorkspaceSize
   answers may be given; null is as good. The size is negative for a failure. */
VELT_API int64_t VELTMatMulWorkspaceSize(bool transpose_a, bool transpose_b, float alpha,
                                         const VELTNDArrayDescriptor* a, const VELTNDArrayDescriptor* b,
                                         const VELTNDArrayDescriptor* c, const filter_parameters* parameters);
VELT_API int VELTMatMul(bool transpose_a, bool transpose_b, float alpha, const VELTNDArrayDescriptor* a,
                        const VELTNDArrayDescriptor* b, const VELTNDArrayDescriptor* c, void* workspace,
                        const filter_parameters* parameters);
VELT_API int VELTDirectApplyBroadcastMatMul(bool transpose_a, bool transpose_b, float alpha,
                                            const VELTNDArrayDescriptor* a, const VELTNDArrayDescriptor* b,
                                            const VELTNDArrayDescriptor* c, const filter_parameters* parameters);

/* Matrix-vector products of processors that this library does not serve. y is the last pointer: n floats in a
   buffer of `capacity` bytes, which must hold them rounded up to 256 bytes. Always -1, with a message that names
   the first fault, or says that the operation is not supported; y is never written. */
VELT_API int VELTSGemvDiscontiguousDWS(size_t n, size_t reserved, const void* a, const void* x, void* y,
                                       size_t capacity);
VELT_API int VELTSGemvDWS(size_t n, size_t reserved, const void* a, size_t reserved_too, const void* x, void* y,
                          size_t capacity);

#ifdef __cplusplus
}
#endif
#endif
