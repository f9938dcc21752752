/* Attention with several heads. The layers are not built yet: every function refuses, and the records get their
   fields with them. */
#ifndef VELT_ATTENTION_H
#define VELT_ATTENTION_H

#include <velt/types.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct multihead_attention_layer_parameters multihead_attention_layer_parameters;
typedef struct multihead_attention_projection multihead_attention_projection;

VELT_API VELTFilter VELTFilterCreateLayerMultiheadAttention(const multihead_attention_layer_parameters* layer,
                                                            const filter_parameters* parameters);

/* Masks, cache and workspace may be null. Sizes are capacities; a call without memory answers what is needed. */
VELT_API int VELTApplyMultiheadAttention(VELTFilter filter, size_t batch_size, const void* query, size_t query_stride,
                                         const void* key, size_t key_stride, const VELTNDArrayDescriptor* key_mask,
                                         size_t key_mask_stride, const void* value, size_t value_stride, void* output,
                                         size_t output_stride, const VELTNDArrayDescriptor* add_to_attention,
                                         size_t* backprop_cache_size, void* backprop_cache, size_t* workspace_size,
                                         void* workspace);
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
