// Attention in a graph, as separate operations: queries times keys, a scale, a mask, softmax, times values.
#pragma once

#include "graph/ir/access.h"
#include "ops/matmul/records.h"

#include <span>
#include <vector>

namespace velt {

struct attention_steps {
  velt_graph_matmul_params score_matmul, output_matmul;  // parameters of the two matrix products
  view queries, keys, values, out;                       // with data; shapes are in the parameters of the products
  view score_shape;                                      // [..., queries, keys], packed and without data
  std::span<std::byte> score_buffer, weight_buffer;      // workspace memory of the scores and of the softmax
  view scale, additive_mask, bias;                       // without data if the operation is missing
  bool divides_by_scale = false;                         // otherwise, scores are multiplied by the scale
  view boolean_mask, fill_value;                         // if there is a boolean mask, scores whose boolean equals
  bool filled_value = false;                             // `filled_value` are replaced by the number `fill_value`
  // Rows of the second product before they are split into heads: several heads can share values.
  size_t merged_rows = 0;
  size_t operation_count = 0;
};

// Whether only elementwise operations, reshapes and views come between the first operation and a softmax. This fast
// check excludes nearly all other matrix products.
bool may_be_attention(std::span<const IR::SerializedOperationV3> operations);

// Whether the operations begin with all steps of attention, and no other operation uses the intermediate results.
// During memory planning (`is_planned`), tensors have no data yet.
bool match_attention(const GraphInternal& context, std::span<const IR::SerializedOperationV3> operations,
                     attention_steps& steps, bool is_planned = false);

// Offsets of a head's matrices, in elements.
struct attention_head { size_t queries, keys, values, out; };

// Returns the offsets for every head of every batch item, in the order of the scores. Returns an empty list if the two
// products don't have the same heads.
std::vector<attention_head> list_heads(const attention_steps& steps);

}  // namespace velt
