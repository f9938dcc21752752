// The C functions for multi-head attention layers.
#include "filters/trace/traced_call.h"
#include "foundation/report_exception.h"
#include "ops/attention/classic/attention_filter.h"

using namespace velt;

namespace {

const multihead_attention_filter* check_attention_filter(VELTFilter filter) {
  if (filter && as_filter_base(filter)->type == filter_type::multihead_attention)
    return static_cast<const multihead_attention_filter*>(as_filter_base(filter));
  return report_failure<nullptr>("Invalid filter");
}

}  // namespace

VELTFilter VELTFilterCreateLayerMultiheadAttention(const multihead_attention_layer_parameters* layer,
                                                   const filter_parameters* parameters) try {
  return layer ? multihead_attention_filter_create(*layer, parameters)
               : report_failure<nullptr>("Layer parameters must not be NULL");
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes a multi-head attention layer for a batch. `add_to_attention` is added to the scores of all pairs of a query
// and a key, and keys in `key_mask` are ignored. `backprop_cache` receives the intermediate results that the backward
// call reads. Strides are the distances between batch items, in elements, except that `key_mask_stride` is in bytes.
//
// The cache and the workspace are optional: a buffer and its size may both be null. If only the buffer is null, the
// call stores the required number of bytes in `*backprop_cache_size` or `*workspace_size`, and computes nothing.
int VELTApplyMultiheadAttention(VELTFilter filter, size_t batch_size, const void* query, size_t query_stride,
                                const void* key, size_t key_stride, const VELTNDArrayDescriptor* key_mask,
                                size_t key_mask_stride, const void* value, size_t value_stride, void* output,
                                size_t output_stride, const VELTNDArrayDescriptor* add_to_attention,
                                size_t* backprop_cache_size, void* backprop_cache, size_t* workspace_size,
                                void* workspace) try {
  const multihead_attention_filter* const layer = check_attention_filter(filter);
  if (!layer) return -1;
  if (!check_batch_size(batch_size, {query_stride, key_stride, key_mask_stride, value_stride, output_stride}))
    return -1;
  log_multihead_attention_parameters(*layer);
  const traced_call trace("MultiheadAttention", layer, "FWD", batch_size);
  return multihead_attention_filter_apply(*layer,
                                          {.batch_size = batch_size,
                                           .query = {query, query_stride},
                                           .key = {key, key_stride},
                                           .value = {value, value_stride},
                                           .output = {output, output_stride},
                                           .key_mask = key_mask,
                                           .key_mask_stride = key_mask_stride,
                                           .add_to_attention = add_to_attention},
                                          {backprop_cache_size, backprop_cache}, {workspace_size, workspace});
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradients of a multi-head attention layer. Arguments that end in `_delta` are gradients.
// `backprop_cache` has intermediate results that the forward call has stored. The masks are ignored: the attention
// weights in the cache are 0 where a score was masked, and the masks themselves have no gradient. If `workspace` is
// null but `workspace_size` isn't, only stores the required number of bytes there.
int VELTApplyMultiheadAttentionBackward(
    VELTFilter filter, size_t batch_size, const void* query, size_t query_stride,
    const multihead_attention_projection* query_param_delta, const void* key, size_t key_stride,
    const VELTNDArrayDescriptor* /*key_mask*/, size_t /*key_mask_stride*/,
    const multihead_attention_projection* key_param_delta, const void* value, size_t value_stride,
    const multihead_attention_projection* value_param_delta, const VELTNDArrayDescriptor* /*add_to_attention*/,
    const VELTNDArrayDescriptor* key_attn_bias_delta, const VELTNDArrayDescriptor* value_attn_bias_delta,
    const void* output, size_t output_stride, const multihead_attention_projection* output_param_delta,
    size_t backprop_cache_size, const void* backprop_cache, size_t* workspace_size, void* workspace) try {
  const multihead_attention_filter* const layer = check_attention_filter(filter);
  if (!layer) return -1;
  if (!check_batch_size(batch_size, {query_stride, key_stride, value_stride})) return -1;
  log_multihead_attention_parameters(*layer);
  const traced_call trace("MultiheadAttention", layer, "BWD", batch_size);
  return multihead_attention_filter_apply_backward(
      *layer,
      {.batch_size = batch_size,
       .query = {query, query_stride},
       .key = {key, key_stride},
       .value = {value, value_stride},
       .output = {output, output_stride},
       .key_mask = nullptr,
       .key_mask_stride = 0,
       .add_to_attention = nullptr},
      {query_param_delta, key_param_delta, value_param_delta, output_param_delta, key_attn_bias_delta,
       value_attn_bias_delta},
      backprop_cache, backprop_cache_size, {workspace_size, workspace});
} catch (const std::exception& exception) { return report_exception(exception); }
