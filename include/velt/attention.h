/* Multi-head attention layers. */
#ifndef VELT_ATTENTION_H
#define VELT_ATTENTION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Layout of weights with the sizes {rows, columns, heads}: each row holds the columns of all heads, one head after
   another. */
enum { VELTDataLayoutHeadsInterleaved3D = 0x30003 };

/* One of the four linear projections of a layer (query, key, value, output), or the gradients of a projection. */
typedef struct multihead_attention_projection {
  VELTNDArrayDescriptor target_desc; /* shape of the projection's input; in `output`, of the layer's result. Only
                                        gradients use its data */
  VELTNDArrayDescriptor weights;     /* owned by the caller, like the bias, and read at every call */
  VELTNDArrayDescriptor bias;        /* null data: no bias */
} multihead_attention_projection;

/* Shapes are those of one batch item: T queries of d_model elements, S keys of k_dim and S values of v_dim elements.
   Each of the `heads` heads projects queries and keys to d_key elements, and values to d_value. [a, b] stands for
   size[0] = a and size[1] = b. Exception: swap both sizes of a VELTDataLayoutRowMajorMatrix, so T contiguous queries
   have size = {d_model, T}.
   Tensors are fp32, fp16 or bf16. fp32 can be mixed with one of the other types, such as fp32 weights with bf16 inputs.
   Describe parameters from PyTorch as they are: each third of in_proj_weight (query, key, value) as
   VELTDataLayout3DLastMajor, each third of in_proj_bias and out_proj.weight as VELTDataLayout2DLastMajor. */
typedef struct multihead_attention_layer_parameters {
  multihead_attention_projection query; /* [T, d_model], weights [d_model, d_key, heads], bias [d_key, heads] */
  multihead_attention_projection key;   /* [S, k_dim], weights [k_dim, d_key, heads], bias [d_key, heads] */
  multihead_attention_projection value; /* [S, v_dim], weights [v_dim, d_value, heads], bias [d_value, heads] */
  bool add_zero_attn;                   /* adds a key and a value of zeros to every head */
  VELTNDArrayDescriptor key_attn_bias;  /* an additional key for each head, [d_key, heads]; null data: none */
  VELTNDArrayDescriptor value_attn_bias;  /* the value of this key, [d_value, heads] */
  multihead_attention_projection output;  /* [T, d_model], weights [heads * d_value, d_model], bias [d_model] */
  float dropout;                        /* dropout rate of the attention weights, in every call. For validation, set it
                                           to 0 with VELTGetPointer */
  uint32_t seed;
} multihead_attention_layer_parameters;

/* Creates a layer, or logs an error and returns null if the description isn't valid. */
VELT_API VELTFilter VELTFilterCreateLayerMultiheadAttention(const multihead_attention_layer_parameters* layer,
                                                            const filter_parameters* parameters);

/* Applies the layer to a batch, and returns 0 on success; otherwise logs an error and returns another value. Strides
   count elements from one batch item to the next; only key_mask_stride counts bytes. `key_mask` is null, or a boolean
   vector of S elements: keys where it is 1 are ignored. `add_to_attention` is null, or a tensor [T, S], [heads, T, S]
   or [batch, heads, T, S]: numbers that are added to the scores, or booleans that are true where a score is ignored.
   `backprop_cache` receives the intermediate results that the backward call reads. Cache and workspace are optional:
   pass null for the buffer and for its size. Otherwise the size is the capacity of the buffer in bytes. If only the
   buffer is null, the call sets the size to the bytes required, and computes nothing. */
VELT_API int VELTApplyMultiheadAttention(VELTFilter filter, size_t batch_size, const void* query, size_t query_stride,
                                         const void* key, size_t key_stride, const VELTNDArrayDescriptor* key_mask,
                                         size_t key_mask_stride, const void* value, size_t value_stride, void* output,
                                         size_t output_stride, const VELTNDArrayDescriptor* add_to_attention,
                                         size_t* backprop_cache_size, void* backprop_cache, size_t* workspace_size,
                                         void* workspace);
/* Computes gradients. output_param_delta->target_desc is the gradient of the output. The gradients of inputs, weights
   and biases are written to the data of the four projections: data is required for inputs and weights, and optional for
   biases. In each target_desc, stride[2] counts elements from one batch item to the next. The gradient of an input may
   alias this input. If the same tensor is passed as several inputs, their gradients may share one buffer, which
   receives the sum; their flags must then be equal. */
VELT_API int VELTApplyMultiheadAttentionBackward(VELTFilter filter, size_t batch_size, const void* query,
                                                 size_t query_stride,
                                                 const multihead_attention_projection* query_param_delta,
                                                 const void* key, size_t key_stride,
                                                 const VELTNDArrayDescriptor* key_mask, size_t key_mask_stride,
                                                 const multihead_attention_projection* key_param_delta,
                                                 const void* value, size_t value_stride,
                                                 const multihead_attention_projection* value_param_delta,
                                                 const VELTNDArrayDescriptor* add_to_attention,
                                                 const VELTNDArrayDescriptor* key_attn_bias_delta,
                                                 const VELTNDArrayDescriptor* value_attn_bias_delta, const void* output,
                                                 size_t output_stride,
                                                 const multihead_attention_projection* output_param_delta,
                                                 size_t backprop_cache_size, const void* backprop_cache,
                                                 size_t* workspace_size, void* workspace);

#ifdef __cplusplus
}
#endif
#endif
