// The multi-head attention layer of the C interface, which runs without a graph. In the comments, T is the target
// length (the number of queries) and S' the number of keys. Intermediate matrices are column-major: element (i, j) of a
// matrix with R positions is at i + j * R.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"
#include "ops/random/classic/dropout_filter.h"

#include <velt/attention.h>

#include <array>

namespace velt {

// The projection of an input to the queries, keys or values of all heads. The weights have the shape [input columns,
// head columns, heads]. The result has a contiguous matrix for each head.
struct head_projection {
  view input;                                // [positions, input columns]
  view weights, bias;                        // `bias` is [head columns, heads], or has no data
  bool merges_heads;                         // one product computes all heads, whose weights are adjacent
  VELTDataType output_type;                  // type of the projected queries, keys or values

  size_t columns() const { return weights.size[1]; }
};

// The matrices that a forward pass keeps for the backward pass, in the order in which the cache stores them.
enum attention_tensor : size_t {
  head_outputs,                              // [T, heads * d_value]
  attention_weights,                         // [T, S'] for each head
  dropped_attention,                         // `attention_weights` after dropout
  projected_values,                          // [S', d_value] for each head
  projected_keys,
  projected_queries,                         // [T, d_key] for each head
  dropout_states,
  attention_tensor_count
};

struct multihead_attention_filter : filter_record {
  size_t heads, target_length, source_length;
  head_projection query, key, value;
  view extra_key, extra_value;               // optional key and value that are added to each head: [columns, heads]
  bool adds_zero_key;                        // each head gets one more key and value, which are 0
  view output, output_weights, output_bias;
  VELTDataType score_type, head_type;        // types of scores and attention weights, and of `head_outputs`
  size_t workspace_bytes;                    // in bytes: the size that callers are told to provide
  dropout_filter* dropout;                   // null if the layer has no dropout
  filter_parameters parameters;

  // Whether all weights have data. Callers who only want to know sizes may create layers without data.
  bool has_weights() const {
    return query.weights.data && key.weights.data && value.weights.data && output_weights.data;
  }
  // Returns S', the length of the source sequence plus the number of additional keys.
  size_t key_count() const {
    const size_t extra_keys = extra_key.data ? 1 : 0, zero_keys = adds_zero_key ? 1 : 0;
    return source_length + extra_keys + zero_keys;
  }
  // Whether the bias of the keys affects the result. It adds the same number to all scores of a query, which doesn't
  // change their softmax, unless there are additional keys.
  bool uses_key_bias() const { return key.bias.data && key_count() != source_length; }
  VELTDataType tensor_type(attention_tensor tensor) const;
  // Returns the number of positions and of columns of a head's matrix.
  std::pair<size_t, size_t> slot_size(attention_tensor tensor) const;
  size_t elements_per_item(attention_tensor tensor) const;   // of one batch item
  size_t bytes_per_item(attention_tensor tensor) const;   // of one batch item; 0 if the layer doesn't need the tensor
  size_t cache_bytes_per_item() const;                   // of one batch item
};

extern const filter_functions multihead_attention_family;

// Creates a multi-head attention layer. Returns null after logging an error if the layer is invalid.
multihead_attention_filter* multihead_attention_filter_create(const multihead_attention_layer_parameters& layer,
                                                              const filter_parameters* parameters);
void multihead_attention_filter_destroy(multihead_attention_filter* filter);      // ignores null
void log_multihead_attention_parameters(const multihead_attention_filter& filter);

// --- Calls -------------------------------------------------------------------------------------------------------

// A tensor with a batch dimension. `item_stride` is the distance between batch items in elements.
struct batched_data {
  const void* data;
  size_t item_stride;
};

struct attention_call {
  size_t batch_size;
  batched_data query, key, value;
  batched_data output;                       // written by the forward pass
  const VELTNDArrayDescriptor* key_mask;
  size_t key_mask_stride;                    // in bytes
  const VELTNDArrayDescriptor* add_to_attention;
};

// A buffer that the caller provides. If `data` is null, the filter stores the required size in `*size` instead of using
// the buffer. Nothing in a workspace is kept between calls.
struct caller_buffer {
  size_t* size;
  void* data;
};

// Computes the forward pass. Returns 0, or -1 after logging an error if arguments are invalid or memory is exhausted.
int multihead_attention_filter_apply(const multihead_attention_filter& filter, const attention_call& call,
                                     const caller_buffer& cache, const caller_buffer& workspace);

struct attention_gradients {
  const multihead_attention_projection *query, *key, *value, *output;
  const VELTNDArrayDescriptor *extra_key, *extra_value;  // or null
};
// Computes the gradients. Returns 0, or -1 after logging an error if arguments are invalid or memory is exhausted.
int multihead_attention_filter_apply_backward(const multihead_attention_filter& filter, const attention_call& call,
                                              const attention_gradients& gradients, const void* cache,
                                              size_t cache_size, const caller_buffer& workspace);

}  // namespace velt
