/* Attention with several heads, as a classic layer. */
#ifndef VELT_ATTENTION_H
#define VELT_ATTENTION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Weights [rows, columns, heads] whose rows hold the columns of all heads, one head after the other. */
enum { VELTDataLayoutHeadsInterleaved3D = 0x30003 };

/* One of the four linear maps of the layer, or its gradients. */
typedef struct multihead_attention_projection {
  VELTNDArrayDescriptor target_desc; /* what the map reads, or what the last one writes; its data counts in gradients */
  VELTNDArrayDescriptor weights;     /* these and the bias stay the caller's, and are read at every call */
  VELTNDArrayDescriptor bias;        /* without data there is none */
} multihead_attention_projection;

/* Sizes are those of one item: T queries of d_model values, S keys of k_dim and S values of v_dim, and `heads` heads
   that compare d_key and sum d_value values. Dimension 0 is listed first. */
typedef struct multihead_attention_layer_parameters {
  multihead_attention_projection query; /* [T, d_model], weights [d_model, d_key, heads], bias [d_key, heads] */
  multihead_attention_projection key;   /* [S, k_dim], weights [k_dim, d_key, heads], bias [d_key, heads] */
  multihead_attention_projection value; /* [S, v_dim], weights [v_dim, d_value, heads], bias [d_value, heads] */
  bool add_zero_attn;                   /* a further key and value of zeros for every head */
  VELTNDArrayDescriptor key_attn_bias;  /* a further key for each head, [d_key, heads]; without data there is none */
  VELTNDArrayDescriptor value_attn_bias;  /* and its value, [d_value, heads] */
  multihead_attention_projection output;  /* [T, d_model], weights [heads * d_value, d_model], bias [d_model] */
  float dropout;                        /* of the attention weights, in every call; 0 for none, which VELTGetPointer can
                                           set for the time of a validation */
  uint32_t seed;
} multihead_attention_layer_parameters;

/* Null, with a message, for a description that is not sound. */
VELT_API VELTFilter VELTFilterCreateLayerMultiheadAttention(const multihead_attention_layer_parameters* layer,
                                                            const filter_parameters* parameters);

/* Items of a batch are strides apart, in elements; those of the mask in bytes. `key_mask` leaves out the keys where
   it is 1. `add_to_attention`, [T, S], [heads, T, S] or [batch, heads, T, S], is added to the scores, or leaves out
   pairs where it is true. Both may be null.
   The cache is what the backward call reads. Sizes are capacities: a size without memory receives what is needed, and
   nothing is computed. 0; another value, with a message, for a failure. */
VELT_API int VELTApplyMultiheadAttention(VELTFilter filter, size_t batch_size, const void* query, size_t query_stride,
                                         const void* key, size_t key_stride, const VELTNDArrayDescriptor* key_mask,
                                         size_t key_mask_stride, const void* value, size_t value_stride, void* output,
                                         size_t output_stride, const VELTNDArrayDescriptor* add_to_attention,
                                         size_t* backprop_cache_size, void* backprop_cache, size_t* workspace_size,
                                         void* workspace);
/* The gradients of all that the layer reads, from that of its output, which is output_param_delta->target_desc. All
   four projections must be given, with data for inputs and weights; biases are optional. The entry behind the sizes of
   a target_desc, stride[2], is the distance of items. An input that is read twice may have one buffer for the sum of
   its gradients, with the same flags each time, and that of an input may take its place. */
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
