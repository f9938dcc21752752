// Finds attention in a graph that computes it as separate operations: the product of queries and keys, a scale, a mask,
// softmax, and the product with the values.
#pragma once

#include "foundation/call_memory.h"
#include "graph/ir/access.h"
#include "ops/matmul/records.h"

#include <span>

namespace velt {

struct attention_operations {
  velt_graph_matmul_params score_matmul, output_matmul;  // parameters of the two matrix products
  view queries, keys, values, out;                       // their shapes are in the parameters of the products
  view score_shape;                                      // shape of the scores, [..., queries, keys], without data
  std::span<std::byte> score_buffer, weight_buffer;      // workspace memory that is reserved for scores and softmax
  view scale, additive_mask, bias;                       // without data if the graph has no such operation
  bool divides_by_scale = false;                         // true: divide the scores by `scale`; false: multiply them
  // Scores are replaced by the scalar `fill_value` where the boolean mask has the value `filled_mask_value`.
  view boolean_mask, fill_value;
  bool filled_mask_value = false;
  // Number of rows of the product of attention weights and values, before they are split into heads. Several heads can
  // share values.
  size_t merged_rows = 0;
  size_t operation_count = 0;
};

// Whether the first of these operations may be the first matrix product of an attention: up to a softmax, only
// elementwise operations, reshapes and views follow. This fast check excludes nearly all other matrix products.
bool may_be_attention(std::span<const IR::SerializedOperationV3> operations);

// Whether these operations begin with all steps of an attention, and no other operation reads the intermediate results.
// If so, sets `attention`. Set `is_planning` during memory planning, when tensors have no data yet.
bool match_attention(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                     attention_operations& attention, bool is_planning = false);

// The offsets of the matrices of one head, in elements from the start of each tensor.
struct attention_head_offsets { size_t queries, keys, values, out; };

// Returns the offsets for every head of every batch item, in the order of the scores. Returns an empty list if the two
// products don't have the same heads.
call_vector<attention_head_offsets> compute_head_offsets(const attention_operations& attention);

}  // namespace velt
