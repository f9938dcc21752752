// The classic multi-head attention layer. Matrices between its steps have their positions side by side: element (i, j)
// of a matrix of R positions is at i + j * R.
#pragma once

#include "foundation/filter.h"
#include "foundation/view.h"
#include "ops/random/classic/dropout_filter.h"

#include <velt/attention.h>

#include <array>

namespace velt {

// A linear map of queries, keys or values for every head, [rows, columns, heads]. What it makes has a matrix for each
// head, one behind the other.
struct head_projection {
  view input;                                // [positions, rows]
  view weights, bias;                        // the bias is [columns, heads], or has no data
  bool all_heads;                            // the heads' columns follow each other: one wide product serves them all
  VELTDataType type;                         // of what it makes

  size_t columns() const { return weights.size[1]; }
};

// What a forward pass keeps for the backward pass, in the order of the cache.
enum attention_slot : size_t {
  head_outputs,                              // [T, heads * d_value]
  attention_weights,                         // [T, S'] for each head
  dropped_attention,                         // the same after dropout
  projected_values,                          // [S', d_value] for each head
  projected_keys,
  projected_queries,                         // [T, d_key] for each head
  dropout_states,
  attention_slots
};

struct multihead_attention_filter : filter_record {
  size_t heads, target_length, source_length;
  head_projection query, key, value;
  view key_extra, value_extra;               // a further position for each head, [columns, heads], or no data
  bool add_zero;                             // and one of zeros behind it
  view output, output_weights, output_bias;
  VELTDataType score_type, head_type;        // of scores and attention weights, and of what the heads answer
  size_t workspace_bytes;                    // that callers are asked for
  dropout_filter* dropout;                   // or null
  filter_parameters parameters;

  // A layer that is made to ask for sizes may have none.
  bool has_weights() const {
    return query.weights.data && key.weights.data && value.weights.data && output_weights.data;
  }
  // S': the source's positions and those that were added.
  size_t all_keys() const { return source_length + (key_extra.data != nullptr) + add_zero; }
  // A bias of keys moves all scores of a query alike, which changes nothing unless there are other positions.
  bool uses_key_bias() const { return key.bias.data && all_keys() != source_length; }
  VELTDataType slot_type(attention_slot slot) const;
  // Positions and columns of the matrix that each head has there.
  std::pair<size_t, size_t> slot_size(attention_slot slot) const;
  size_t slot_elements(attention_slot slot) const;       // of one item
  size_t slot_bytes(attention_slot slot) const;          // of one item; 0 for a slot that the layer doesn't have
  size_t cache_bytes() const;                            // of one item
};

extern const filter_family multihead_attention_family;

// Null, with a message, for a layer that is not sound.
multihead_attention_filter* multihead_attention_filter_create(const multihead_attention_layer_parameters& layer,
                                                              const filter_parameters* parameters);
void multihead_attention_filter_destroy(multihead_attention_filter* filter);      // null is ignored
void log_multihead_attention_parameters(const multihead_attention_filter& filter);

// --- Calls -------------------------------------------------------------------------------------------------------

// Inputs of a batch, with the distance of its items in elements.
struct attention_input {
  const void* data;
  size_t stride;
};

struct attention_call {
  size_t batch_size;
  attention_input query, key, value;
  attention_input output;                    // written by the forward pass
  const VELTNDArrayDescriptor* key_mask;
  size_t key_mask_stride;                    // in bytes
  const VELTNDArrayDescriptor* add_to_attention;
};

// Memory that a caller brings or asks the size of. Nothing is kept in a workspace, but its size stands in callers'
// plans.
struct caller_memory {
  size_t* size;
  void* data;
};

// 0; -1, with a message, for arguments that don't fit and without memory.
int multihead_attention_filter_apply(const multihead_attention_filter& filter, const attention_call& call,
                                     const caller_memory& cache, const caller_memory& workspace);

struct attention_gradients {
  const multihead_attention_projection *query, *key, *value, *output;
  const VELTNDArrayDescriptor *key_extra, *value_extra;  // or null
};
int multihead_attention_filter_apply_backward(const multihead_attention_filter& filter, const attention_call& call,
                                              const attention_gradients& gradients, const void* cache,
                                              size_t cache_size, const caller_memory& workspace);

}  // namespace velt
