// The classic multi-head attention layer. Intermediate matrices are column-major: element (i, j) of a matrix with R
// positions is at i + j * R.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"
#include "ops/random/classic/dropout_filter.h"

#include <velt/attention.h>

#include <array>

namespace velt {

// Projects the input to the queries, keys or values of all heads. Weights have the shape [rows, columns, heads]. The
// result has a contiguous matrix for each head.
struct head_projection {
  view input;                                // [positions, rows]
  view weights, bias;                        // `bias` is [columns, heads], or has no data
  bool merges_heads;                         // heads are adjacent in `weights`, so one product computes all of them
  VELTDataType output_type;                  // of the result

  size_t columns() const { return weights.size[1]; }
};

// Matrices that a forward pass stores for the backward pass, in the order of the cache.
enum attention_slot : size_t {
  head_outputs,                              // [T, heads * d_value]
  attention_weights,                         // [T, S'] for each head
  dropped_attention,                         // `attention_weights` after dropout
  projected_values,                          // [S', d_value] for each head
  projected_keys,
  projected_queries,                         // [T, d_key] for each head
  dropout_states,
  attention_slot_count
};

struct multihead_attention_filter : filter_record {
  size_t heads, target_length, source_length;
  head_projection query, key, value;
  view extra_key, extra_value;               // an additional key and value for each head, [columns, heads], or no data
  bool adds_zero_key;                        // adds another key and value, which are 0
  view output, output_weights, output_bias;
  VELTDataType score_type, head_type;        // types of scores and attention weights, and of `head_outputs`
  size_t workspace_bytes;                    // size that callers are told to provide
  dropout_filter* dropout;                   // null without dropout
  filter_parameters parameters;

  // False for layers that callers only create to ask for sizes.
  bool has_weights() const {
    return query.weights.data && key.weights.data && value.weights.data && output_weights.data;
  }
  // S': the length of the source and the additional keys.
  size_t key_count() const { return source_length + (extra_key.data != nullptr) + adds_zero_key; }
  // The bias of keys adds the same number to all scores of a query, which doesn't change their softmax. It only matters
  // if there are additional keys.
  bool uses_key_bias() const { return key.bias.data && key_count() != source_length; }
  VELTDataType slot_type(attention_slot slot) const;
  // Returns the number of positions and columns of a head's matrix.
  std::pair<size_t, size_t> slot_size(attention_slot slot) const;
  size_t slot_elements(attention_slot slot) const;       // of one batch item
  size_t slot_bytes(attention_slot slot) const;          // of one batch item; 0 if the layer doesn't have the slot
  size_t cache_bytes() const;                            // of one batch item
};

extern const filter_family multihead_attention_family;

// Logs an error and returns null if the layer is invalid.
multihead_attention_filter* multihead_attention_filter_create(const multihead_attention_layer_parameters& layer,
                                                              const filter_parameters* parameters);
void multihead_attention_filter_destroy(multihead_attention_filter* filter);      // accepts null
void log_multihead_attention_parameters(const multihead_attention_filter& filter);

// --- Calls -------------------------------------------------------------------------------------------------------

// The data of a batch, and the distance of its items in elements.
struct attention_input {
  const void* data;
  size_t stride;
};

struct attention_call {
  size_t batch_size;
  attention_input query, key, value;
  attention_input output;                    // the forward pass writes it
  const VELTNDArrayDescriptor* key_mask;
  size_t key_mask_stride;                    // in bytes
  const VELTNDArrayDescriptor* add_to_attention;
};

// A buffer that the caller provides, or, if `data` is null, asks the size of. A workspace keeps nothing between calls.
// Callers rely on its size, though.
struct caller_buffer {
  size_t* size;
  void* data;
};

// Return 0, or -1 after logging an error if arguments are invalid or memory is exhausted.
int multihead_attention_filter_apply(const multihead_attention_filter& filter, const attention_call& call,
                                     const caller_buffer& cache, const caller_buffer& workspace);

struct attention_gradients {
  const multihead_attention_projection *query, *key, *value, *output;
  const VELTNDArrayDescriptor *extra_key, *extra_value;  // or null
};
int multihead_attention_filter_apply_backward(const multihead_attention_filter& filter, const attention_call& call,
                                              const attention_gradients& gradients, const void* cache,
                                              size_t cache_size, const caller_buffer& workspace);

}  // namespace velt
